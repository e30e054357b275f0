/*
 * Keeps a window's size in a JSON file from one run to the next, and changes the state of a live
 * window through DevTools. What keepWindowSize writes while the window is still there,
 * readWindowSize takes up at the next start. Bounds are set per window, so the page's targetId is
 * first exchanged for a windowId.
 */
import { readFile, writeFile } from 'node:fs/promises';
import type { DevTools } from './devtools';

export interface WindowSize {
  width: number;
  height: number;
  maximized?: boolean;
}

interface BrowserBounds {
  windowId: number;
  bounds: { width: number; height: number; windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen' };
}

/** The browser's own memory of its windows goes away with its profile. */
export async function readWindowSize(file: string, first: WindowSize): Promise<WindowSize> {
  try {
    const { width, height, maximized } = JSON.parse(await readFile(file, 'utf8')) as WindowSize;
    // A missing width is undefined, and undefined > 0 is false, so it falls back to `first` just
    // as 0 does.
    return width > 0 && height > 0 ? { width, height, maximized } : first;
  } catch {
    return first;
  }
}

export async function keepWindowSize(file: string, opened: WindowSize, devTools: DevTools, targetId: string) {
  const { bounds } = await devTools.send<BrowserBounds>('Browser.getWindowForTarget', { targetId });
  // Only a normal window tells the size to go back to.
  const { width, height } = bounds.windowState === 'normal' ? bounds : opened;
  // Opened at 1200 × 800 and left maximized, the file gets 1200, 800 and true.
  const size: WindowSize = { width, height, maximized: bounds.windowState === 'maximized' };
  await writeFile(file, JSON.stringify(size));
}

export async function maximizeWindow(devTools: DevTools, targetId: string) {
  const { windowId } = await devTools.send<BrowserBounds>('Browser.getWindowForTarget', { targetId });
  await devTools.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
}

export async function raiseWindow(devTools: DevTools, targetId: string) {
  const { windowId, bounds } = await devTools.send<BrowserBounds>('Browser.getWindowForTarget', { targetId });
  if (bounds.windowState === 'minimized') {
    // A maximized window skips this, as 'normal' would shrink it.
    await devTools.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
  }
  await devTools.send('Target.activateTarget', { targetId });
}
