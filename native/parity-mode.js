/**
 * `PELLUX_PARITY_MODE`: the same picture on every machine. The plain engine works on one thread, and models run on the
 * processor alone.
 */
export const isParityMode = ['1', 'true', 'on'].includes(
  (process.env.PELLUX_PARITY_MODE ?? '').trim().toLowerCase(),
);
