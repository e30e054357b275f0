// One character from each part of the Chinese font that the interface's texts use: loading them loads the parts.
import SAMPLE from './chinese-sample.json';

const LIMIT_MS = 1000;

/**
 * Await this before the first mount: then the window's first picture already has its own fonts. Rarer
 * characters load when they first appear, and stay blank for that moment instead of changing their shape.
 */
export async function loadFonts(): Promise<void> {
  for (const face of document.fonts) face.display = 'block';
  await Promise.race([
    Promise.allSettled([
      document.fonts.load('1em "Inter Variable"'),
      document.fonts.load('1em "Noto Sans SC Variable"', SAMPLE),
    ]),
    new Promise((resolve) => setTimeout(resolve, LIMIT_MS)),
  ]);
}
