/** Runs the ONNX model FILE on the picture PICTURE, alone in its process, and prints time and memory as JSON. */
import ort from 'onnxruntime-node';
import sharp from 'sharp';

const [, , file, picture] = process.argv;
const SIDE = 256;

async function inputFor({ name, type, shape }) {
  // Sizes that are not fixed: those of the picture, or one of whatever is counted.
  const dims = shape.map((size, axis) => (typeof size === 'number' ? size : axis > 1 ? SIDE : 1));
  const data = new Float32Array(dims.reduce((a, b) => a * b, 1));
  if (dims.length === 4 && dims[1] === 3) {
    const [, , height, width] = dims;
    const pixels = await sharp(picture).resize(width, height, { fit: 'fill' }).removeAlpha().raw().toBuffer();
    pixels.forEach((value, at) => (data[(at % 3) * width * height + Math.floor(at / 3)] = value / 255));
  }
  // The only one that tells a size.
  if (name === 'orig_im_size') data.fill(SIDE);
  return [name, new ort.Tensor(type, data, dims)];
}

const memory = () => process.resourceUsage().maxRSS / 1024;
const timed = async (work) => {
  const start = performance.now();
  return { result: await work(), ms: performance.now() - start };
};

const options = { intraOpNumThreads: 4, logSeverityLevel: 3 };
const before = memory();
const { result: session, ms: loadMs } = await timed(() => ort.InferenceSession.create(file, options));
const inputs = Object.fromEntries(await Promise.all(session.inputMetadata.map(inputFor)));
const { result: outputs, ms: firstMs } = await timed(() => session.run(inputs));
const { ms: runMs } = await timed(() => session.run(inputs));
for (const [name, { data }] of Object.entries(outputs))
  if (data.length === 0 || !data.every(Number.isFinite)) throw new Error(`"${name}" is no answer`);
console.log(JSON.stringify({ startMs: loadMs + firstMs, runMs, memory: memory() - before }));
