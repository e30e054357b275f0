export const defaultProcessParams = () => ({ exposure: 0 });
export async function processColorGradeBundle(rgb, w, h, p) { if (!p.exposure) return rgb; const o = new Float32Array(rgb.length); const k = 2 ** p.exposure; for (let i = 0; i < o.length; i++) o[i] = rgb[i] * k; return o; }
