import type { CullingScene, FaceAnalysis, QualityMetrics } from '#shared/culling-types';
import {
  exposureMerit,
  faceSharpnessMerit,
  gazeMerit,
  sharpnessMerit,
  tonesMerit,
  weightedMean,
} from './merits';

/** All 0..100. */
export interface AestheticScore {
  score: number;
  composition: number;
  subject: number;
  tone: number;
  /** What judged; "rules" for the rules below. */
  backend: string;
}

export interface SceneWeights {
  /** Of the parts of the aesthetic score. */
  composition: number;
  subject: number;
  tone: number;
  /** How much a smile adds. */
  smile: number;
  /** The rules by which faces have to lie in the frame. */
  framing: 'framing' | 'idFraming';
  /** Of the parts of the ranking score. */
  technical: number;
  face: number;
  aesthetic: number;
  /** The share of the photos that are picked. */
  pickRatio: number;
}

const EVEN = {
  composition: 1,
  subject: 1,
  tone: 1,
  smile: 1,
  framing: 'framing',
  technical: 1,
  face: 1,
  aesthetic: 1,
} as const;

const SCENES: Record<CullingScene, SceneWeights> = {
  general: { ...EVEN, pickRatio: 0.2 },
  portrait: { ...EVEN, composition: 1.4, face: 1.4, pickRatio: 0.18 },
  id: {
    ...EVEN,
    composition: 2,
    smile: 0,
    framing: 'idFraming',
    technical: 2,
    face: 1.4,
    aesthetic: 0.5,
    pickRatio: 0.08,
  },
  event: { ...EVEN, subject: 1.2, pickRatio: 0.22 },
  wedding: { ...EVEN, subject: 1.2, face: 1.2, pickRatio: 0.25 },
  family: { ...EVEN, face: 1.5, pickRatio: 0.2 },
  children: { ...EVEN, technical: 0.8, pickRatio: 0.28 },
  school: { ...EVEN, subject: 1.2, pickRatio: 0.22 },
  maternity: { ...EVEN, composition: 1.4, subject: 1.4, pickRatio: 0.18 },
  boudoir: { ...EVEN, composition: 1.4, aesthetic: 1.5, pickRatio: 0.18 },
};

export const sceneWeights = (scene: CullingScene): SceneWeights => SCENES[scene] ?? SCENES.general;

/** One flaw spoils what is good besides: of the composition and the tones, so much is left at the worst of each. */
const LEFT = { framing: 0.1, level: 0.4, quiet: 0.7, legs: 0.6, balance: 0.8, light: 0.7 };
const PART = { composition: 2, subject: 1, tone: 1.5 };
/** Little tells how a photo without a face is composed; and where there are people, the shoot is about them. */
const WITHOUT_FACES = 0.8;

export function scoreAestheticRules(
  metrics: QualityMetrics,
  face: FaceAnalysis | null | undefined,
  scene: CullingScene,
): AestheticScore {
  const weights = sceneWeights(scene);
  const { level = 0.8, balance = 0.5 } = metrics;
  const tone = 100 * exposureMerit(metrics) * tonesMerit(metrics);
  const composition = 100 * left('level', level);
  const parts =
    face && face.faceCount > 0
      ? {
          composition:
            composition *
            left('framing', face[weights.framing] ?? 0.7) *
            left('quiet', face.quiet ?? 0.5) *
            left('legs', face.cutsLegs ? 0 : 1),
          subject: 100 * peopleMerit(metrics, face, weights),
          tone: tone * left('light', face.light ?? 1),
        }
      : {
          composition: composition * WITHOUT_FACES * left('balance', balance),
          subject: 100 * sharpnessMerit(metrics),
          tone,
        };
  const names = ['composition', 'subject', 'tone'] as const;
  const score = weightedMean(names.map((name) => [parts[name], PART[name] * weights[name]]));
  return { score, ...parts, backend: 'rules' };
}

const left = (of: keyof typeof LEFT, value: number) => LEFT[of] + (1 - LEFT[of]) * value;

const peopleMerit = (metrics: QualityMetrics, face: FaceAnalysis, { smile }: SceneWeights) =>
  weightedMean([
    [sharpnessMerit(metrics), 2],
    [faceSharpnessMerit(face), 3],
    [gazeMerit(face), 3],
    [face.smiles ?? 0, smile],
  ]);

interface PhotoToScore {
  metrics: QualityMetrics;
  face?: FaceAnalysis | null;
  scene: CullingScene;
  /** For a learned scorer. */
  embedding?: ArrayLike<number>;
  filePath?: string;
}

/** By a learned scorer where there is one, which is nowhere yet. */
export const scoreAesthetic = async ({ metrics, face, scene }: PhotoToScore): Promise<AestheticScore> =>
  scoreAestheticRules(metrics, face, scene);
