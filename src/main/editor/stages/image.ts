import { replacesSky } from '#shared/process-params';
import { withoutModel } from './stage';

export const imageStage = withoutModel(
  (params) => `${replacesSky(params) ? '换天空' : '背景处理'}未生效：遮罩不可用`,
);
