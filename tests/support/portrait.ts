import sharp from 'sharp';

/** Hills below a wide sky, 1500 x 1000. */
const OUTDOORS = `
      <linearGradient id="sky" x2="0" y2="1"><stop stop-color="#3f7fc8"/><stop offset="1" stop-color="#cfe3f2"/></linearGradient>
      <rect width="100%" height="100%" fill="url(#sky)"/>
      <path d="M0 600 L300 480 L600 590 L900 450 L1250 600 L1500 520 V1000 H0Z" fill="#4b5f68"/>
      <rect y="620" width="100%" height="380" fill="#466130"/>`;

/** A person's photo without a person: drawn well enough for the face models. The face lies around the given place. */
export function drawPortrait({
  width = 1500,
  height = 1000,
  x = 900,
  y = 420,
  asleep = false,
  outdoors = false,
} = {}) {
  const open = `
      <path d="M-34 5 Q0 -21 34 3 Q0 21 -34 5Z" fill="#fff" stroke="#4a2f22" stroke-width="4"/>
      <circle r="13" fill="#3c2415"/>`;
  const closed = '<path d="M-34 5 Q0 20 34 3" fill="none" stroke="#4a2f22" stroke-width="5"/>';
  const eye = (side: number) => `
    <g transform="translate(${68 * side} -25) scale(${side} 1)">
      <path d="M-40 -37 Q0 -67 42 -41 L40 -31 Q0 -51 -38 -29Z" fill="#3b2a20"/>
      ${asleep ? closed : open}
    </g>`;
  const svg = `
    <svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
      <radialGradient id="skin" cx="45%" cy="40%" r="70%">
        <stop offset="0" stop-color="#f0c8a8"/>
        <stop offset=".7" stop-color="#d9a07c"/>
        <stop offset="1" stop-color="#a8704f"/>
      </radialGradient>
      ${outdoors ? OUTDOORS : '<rect width="100%" height="100%" fill="#7d8a94"/>'}
      <g transform="translate(${x} ${y})">
        <path d="M-260 600 Q-250 330 -80 300 L80 300 Q250 330 260 600Z" fill="#2d3b55"/>
        <path d="M-70 190 L-75 320 Q0 370 75 320 L70 190Z" fill="#bd8562"/>
        <ellipse cy="-60" rx="185" ry="215" fill="#3a2618"/>
        <path d="M-150 -40 Q-155 -200 0 -205 Q155 -200 150 -40 Q150 110 75 190 Q0 250 -75 190 Q-150 110 -150 -40Z"
          fill="url(#skin)"/>
        <path d="M-155 -60 Q-140 -190 0 -190 Q140 -190 155 -60 Q120 -150 0 -150 Q-120 -150 -155 -60Z" fill="#3a2618"/>
        ${eye(-1)}${eye(1)}
        <path d="M-14 -20 Q-20 40 -34 62 Q0 98 34 62 Q20 40 14 -20" fill="#c98d69" opacity=".55"/>
        <ellipse cx="-17" cy="70" rx="9" ry="5" fill="#7a4430"/>
        <ellipse cx="17" cy="70" rx="9" ry="5" fill="#7a4430"/>
        <path d="M-58 125 Q-20 108 0 114 Q20 108 58 125 Q0 172 -58 125Z" fill="#b2504c"/>
      </g>
    </svg>`;
  return sharp(Buffer.from(svg)).blur(1.5);
}

export const drawHouse = () =>
  sharp(
    Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="1500" height="1000">${OUTDOORS}
      <rect x="650" y="430" width="220" height="260" fill="#a5523c"/>
      <path d="M620 430 L760 320 L900 430Z" fill="#5b2c22"/></svg>`),
  );
