import { modelPath } from '../ai/model-files';

export const hairMattingOnnxPath = () => modelPath('hair-matting/bshm_matting.onnx');
