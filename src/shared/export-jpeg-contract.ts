export const DEFAULT_EXPORT_JPEG_QUALITY = 90;
/** Full colour resolution keeps hair edges and coloured stripes. */
export const EXPORT_JPEG_CHROMA_SUBSAMPLING = '4:4:4';
export const EXPORT_JPEG_PROGRESSIVE = false;
