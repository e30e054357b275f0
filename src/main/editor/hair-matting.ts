import { modelPath } from '../ai/model-files';

/** One file knows people and their garments, since one look tells both. */
export const hairMattingOnnxPath = () => modelPath('hair-matting/person_parts.onnx');
export const clothingMattingOnnxPath = hairMattingOnnxPath;
