import { withoutModel } from './stage';

export const whitenStage = withoutModel(() => ['美颜未生效：遮罩不可用']);
