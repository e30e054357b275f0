import sharp, { type Sharp } from 'sharp';
import { FACE_OVAL, type FaceGeom } from '#shared/face-geom';
import type { Size } from '#shared/rect';
import { EYES, LIPS, NOSE_BASE } from '../../src/main/editor/reshape/operator-roles';
import { faceMesh, type FacePlace } from './face-mesh';

export interface DrawnPerson extends FacePlace {
  wears?: (keyof typeof THINGS)[];
}

/** Around a face that is 1000 wide, about its middle. */
const THINGS = {
  collar:
    '<path d="M-420 900 L-230 560 L0 760 L230 560 L420 900Z" fill="#f4f4f2" stroke="#9aa" stroke-width="12"/>',
  longHair: `
    <path d="M-560 -300 Q-700 400 -600 1000 L-380 1000 Q-520 300 -470 -200Z" fill="#3a2618"/>
    <path d="M560 -300 Q700 400 600 1000 L380 1000 Q520 300 470 -200Z" fill="#3a2618"/>`,
  earrings: `
    <circle cx="-545" cy="190" r="34" fill="none" stroke="#e2b33c" stroke-width="16"/>
    <circle cx="545" cy="190" r="34" fill="none" stroke="#e2b33c" stroke-width="16"/>`,
};

/** A photo of people whose landmarks are known, since they are drawn over them. `behind` is SVG. */
export function drawPeople(
  photo: Size,
  people: readonly DrawnPerson[],
  behind = '<rect width="100%" height="100%" fill="#c9cdd0"/>',
): { picture: Sharp; faces: FaceGeom[] } {
  const faces = people.map((person) => faceMesh(photo, person));
  const drawn = people.map((person, index) => drawPerson(photo, person, faces[index]));
  const size = `width="${photo.width}" height="${photo.height}"`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" ${size}>
    <radialGradient id="skin" cx="45%" cy="40%" r="70%">
      <stop offset="0" stop-color="#f0c8a8"/><stop offset=".7" stop-color="#d9a07c"/><stop offset="1" stop-color="#a8704f"/>
    </radialGradient>
    ${behind}${drawn.join('')}</svg>`;
  return { picture: sharp(Buffer.from(svg)).removeAlpha(), faces };
}

function drawPerson(
  photo: Size,
  { x, y, width, tilt = 0, wears = [] }: DrawnPerson,
  { landmarks }: FaceGeom,
) {
  const at = (i: number) => ({
    x: landmarks[2 * i] * photo.width,
    y: landmarks[2 * i + 1] * photo.height,
  });
  const path = (indices: readonly number[]) =>
    indices
      .map(at)
      .map(({ x, y }) => `${x} ${y}`)
      .join('L');
  const line = 0.01 * width;
  const eyes = EYES.map(
    ({ lids, iris, brow }) => `
      <path d="M${path([...brow.slice(0, 5), ...brow.slice(5).reverse()])}Z" fill="#3b2a20"/>
      <path d="M${path(lids)}Z" fill="#fff" stroke="#4a2f22" stroke-width="${line}"/>
      <circle cx="${at(iris[0]).x}" cy="${at(iris[0]).y}" r="${0.035 * width}" fill="#3c2415"/>`,
  );
  const [right, , left] = LIPS.corners;
  return `
    <g transform="translate(${x} ${y}) rotate(${(180 * tilt) / Math.PI}) scale(${width / 1000})">
      <path d="M-1000 5000 L-1000 1700 Q-950 900 -260 800 L260 800 Q950 900 1000 1700 L1000 5000Z" fill="#2d3b55"/>
      <path d="M-230 350 L-250 830 Q0 1000 250 830 L230 350Z" fill="#bd8562"/>
      <ellipse cy="-160" rx="590" ry="650" fill="#3a2618"/>
      ${wears.map((thing) => THINGS[thing]).join('')}
    </g>
    <path d="M${path(FACE_OVAL)}Z" fill="url(#skin)"/>
    ${eyes.join('')}
    <path d="M${path([129, ...NOSE_BASE.slice(2), 358])}" fill="none" stroke="#a8704f" stroke-width="${line}"/>
    <path d="M${path([right, ...LIPS.upperOuter, left, ...LIPS.lowerOuter.toReversed()])}Z" fill="#b2504c"/>
    <path d="M${path([right, ...LIPS.upperInner, left])}" fill="none" stroke="#7a2f2c" stroke-width="${line}"/>`;
}
