import type { ProcessParams } from '../src/shared/process-params';
export function defaultProcessParams(): ProcessParams;
export function processColorGradeBundle(rgb: Float32Array, width: number, height: number, params: ProcessParams): Promise<Float32Array>;
