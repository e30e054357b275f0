import sharp from 'sharp';

/** No part of it looks like another one, in whichever way it is turned. */
export const PICTURE = Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="1500" height="1000">
  <linearGradient id="sky"><stop stop-color="#204080"/><stop offset="1" stop-color="#e0a040"/></linearGradient>
  <rect width="1500" height="1000" fill="url(#sky)"/>
  <circle cx="500" cy="350" r="180" fill="#f0f0f0"/>
  <rect x="800" y="500" width="350" height="250" fill="#20a060"/>
  <path d="M100 900 L400 600 L650 950 Z" fill="#902040"/>
</svg>`);

/** How much two pictures differ, in levels of 255, whatever their sizes. */
export async function difference(...pictures: [string | Buffer, string | Buffer]) {
  const [a, b] = await Promise.all(
    pictures.map((picture) =>
      sharp(picture).removeAlpha().resize(200, 200, { fit: 'fill' }).raw().toBuffer(),
    ),
  );
  return a.reduce((sum, value, index) => sum + Math.abs(value - b[index]), 0) / a.length;
}
