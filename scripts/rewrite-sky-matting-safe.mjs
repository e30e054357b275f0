/**
 * `npm run sky:rewrite INPUT OUTPUT`: writes the maker's sky model without the operation that crashes on some machines,
 * a maximum that also tells its places. What takes its place answers the very same values and places.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import proto from 'onnx-proto';
import ort from 'onnxruntime-node';
import { createGraph } from './models/onnx-graph.mjs';

const { onnx } = proto;

/** Stages of the model, by the width and height of what goes into them. */
const STAGES = { down1: 1280, down2: 640, down3: 320, down4: 160, down5: 80 };

const [, , input, output] = process.argv;
if (!output) {
  console.error('Usage: npm run sky:rewrite -- INPUT OUTPUT');
  process.exit(1);
}

const model = onnx.ModelProto.decode(readFileSync(input));
for (const [stage, side] of Object.entries(STAGES)) rewriteStage(model.graph, stage, side);
const left = model.graph.node.filter((node) => node.opType === 'MaxPool' && node.output.length > 1).length;
if (left > 0) fail(`rewrite incomplete: ${left} MaxPool index nodes remain`);

const bytes = onnx.ModelProto.encode(model).finish();
await ort.InferenceSession.create(bytes);
writeFileSync(output, bytes);
console.log(`wrote ${output} (${(bytes.length / 2 ** 20).toFixed(1)} MiB)`);

function rewriteStage(graph, stage, side) {
  const prefix = `/refine_model/${stage}/maxpool_with_argmax`;
  const [pool, ...helpers] = ['MaxPool', 'MaxPool_1', 'Slice', 'Sub'].map(
    (name) =>
      graph.node.find((node) => node.name === `${prefix}/${name}`) ?? fail(`no node ${prefix}/${name}`),
  );
  const places = helpers.at(-1).output[0];
  const { node, initializer } = pooling(`${prefix}/safe_`, pool.input[0], side, pool.output[0], places);
  graph.initializer.push(...initializer);
  graph.node = graph.node
    .flatMap((old) => (old === pool ? node : [old]))
    .filter((old) => !helpers.includes(old));
}

/** Of each two by two values the largest, and its place when each channel is counted row by row. */
function pooling(prefix, from, side, values, places) {
  const { op, whole, ...graph } = createGraph(prefix);
  const half = side / 2;
  const corners = [0, 1, 2, 3].map((k) =>
    op('Slice', [from, whole(Math.floor(k / 2), k % 2), whole(side, side), whole(2, 3), whole(2, 2)]),
  );
  op('Max', corners, { results: values });
  const stack = corners.map((corner) => op('Reshape', [corner, whole(1, 1, -1, half, half)]));
  const largest = op('ArgMax', [op('Concat', stack, { axis: 0 })], { axis: 0, keepdims: 0 });
  const evens = whole(...Array.from({ length: half }, (_, i) => 2 * i));
  const row = op('Add', [op('Reshape', [evens, whole(half, 1)]), op('Div', [largest, whole(2)])]);
  const column = op('Add', [evens, op('Mod', [largest, whole(2)])]);
  op('Add', [op('Mul', [row, whole(side)]), column], { results: places });
  return graph;
}

function fail(message) {
  console.error(message);
  process.exit(1);
}
