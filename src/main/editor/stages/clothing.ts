import { withoutModel } from './stage';

export const clothingStage = withoutModel(() => ['衣物去皱未生效：遮罩不可用']);
