import { faceLandmarkBounds, type FaceGeom, type FaceLandmarkBounds } from './face-geom';
import {
  FACE_RESHAPE_DEFAULTS,
  FACE_RESHAPE_SCOPE_DEFAULTS,
  resolveReshapeParamsForFace,
  type FaceReshapeKey,
  type ProcessParams,
} from './process-params';
import { ownParams } from './stages';

type Params = Partial<ProcessParams>;

/** Where a face lies, in shares of the picture. */
export type FacePlace = FaceLandmarkBounds;

export const placesOf = (faces: readonly FaceGeom[] | null | undefined): readonly FacePlace[] =>
  faces?.map(faceLandmarkBounds) ?? [];

/** Where the faces lie that an edit names by their numbers. */
export const facePlacesOf = ({
  faceGeoms,
  awaitedFaces,
}: {
  faceGeoms?: readonly FaceGeom[] | null;
  awaitedFaces?: AwaitedFaces;
}): readonly FacePlace[] => (faceGeoms?.length ? placesOf(faceGeoms) : (awaitedFaces?.places ?? []));

/** Parameters that name faces by their numbers, and where these faces lie. */
export interface ParamsOfFaces {
  params: Params;
  facePlaces: readonly FacePlace[];
}

/**
 * What a photo was given for single faces before its own faces were known: until then, the numbers in its parameters
 * mean these places.
 */
export interface AwaitedFaces {
  places: readonly FacePlace[];
  /** How it was reshaped before, newest first: that holds if the face that was chosen isn't in the photo. */
  otherwise?: readonly Params[];
}

/** In face widths and heights: people in a group stand about twice as far apart. */
const FARTHEST = 0.75;
const LARGEST_RATIO = 1.6;

/**
 * By the number of each face of one photo, who stands in the same place in the other one; null for nobody. Two people
 * who are alone in their photos are the same, wherever they stand.
 */
export function partnersByPlace(from: readonly FacePlace[], to: readonly FacePlace[]): FaceNumbers {
  if (from.length === 1 && to.length === 1) return [0];
  // Thousands of photos may wait for the same places.
  if (from === to) return [...from.keys()];
  const pairs = from.flatMap((one, a) => to.map((other, b) => ({ a, b, apart: distance(one, other) })));
  const partners = from.map((): number | null => null);
  for (const { a, b, apart } of pairs.sort((one, other) => one.apart - other.apart)) {
    if (apart <= FARTHEST && partners[a] === null && !partners.includes(b)) partners[a] = b;
  }
  return partners;
}

/** Between their middles; infinite if one is much larger than the other. */
function distance(one: FacePlace, other: FacePlace): number {
  const along = (from: 'x0' | 'y0', to: 'x1' | 'y1') => {
    const [a, b] = [one[to] - one[from], other[to] - other[from]];
    const apart = Math.abs(one[from] + one[to] - other[from] - other[to]) / (a + b);
    return Math.max(a, b) > LARGEST_RATIO * Math.min(a, b) ? Infinity : apart;
  };
  return Math.hypot(along('x0', 'x1'), along('y0', 'y1'));
}

type FaceNumbers = readonly (number | null)[];

/** What hangs on faces' numbers, for a list in which they have these; null for those that aren't in it. */
export function renumbered<Value>(
  ofFaces: Readonly<Record<string, Value>> | null | undefined,
  numbers: FaceNumbers,
): Record<string, Value> | null {
  const left = Object.entries(ofFaces ?? {}).flatMap(([face, value]) => {
    const number = numbers[Number(face)] ?? null;
    return number === null ? [] : [[number, value] as const];
  });
  return left.length > 0 ? Object.fromEntries(left) : null;
}

export function withFaceNumbers<Some extends Params>(params: Some, numbers: FaceNumbers): Some {
  return {
    ...params,
    perFaceReshape: renumbered(params.perFaceReshape, numbers),
    faceGroupTags: renumbered(params.faceGroupTags, numbers),
    reshapeFaceIndex: numbers[params.reshapeFaceIndex ?? -1] ?? null,
  };
}

