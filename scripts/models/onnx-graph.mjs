/** Writes ONNX models as readable sums: each operation answers the name of its result. */
import proto from 'onnx-proto';

const { onnx } = proto;
const FLOAT = 1;
const INT64 = 7;

/** `prefix` keeps the names apart from those of a model that the sums become a part of. */
export function createGraph(prefix = '') {
  const node = [];
  const initializer = [];
  let names = 0;

  const constant = (dataType, dims, values) => {
    const name = `${prefix}c${names++}`;
    const data = dataType === FLOAT ? { floatData: values } : { int64Data: values };
    initializer.push({ name, dataType, dims, ...data });
    return name;
  };
  /** Inputs of an operation may be given as plain numbers. */
  const input = (value) => (typeof value === 'number' ? constant(FLOAT, [], [value]) : value);

  const attributeOf = ([name, value]) => {
    if (Array.isArray(value)) return { name, type: 7, ints: value };
    if (typeof value === 'string') return { name, type: 3, s: Buffer.from(value) };
    return { name, type: 2, i: value };
  };

  /** `results` is how many there are, or the name of the model's own output. */
  function op(opType, inputs, { results = 1, ...attributes } = {}) {
    const output =
      typeof results === 'string' ? [results] : Array.from({ length: results }, () => `${prefix}v${names++}`);
    const attribute = Object.entries(attributes).map(attributeOf);
    node.push({ opType, input: inputs.map(input), output, attribute });
    return output.length === 1 ? output[0] : output;
  }
  const chain =
    (type) =>
    (...values) =>
      values.reduce((a, b) => op(type, [a, b]));

  const tensor = ([name, dims]) => ({
    name,
    type: {
      tensorType: {
        elemType: FLOAT,
        shape: {
          dim: dims.map((size) => (typeof size === 'string' ? { dimParam: size } : { dimValue: size })),
        },
      },
    },
  });

  return {
    node,
    initializer,
    op,
    add: chain('Add'),
    sub: chain('Sub'),
    mul: chain('Mul'),
    div: chain('Div'),
    min: chain('Min'),
    max: chain('Max'),
    log: (value) => op('Log', [value]),
    clip: (value, low, high) => op('Clip', [value, low, high]),
    floats: (dims, values) => constant(FLOAT, dims, values),
    /** Sizes, axes and places. */
    whole: (...values) => constant(INT64, [values.length], values),
    /** The file's bytes. Shapes may name a size that is not fixed. */
    finish(name, inputs, outputs) {
      const graph = {
        name,
        node,
        initializer,
        input: Object.entries(inputs).map(tensor),
        output: Object.entries(outputs).map(tensor),
      };
      const model = { irVersion: 7, opsetImport: [{ domain: '', version: 13 }], graph };
      return onnx.ModelProto.encode(model).finish();
    },
  };
}
