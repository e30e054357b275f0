import { resolveBatchPhotoGrade } from '#shared/batch-export-plan';
import type { BatchExportRequest, BatchGradeRecipe } from '#shared/batch-export-types';
import { defaultGeometry } from '#shared/editor-types';
import { cropForShape, withoutBlackCorners } from '#shared/crop-fit';
import { deserializeBodyPose, deserializeFaceGeoms } from '#shared/persisted-geom';
import type { PersistedPhotoEdit } from '#shared/photo-edit-types';
import { rawDecodeOptions } from '#shared/raw-decode-options';
import type { PreparedPhoto } from '../batch-export';
import { AUTO_COLOR_MISSING, renderSource } from '../export-render';
import { openSource } from '../decode/source-decoder';
import { findingsOfFile } from '../findings/photo-findings';

type Grade = Pick<BatchExportRequest, 'mode' | 'params' | 'geometry'> & { recipe?: BatchGradeRecipe | null };

/** Reads a photo for a batch, with the grade that the batch has for it. */
export async function prepareBatchPhoto(
  sourcePath: string,
  { mode, params, geometry, recipe = null }: Grade,
  readEdit: (sourcePath: string) => Promise<PersistedPhotoEdit | null>,
): Promise<PreparedPhoto> {
  if (mode === 'perImageAutoColor') throw new Error(AUTO_COLOR_MISSING);
  const edit = await readEdit(sourcePath).catch((error) => {
    throw new Error('照片的修图记录无法读取', { cause: error });
  });
  const shared = params && geometry ? { params, geometry, recipe } : null;
  if (mode === 'sameParams' && !shared) throw new Error('没有可用于全部照片的参数');
  const plan = resolveBatchPhotoGrade(mode, shared, edit && withoutOpenCrop(edit));
  if (plan.manualDelta) throw new Error(AUTO_COLOR_MISSING);

  const { temperature: wbTemperature = 0, tint: wbTint = 0 } = plan.params ?? {};
  const rawDecode = { ...rawDecodeOptions(edit), wbTemperature, wbTint };
  const known = {
    faceGeoms: deserializeFaceGeoms(edit?.faceGeoms),
    bodyPose: deserializeBodyPose(edit?.bodyPose),
  };
  // Last: once it is open, it has to be read or dropped.
  const source = await openSource(sourcePath, rawDecode);
  const findings = await findingsOfFile(sourcePath, rawDecode, source, known);
  const framing = withoutBlackCorners(source, cropForShape(source, plan.geometry ?? defaultGeometry()));
  return {
    render: () => renderSource(source, plan.params ?? {}, framing, findings),
    drop: source.drop,
  };
}

/** A crop that was never confirmed is no part of the edit. */
function withoutOpenCrop(edit: PersistedPhotoEdit): PersistedPhotoEdit {
  return edit.cropCommitted ? edit : { ...edit, geometry: { ...edit.geometry, crop: null } };
}
