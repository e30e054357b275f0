import type { FindingName } from '#shared/findings';
import { stageEntry } from '#shared/stages';
import { withoutModel } from './stage';

const LACKED: Partial<Record<FindingName, string>> = {
  person: '背景处理未生效：遮罩不可用',
  sky: '换天空未生效：遮罩不可用',
};

export const imageStage = withoutModel((params, { findings }) =>
  stageEntry('image')
    .needs(params)
    .filter((name) => findings[name] !== null)
    .map((name) => LACKED[name]!),
);
