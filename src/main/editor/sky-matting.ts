import { modelPath } from '../ai/model-files';

export const skyMattingOnnxPath = () => modelPath('sky-matting/sky_matting_safe.onnx');
