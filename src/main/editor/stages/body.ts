import { bodyFields } from '../body-slim';
import { INTERPOLATION, photoIn, type Stage } from './stage';
import { bendFrame } from './warp-fields';

export const bodyStage: Stage = {
  looksBeside: () => true,
  reach(params, { findings: { pose }, photoToBuffer }) {
    if (!pose) return 0;
    const photo = photoIn(photoToBuffer);
    let farthest = 0;
    for (const { offsets } of bodyFields(pose, params, photo)) {
      let [across, down] = [0, 0];
      for (let at = 0; at < offsets.length; at += 2) {
        across = Math.max(across, Math.abs(offsets[at]));
        down = Math.max(down, Math.abs(offsets[at + 1]));
      }
      farthest += Math.max(across * photo.width, down * photo.height);
    }
    return farthest > 0 ? Math.ceil(farthest) + INTERPOLATION : 0;
  },
  prepare(params, { findings: { pose }, photoToBuffer }) {
    if (pose) bodyFields(pose, params, photoIn(photoToBuffer));
  },
  async run(frame, params, context) {
    const { pose } = context.findings;
    if (!pose) return pose === null ? {} : { lacked: ['瘦身未生效：缺少人体姿态'] };
    // Faces that were reshaped leave the body where it was found.
    return bendFrame(frame, bodyFields(pose, params, photoIn(context.photoToBuffer)), context);
  },
};
