type Numbers = ArrayLike<number>;

export interface BackwardMap {
  sample(x: number, y: number): [x: number, y: number];
}

/** r² · ln r, of r². */
const basis = (square: number) => (square > 0 ? 0.5 * square * Math.log(square) : 0);

/**
 * A thin plate that goes through the handles' places before the warp, the less closely the more weight keeps it even.
 * Null where the handles don't span a plane.
 */
export function buildTpsBackwardMap(
  cpX: Numbers,
  cpY: Numbers,
  cqX: Numbers,
  cqY: Numbers,
  count: number,
  regularisation: number,
): BackwardMap | null {
  const size = count + 3;
  const rows = Array.from({ length: size }, () => new Float64Array(size + 2));
  for (let i = 0; i < count; i++) {
    for (let j = 0; j < count; j++) rows[i][j] = basis((cpX[i] - cpX[j]) ** 2 + (cpY[i] - cpY[j]) ** 2);
    rows[i][i] += regularisation;
    [1, cpX[i], cpY[i]].forEach((value, k) => (rows[i][count + k] = rows[count + k][i] = value));
    rows[i][size] = cqX[i];
    rows[i][size + 1] = cqY[i];
  }
  if (!solve(rows)) return null;

  const weights = rows.map((row) => [row[size], row[size + 1]] as const);
  return {
    sample(x, y) {
      let sx = weights[count][0] + weights[count + 1][0] * x + weights[count + 2][0] * y;
      let sy = weights[count][1] + weights[count + 1][1] * x + weights[count + 2][1] * y;
      for (let i = 0; i < count; i++) {
        const share = basis((x - cpX[i]) ** 2 + (y - cpY[i]) ** 2);
        sx += weights[i][0] * share;
        sy += weights[i][1] * share;
      }
      return [sx, sy];
    },
  };
}

/** Leaves the solutions in the columns beyond the square. False if there are none. */
function solve(rows: Float64Array[]): boolean {
  const size = rows.length;
  for (let at = 0; at < size; at++) {
    let best = at;
    for (let i = at + 1; i < size; i++) if (Math.abs(rows[i][at]) > Math.abs(rows[best][at])) best = i;
    if (!(Math.abs(rows[best][at]) > 1e-9)) return false;
    [rows[at], rows[best]] = [rows[best], rows[at]];
    const pivot = rows[at];
    for (let i = at + 1; i < size; i++) {
      const row = rows[i];
      const factor = row[at] / pivot[at];
      if (factor !== 0) for (let j = at; j < row.length; j++) row[j] -= factor * pivot[j];
    }
  }
  for (let at = size - 1; at >= 0; at--) {
    for (let column = size; column < size + 2; column++) {
      let value = rows[at][column];
      for (let j = at + 1; j < size; j++) value -= rows[at][j] * rows[j][column];
      rows[at][column] = value / rows[at][at];
    }
  }
  return true;
}
