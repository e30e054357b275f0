import { withoutModel } from './stage';

export const localStage = withoutModel(() => ['局部调整未生效：遮罩不可用']);
