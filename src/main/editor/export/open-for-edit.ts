import type { RawDecodeOptions, Rotation } from '#shared/editor-types';
import { deserializeBodyPose, deserializeFaceGeoms } from '#shared/persisted-geom';
import type { PersistedPhotoEdit } from '#shared/photo-edit-types';
import type { ProcessParams } from '#shared/process-params';
import { neededFindings } from '#shared/stages';
import type { openSource } from '../decode/source-decoder';
import { FINDING_LONG_EDGE } from '../findings/finders';
import { findingsOfFile, loadModelsForFile } from '../findings/photo-findings';
import { getCachedStyleLut } from '../style-lut-presets';

interface PhotoWithEdit {
  sourcePath: string;
  edit: PersistedPhotoEdit | null;
  rawDecode: RawDecodeOptions;
  /** What it gets, whatever its own edit says. */
  params: Partial<ProcessParams>;
  rotation?: Rotation;
}

/** Opens a photo for a file, and looks in it for what its edit needs; the render asks for what is still to come. */
export async function openForEdit(
  open: typeof openSource,
  { sourcePath, edit, rawDecode, params, rotation = 0 }: PhotoWithEdit,
) {
  const needed = neededFindings(params);
  // While the photo itself isn't there yet. What fails, its use tells.
  void Promise.allSettled([
    loadModelsForFile(needed, sourcePath, rawDecode),
    params.styleLutPath && getCachedStyleLut(params.styleLutPath),
  ]);
  // Last: once it is open, it has to be read or dropped.
  const source = await open(sourcePath, rawDecode, needed.length > 0 ? { smallEdge: FINDING_LONG_EDGE } : {});
  const findings = await findingsOfFile(sourcePath, rawDecode, source, {
    faceGeoms: deserializeFaceGeoms(edit?.faceGeoms),
    bodyPose: deserializeBodyPose(edit?.bodyPose),
  });
  findings.turnTo(rotation);
  const small = needed.length > 0 ? source.readSmall() : undefined;
  const found = small?.then((picture) => findings.ensure(needed, picture));
  found?.catch(() => {});
  return { source, findings, small, found };
}
