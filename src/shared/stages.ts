import type { FindingName } from './findings';
import { workingLocalLayers } from './local-adjustment';
import { findingsForMasks } from './local-mask-needs';
import {
  BODY_SLIM_DEFAULTS,
  CLOTHING_BEAUTIFY_DEFAULTS,
  extractBodySlimParams,
  extractClothingBeautifyParams,
  FACE_RESHAPE_DEFAULTS,
  FACE_RESHAPE_SCOPE_DEFAULTS,
  hasAnyFaceReshapeWork,
  IMAGE_BEAUTIFY_DEFAULTS,
  isBodySlimIdentity,
  isClothingBeautifyIdentity,
  replacesSky,
  type ProcessParams,
} from './process-params';

type Params = Partial<ProcessParams>;

/** What is known everywhere of one step of the edit. What it does to pixels, the main process alone knows. */
export interface StageEntry<Name extends string = StageName> {
  name: Name;
  /** The parameters that are its own. All that no step names are the colour's, so that no new one is overlooked. */
  keys: readonly (keyof Params)[];
  /** With which part of an edit they go along to other photos. */
  category: 'color' | 'portrait' | 'image' | 'clothing';
  hasWork(params: Params): boolean;
  /** What it asks to be found in the photo, once it has work. */
  needs(params: Params): readonly FindingName[];
  /** It has work without them, too: no frame waits for them, but for a moment a photo's first one. */
  goesWithout?: boolean;
  /** What it needs belongs to different parts of its work: it sees for itself which of them the picture is without. */
  inParts?: boolean;
  /** Any of these lets it work on a piece of the photo; without them, it waits for all that it needs. */
  startsWith?: readonly FindingName[];
  /** Later renders may start from its output. */
  cached?: boolean;
}

const keysOf = <Section extends object>(defaults: Section) => Object.keys(defaults) as (keyof Section)[];
const nothing = () => [];

type Strength = {
  [Key in keyof Params]-?: Params[Key] extends number | undefined ? Key : never;
}[keyof Params];
const isMoved =
  (...keys: Strength[]) =>
  (params: Params) =>
    keys.some((key) => (params[key] ?? 0) > 0);

const cleansBackground = isMoved('bgCleanupStrength', 'bgEvenLightStrength');
export const changesBackground = (params: Params) =>
  Boolean(params.bgReplaceColor) || cleansBackground(params);

const SKIN_OR_FACES = ['skin', 'faces'] as const;

const TABLE = [
  {
    name: 'color',
    keys: [],
    category: 'color',
    // The engine itself hands back a frame that it has nothing to do on.
    hasWork: () => true,
    // A look spares people.
    needs: ({ styleLutPath, styleLutIntensity = 0 }) =>
      styleLutPath && styleLutIntensity > 0 ? ['person'] : [],
    goesWithout: true,
    cached: true,
  },
  {
    name: 'retouch',
    keys: ['skinRetouchStrength'],
    category: 'portrait',
    hasWork: isMoved('skinRetouchStrength'),
    needs: () => ['skin', 'faces', 'skinRetouch'],
    startsWith: SKIN_OR_FACES,
  },
  {
    name: 'faceFix',
    keys: ['deoilStrength', 'darkCircleStrength', 'neckSmoothStrength'],
    category: 'portrait',
    hasWork: isMoved('deoilStrength', 'darkCircleStrength', 'neckSmoothStrength'),
    needs: (params) => [
      ...(['skin', 'faces'] as const),
      ...(isMoved('deoilStrength')(params) ? (['shine'] as const) : []),
      ...(isMoved('darkCircleStrength')(params) ? (['darkCircles'] as const) : []),
      ...(isMoved('neckSmoothStrength')(params) ? (['neckLines'] as const) : []),
    ],
    startsWith: SKIN_OR_FACES,
    cached: true,
  },
  {
    name: 'whiten',
    keys: ['skinWhitenStrength', 'skinRosyStrength'],
    category: 'portrait',
    hasWork: isMoved('skinWhitenStrength', 'skinRosyStrength'),
    needs: () => ['skin', 'faces', 'bareSkin'],
    startsWith: SKIN_OR_FACES,
  },
  {
    name: 'reshape',
    keys: keysOf({ ...FACE_RESHAPE_DEFAULTS, ...FACE_RESHAPE_SCOPE_DEFAULTS }),
    category: 'portrait',
    hasWork: hasAnyFaceReshapeWork,
    needs: () => ['faces'],
  },
  {
    name: 'body',
    keys: keysOf(BODY_SLIM_DEFAULTS),
    category: 'portrait',
    hasWork: (params) => !isBodySlimIdentity(extractBodySlimParams(params)),
    needs: () => ['pose'],
  },
  {
    name: 'clothing',
    keys: keysOf(CLOTHING_BEAUTIFY_DEFAULTS),
    category: 'clothing',
    hasWork: (params) => !isClothingBeautifyIdentity(extractClothingBeautifyParams(params)),
    needs: () => ['clothing', 'clothFolds'],
    startsWith: ['clothing'],
  },
  {
    name: 'image',
    keys: keysOf(IMAGE_BEAUTIFY_DEFAULTS),
    category: 'image',
    hasWork: (params) => changesBackground(params) || replacesSky(params),
    needs: (params) => [
      ...(changesBackground(params) ? (['person', 'cutOut'] as const) : []),
      ...(cleansBackground(params) ? (['backdrop'] as const) : []),
      ...(params.bgReplaceColor ? (['personBorder'] as const) : []),
      ...(replacesSky(params) ? (['sky', 'skyBorder'] as const) : []),
    ],
    // A local slider moves without all that comes before.
    cached: true,
  },
  {
    name: 'local',
    keys: ['localAdjustments'],
    category: 'color',
    hasWork: (params) => workingLocalLayers(params).length > 0,
    needs: (params) => findingsForMasks(workingLocalLayers(params)),
    inParts: true,
  },
  {
    // After all that works with masks: those lie on the picture as it was taken.
    name: 'lens',
    keys: ['lensDistortion'],
    category: 'color',
    hasWork: ({ lensDistortion = 0 }) => lensDistortion !== 0,
    needs: nothing,
  },
] as const satisfies readonly StageEntry<string>[];

export type StageName = (typeof TABLE)[number]['name'];

/** All steps of the edit, in the order in which they run. */
export const STAGE_TABLE: readonly StageEntry[] = TABLE;

const ownerOf = new Map<string, StageName>(
  STAGE_TABLE.flatMap(({ name, keys }) => keys.map((key) => [key, name])),
);

export const stageOfParam = (key: string): StageName => ownerOf.get(key) ?? 'color';

export const ownParams = (stage: StageName, params: Params): Params =>
  Object.fromEntries(Object.entries(params).filter(([key]) => stageOfParam(key) === stage));

export const stageEntry = (stage: StageName): StageEntry => STAGE_TABLE.find(({ name }) => name === stage)!;

/** What an edit asks to be found in its photo, each thing once. */
export function neededFindings(params: Params, stages = STAGE_TABLE): FindingName[] {
  const working = stages.filter((stage) => stage.hasWork(params));
  return [...new Set(working.flatMap((stage) => stage.needs(params)))];
}

/** What of it a frame waits for. A look shows at once, and spares people once they are found. */
export const awaitedFindings = (params: Params): FindingName[] =>
  neededFindings(
    params,
    STAGE_TABLE.filter(({ goesWithout }) => !goesWithout),
  );
