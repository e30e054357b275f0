/*
 * Resolves the encoder and the decoder from one folder through `modelPath`.
 */
import { modelPath } from '../ai/model-files';

export const mobileSamEncoderOnnxPath = () => modelPath('mobile-sam/mobile_sam_image_encoder.onnx');
export const mobileSamDecoderOnnxPath = () => modelPath('mobile-sam/sam_mask_decoder_single.onnx');
