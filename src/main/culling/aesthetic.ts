import { clamp } from '#shared/clamp';
import type { CullingScene, FaceAnalysis, QualityMetrics } from '#shared/culling-types';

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
  /** Of the parts of the ranking score. */
  technical: number;
  face: number;
  aesthetic: number;
  /** The share of the photos that are picked. */
  pickRatio: number;
}

const EVEN = { composition: 1, subject: 1, tone: 1, technical: 1, face: 1, aesthetic: 1 };

const SCENES: Record<CullingScene, SceneWeights> = {
  general: { ...EVEN, pickRatio: 0.2 },
  portrait: { ...EVEN, composition: 1.4, face: 1.4, pickRatio: 0.18 },
  id: { ...EVEN, technical: 2, face: 1.4, aesthetic: 0.5, pickRatio: 0.08 },
  event: { ...EVEN, subject: 1.2, pickRatio: 0.22 },
  wedding: { ...EVEN, subject: 1.2, face: 1.2, pickRatio: 0.25 },
  family: { ...EVEN, face: 1.5, pickRatio: 0.2 },
  children: { ...EVEN, technical: 0.8, pickRatio: 0.28 },
  school: { ...EVEN, subject: 1.2, pickRatio: 0.22 },
  maternity: { ...EVEN, composition: 1.4, subject: 1.4, pickRatio: 0.18 },
  boudoir: { ...EVEN, composition: 1.4, aesthetic: 1.5, pickRatio: 0.18 },
};

export const sceneWeights = (scene: CullingScene): SceneWeights => SCENES[scene] ?? SCENES.general;

/** What counts as a photo in focus, and as one that uses all tones. */
const SHARP = 60;
const SHARP_FACE = 45;
const WIDE_RANGE = 0.7;

export function scoreAestheticRules(
  { underexposure, overexposure, blur, dynamicRange }: QualityMetrics,
  face: FaceAnalysis | null | undefined,
  scene: CullingScene,
): AestheticScore {
  const share = (value: number, full: number) => clamp(value / full, 0, 1);
  const exposed = 1 - share(underexposure + overexposure, 0.5);
  const tone = 100 * exposed * (0.5 + 0.5 * share(dynamicRange, WIDE_RANGE));
  const sharp = share(blur, SHARP);
  const hasFaces = face && face.faceCount > 0;
  const subject =
    100 *
    (hasFaces
      ? 0.3 * sharp + 0.35 * share(face.faceSharpness, SHARP_FACE) + 0.35 * share(face.minEyeOpenness, 0.6)
      : sharp);
  // Without a face nothing tells how a photo is framed.
  const composition = 100 * (hasFaces ? (face.framing ?? 0.7) : 0.6);
  const weights = sceneWeights(scene);
  const parts = { composition, subject, tone };
  const names = ['composition', 'subject', 'tone'] as const;
  const sum = names.reduce((total, name) => total + weights[name] * parts[name], 0);
  const score = sum / names.reduce((total, name) => total + weights[name], 0);
  return { score, ...parts, backend: 'rules' };
}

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
