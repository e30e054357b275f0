import type { InferenceSession } from 'onnxruntime-node';

/** The runtime's kernels for ARM can end the process on this model. Parity is compared on the processor alone. */
export function skySessionOptions(): InferenceSession.SessionOptions {
  const isForParity = ['1', 'true', 'on'].includes(process.env.PELLUX_PARITY_MODE ?? '');
  return {
    executionProviders:
      process.platform === 'darwin' && !isForParity
        ? [{ name: 'coreml', coreMlFlags: 0x12 }, 'cpu']
        : ['cpu'],
    extra: { mlas: { disable_kleidiai: '1' } },
  };
}