const reshapingOf = (params: Params): Params => ({
  ...FACE_RESHAPE_DEFAULTS,
  ...FACE_RESHAPE_SCOPE_DEFAULTS,
  ...ownParams('reshape', params),
});

/** What a photo's edit gets of another one's reshaping. */
export interface GivenReshaping {
  params: Params;
  awaitedFaces?: AwaitedFaces;
  /** Nobody stands there for whom the other photo has sliders of their own. */
  leavesOut?: boolean;
}

/**
 * How a photo is reshaped once it is given the reshaping of another one: each face's own sliders go to the face in the
 * same place, and so does the choice of a single face. Where nobody stands there, all reshaping stays as it was.
 */
export function reshapingFor(source: ParamsOfFaces, target: ParamsOfFaces): GivenReshaping {
  const partners = partnersByPlace(source.facePlaces, target.facePlaces);
  const leavesOut = partners.some((partner, face) => partner === null && isSingledOut(source.params, face));
  const given = withFaceNumbers(reshapingOf(source.params), partners);
  if (given.reshapeTarget === 'face' && given.reshapeFaceIndex === null)
    return { params: reshapingOf(target.params), leavesOut };

  const kept = Object.entries(target.params.perFaceReshape ?? {}).filter(
    ([face]) => !partners.includes(Number(face)),
  );
  const perFaceReshape = { ...Object.fromEntries(kept), ...given.perFaceReshape };
  const faceGroupTags = { ...given.faceGroupTags, ...target.params.faceGroupTags };
  const params: Params = {
    ...given,
    perFaceReshape: orNull(perFaceReshape),
    faceGroupTags: orNull(faceGroupTags),
  };
  return { params, leavesOut };
}

const orNull = <Some extends object>(record: Some) => (Object.keys(record).length > 0 ? record : null);

/** Whether the face looks otherwise than it would without sliders of its own. */
function isSingledOut(params: Params, face: number): boolean {
  const isChosen = params.reshapeTarget === 'face';
  if (isChosen && params.reshapeFaceIndex !== face) return false;
  const own = resolveReshapeParamsForFace(params, face);
  const shared = isChosen
    ? FACE_RESHAPE_DEFAULTS
    : resolveReshapeParamsForFace({ ...params, perFaceReshape: null }, face);
  return (Object.keys(own) as FaceReshapeKey[]).some((key) => own[key] !== shared[key]);
}

/** The same for a photo whose faces aren't known yet. */
export function reshapingUntilFound(
  source: ParamsOfFaces,
  target: Params,
  before?: AwaitedFaces,
): GivenReshaping {
  const known = before?.places ?? [];
  const partners = partnersByPlace(source.facePlaces, known);
  const more = source.facePlaces.filter((_, face) => partners[face] === null);
  const places = known.length > 0 ? [...known, ...more] : source.facePlaces;
  // Whose face is whose, each photo finds out by itself.
  const { params } = reshapingFor(
    { ...source, params: { ...source.params, faceGroupTags: null } },
    { params: target, facePlaces: places },
  );
  const { reshapeTarget, reshapeFaceIndex, perFaceReshape } = params;
  if (!before && !perFaceReshape && reshapeTarget !== 'face') return { params };
  const earlier = [reshapingOf(target), ...(before?.otherwise ?? [])];
  const awaitedFaces: AwaitedFaces = {
    places,
    ...(reshapeTarget === 'face' && {
      otherwise: earlier.filter(
        (each) => each.reshapeTarget !== 'face' || each.reshapeFaceIndex !== reshapeFaceIndex,
      ),
    }),
  };
  return { params, awaitedFaces };
}

/** The photo's faces were found: from now on, the parameters name these. */
export function nameFoundFaces<Some extends Params>(
  params: Some,
  { places, otherwise = [] }: AwaitedFaces,
  found: readonly FacePlace[],
): Some {
  const partners = partnersByPlace(places, found);
  const isThere = ({ reshapeTarget, reshapeFaceIndex }: Params) =>
    reshapeTarget !== 'face' || reshapeFaceIndex == null || partners[reshapeFaceIndex] !== null;
  return withFaceNumbers({ ...params, ...(isThere(params) ? {} : otherwise.find(isThere)) }, partners);
}
