export { rawDecodeOptions } from '#shared/raw-decode-options';
