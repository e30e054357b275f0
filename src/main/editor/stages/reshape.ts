import { withoutModel } from './stage';

export const reshapeStage = withoutModel(() => ['美型未生效：缺少人脸关键点']);
