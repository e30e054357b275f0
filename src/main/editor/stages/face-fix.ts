import { withoutModel } from './stage';

export const faceFixStage = withoutModel(() => ['美颜未生效：遮罩不可用']);
