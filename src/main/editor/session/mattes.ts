import type { MattePlane } from '#shared/matte-types';
import { isPreviewSessionMatch } from '#shared/portrait-geometry-protocol';
import { getCachedMatte, setCachedMatte, type MatteKind } from '../matte-cache';
import { getPreviewSessionId, sessionFor, type Session } from './state';

type ComputeMatte = (rgb: Float32Array, width: number, height: number) => Promise<MattePlane>;

/** What computes each matte. Without its model a matte is never there, and what needs it is left out. */
export const matteModels: Record<MatteKind, ComputeMatte | null> & { cancelSky(): void } = {
  person: null,
  sky: null,
  cancelSky() {},
};

export const SKY_MATTING_CANCELLED = 'SKY_MATTING_CANCELLED';
const RUNTIME_MISSING_WARNING = '换天空未生效：安装包缺少独立 Node 运行时';

const FIELD = { person: 'personMask', sky: 'skyMatte' } as const satisfies Record<MatteKind, keyof Session>;

/** Whether the matte is there without running a model. */
function holdsMatte(session: Session, kind: MatteKind): boolean {
  session[FIELD[kind]] ??= getCachedMatte(kind, session.matteKey);
  return session[FIELD[kind]] !== null;
}

/** Answers, when the attempt that it waited for has failed, what the user is to be told. */
async function ensureMatte(session: Session, kind: MatteKind): Promise<string | undefined> {
  if (holdsMatte(session, kind)) return undefined;
  const compute = matteModels[kind];
  if (!compute) return undefined;
  const { matteAttempts } = session;
  if (matteAttempts[kind] === 'failed') return undefined;
  return (matteAttempts[kind] ??= attempt(session, kind, compute).then(({ failed, warning }) => {
    if (failed) matteAttempts[kind] = 'failed';
    else delete matteAttempts[kind];
    return warning;
  }));
}

async function attempt(session: Session, kind: MatteKind, compute: ComputeMatte) {
  const { rgb, width, height } = session.preview;
  try {
    const matte = await compute(rgb, width, height);
    session[FIELD[kind]] = matte;
    setCachedMatte(kind, session.matteKey, matte);
    return { failed: false };
  } catch (error) {
    const text = String(error);
    // The photo was left. Should it still be open, the next render tries again.
    if (text.includes(SKY_MATTING_CANCELLED)) return { failed: false };
    console.error(`[preview] no ${kind} matte:`, error);
    const noRuntime = kind === 'sky' && /ENOENT|failed to spawn/.test(text);
    return { failed: true, ...(noRuntime && { warning: RUNTIME_MISSING_WARNING }) };
  }
}

export const ensureHairMatte = (session: Session) => ensureMatte(session, 'person');
export const ensureSkyMatte = (session: Session) => ensureMatte(session, 'sky');

export const prefetchHairMatte = (previewSessionId?: string) => prefetch(previewSessionId, ensureHairMatte);
export const prefetchSkyMatte = (previewSessionId?: string) => prefetch(previewSessionId, ensureSkyMatte);

async function prefetch(
  previewSessionId: string | undefined,
  ensure: (session: Session) => Promise<unknown>,
) {
  if (!isPreviewSessionMatch(previewSessionId, getPreviewSessionId())) return;
  await ensure(sessionFor(previewSessionId));
}
