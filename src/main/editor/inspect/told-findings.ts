import type { FindingName, Findings } from '#shared/findings';
import type { MattePlane, PersonParts } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import type { ProcessParams } from '#shared/process-params';
import { neededFindings } from '#shared/stages';
import type { AskForFinding } from '../findings/finder';
import { FINDING_LONG_EDGE, finders } from '../findings/finders';
import { fitFrame } from '../findings/frames';
import { formsOfPhoto } from '../large-forms';
import type { TileEdit } from './grade-tiles';
import { findingsFrom, type InspectPortrait } from './tile-plan';

type ToldEdit = InspectPortrait & { params: Partial<ProcessParams> };

/**
 * The edit of a photo that need not be open, with what the caller tells of it. What the tools need beside that counts
 * as not there: enough to plan tiles, and to find those that are made already.
 */
export function toldEdit(request: ToldEdit): TileEdit {
  const { params } = request;
  const beside = neededFindings(params).map((name) => [name, null]);
  return { params, findings: { ...Object.fromEntries(beside), ...findingsFrom(request) } };
}

/** The same with all that its tiles are graded with. The whole photo is read for what only that can tell. */
export async function finishToldEdit(
  request: ToldEdit,
  readPhoto: () => RgbFrame | Promise<RgbFrame>,
): Promise<TileEdit> {
  const { params } = request;
  const told = findingsFrom(request);
  const needed = neededFindings(params);
  const isComplete = needed.every((name) => name in told);
  if (isComplete && !params.clarity) return { params, findings: told };
  const photo = await readPhoto();
  return {
    params,
    findings: isComplete ? told : await findBeside(told, needed, photo),
    forms: params.clarity ? await formsOfPhoto(photo) : undefined,
  };
}

/** What the finders make of the told findings. These stand as they are: none of them is looked for, known or not. */
async function findBeside(
  told: Findings,
  needed: readonly FindingName[],
  photo: RgbFrame,
): Promise<Findings> {
  const known: Findings = { ...told };
  const picture = await fitFrame(photo, FINDING_LONG_EDGE);
  const { signal } = new AbortController();
  const look = async (name: FindingName, basis: Findings) => {
    // What can't be found is left out, as on the screen.
    const found = await finders[name]!.find(picture, basis, signal, 0, ask).catch(() => null);
    Object.assign(known, { [name]: found });
  };
  const find = async (name: FindingName) => {
    if (name in known || !finders[name]) return;
    for (const basis of finders[name].from ?? []) await find(basis);
    await look(name, known);
  };
  const ask: AskForFinding = async (name) => {
    await find(name);
    const found = known[name];
    if (found === undefined) throw new Error(`no ${name}`);
    return found;
  };
  if (needed.includes('skin') && !told.skin) await look('skin', { ...told, parts: peopleAlone(told) });
  for (const name of needed) await find(name);
  return known;
}

const NOWHERE: MattePlane = { data: new Float32Array(1), width: 1, height: 1 };

/** People of whom no more is known than where they are. */
const peopleAlone = ({ person }: Findings): PersonParts => ({
  person: person ?? NOWHERE,
  hair: NOWHERE,
  clothing: NOWHERE,
  bodySkin: NOWHERE,
  faceSkin: NOWHERE,
});
