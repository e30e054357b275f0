import type { InferenceSession } from 'onnxruntime-node';

/** The runtime's kernels for ARM can end the process on this model. */
export const skySessionOptions = (): InferenceSession.SessionOptions => ({
  executionProviders:
    process.platform === 'darwin' ? [{ name: 'coreml', coreMlFlags: 0x12 }, 'cpu'] : ['cpu'],
  extra: { mlas: { disable_kleidiai: '1' } },
});
