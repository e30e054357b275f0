/** Handles that the warp hangs on: from where (`cq`) to where (`cp`) each one moves. */
export interface FollowHandles {
  cqX: Float32Array;
  cqY: Float32Array;
  cpX: Float32Array;
  cpY: Float32Array;
  count: number;
}

/** Each handle's place and displacement. */
export type Handle = readonly [x: number, y: number, dx: number, dy: number];

export function followHandles(handles: readonly Handle[]): FollowHandles {
  const column = (value: (handle: Handle) => number) => Float32Array.from(handles, value);
  return {
    cqX: column(([x]) => x),
    cqY: column(([, y]) => y),
    cpX: column(([x, , dx]) => x + dx),
    cpY: column(([, y, , dy]) => y + dy),
    count: handles.length,
  };
}

/**
 * A closed contour as a dense row of handles. What moves along the contour is taken out but for `tangentKeep` of it,
 * or the moved edge would be scalloped. Each segment carries `density` handles, or one for each `spacing`.
 */
export function resampleClosedContourHandles(
  lx: ArrayLike<number>,
  ly: ArrayLike<number>,
  dx: ArrayLike<number>,
  dy: ArrayLike<number>,
  ring: readonly number[],
  {
    density = 3,
    spacing,
    tangentKeep = 0,
  }: { density?: number; spacing?: number; tangentKeep?: number } = {},
): FollowHandles | null {
  if (ring.every((i) => dx[i] === 0 && dy[i] === 0)) return null;
  const members = ring.map((i, at): Handle => {
    const [before, after] = [ring.at(at - 1)!, ring[(at + 1) % ring.length]];
    const [tx, ty] = [lx[after] - lx[before], ly[after] - ly[before]];
    // Where members lie in one place, the contour has no direction.
    const hasDirection = [before, after].every(
      (other) => Math.hypot(lx[other] - lx[i], ly[other] - ly[i]) > 1e-6,
    );
    const square = hasDirection ? tx * tx + ty * ty : 0;
    const along = square > 0 ? ((1 - tangentKeep) * (dx[i] * tx + dy[i] * ty)) / square : 0;
    return [lx[i], ly[i], dx[i] - along * tx, dy[i] - along * ty];
  });
  const handles = members.flatMap((from, at) => {
    const to = members[(at + 1) % members.length];
    const length = Math.hypot(to[0] - from[0], to[1] - from[1]);
    const count = spacing ? Math.max(1, Math.round(length / spacing)) : density;
    return Array.from({ length: count }, (_, step): Handle => {
      const t = step / count;
      const between = (i: 0 | 1 | 2 | 3) => from[i] + (to[i] - from[i]) * t;
      return [between(0), between(1), between(2), between(3)];
    });
  });
  return followHandles(handles);
}
