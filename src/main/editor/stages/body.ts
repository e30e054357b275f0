import { withoutModel } from './stage';

export const bodyStage = withoutModel(() => ['瘦身未生效：缺少人体姿态']);
