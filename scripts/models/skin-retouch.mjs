/**
 * The model that evens skin: it takes away blotches and spots, and leaves edges, pores and lashes. It is a plain
 * filter, without anything trained.
 */
import { createGraph } from './onnx-graph.mjs';

/** The long edge of the copy on which it works: strengths and radii are those of a face at this size. */
const EDGE = 512;
/** Small unevenness first, then larger. */
const PASSES = [
  { radius: 7, edge: 0.003, strength: 0.9 },
  { radius: 14, edge: 0.0022, strength: 0.8 },
];

export const make = () => {
  const { op, add, sub, mul, div, max, clip, whole, finish } = createGraph();
  const resized = (picture, size) =>
    op('Resize', [picture, '', '', size], {
      mode: 'linear',
      coordinate_transformation_mode: 'half_pixel',
    });
  const blurred = (picture, radius) =>
    [
      { kernel_shape: [1, 2 * radius + 1], pads: [0, radius, 0, radius] },
      { kernel_shape: [2 * radius + 1, 1], pads: [radius, 0, radius, 0] },
    ].reduce(
      (value, window) => op('AveragePool', [value], { ...window, strides: [1, 1], count_include_pad: 0 }),
      picture,
    );

  const shape = op('Shape', ['rgb']);
  const [planes, size] = op('Split', [shape, whole(2, 2)], { results: 2, axis: 0 });
  const sizes = op('Cast', [size], { to: 1 });
  const scale = div(EDGE, op('ReduceMax', [sizes], { keepdims: 1 }));
  const smaller = op('Cast', [max(op('Round', [mul(sizes, scale)]), 16)], { to: 7 });
  const copy = resized('rgb', op('Concat', [planes, smaller], { axis: 0 }));

  const even = PASSES.reduce((picture, { radius, edge, strength }) => {
    const mean = blurred(picture, radius);
    const variance = sub(blurred(mul(picture, picture), radius), mul(mean, mean));
    const contrast = max(op('ReduceMean', [variance], { axes: [1], keepdims: 1 }), 0);
    const squared = mul(contrast, contrast);
    /** 1 at edges, 0 on skin. */
    const kept = blurred(div(squared, add(squared, edge ** 2)), Math.max(1, Math.floor(radius / 3)));
    const smooth = add(mul(kept, picture), mul(sub(1, kept), blurred(mean, 2)));
    return add(picture, mul(sub(smooth, picture), strength));
  }, copy);

  // Only what is coarser than pores and lashes goes.
  const change = blurred(blurred(sub(even, copy), 1), 1);
  const result = add('rgb', resized(change, shape));
  op('Identity', [clip(result, 0, 1)], { results: 'retouched' });
  const picture = [1, 3, 'height', 'width'];
  return finish('skin retouch', { rgb: picture }, { retouched: picture });
};
