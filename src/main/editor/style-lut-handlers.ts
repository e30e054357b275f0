/*
 * Answers the editor's requests to list the packaged looks and to import one from a `.cube` file.
 * An import returns the path to use from then on, or null when no file was chosen.
 */
import { readFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { RequestHandlers } from '#shared/bridge/channels';
import { bundledStyleLutFileName } from '#shared/style-lut-ref';
import type { DesktopShell } from '#shell/port';
import { readIfThere } from '#shell/read-if-there';
import { replaceFile } from '#shell/replace-file';
import { getCachedStyleLut, listBundledStyleLutPresets } from './style-lut-presets';

export function styleLutHandlers({ dialogs, folders }: Pick<DesktopShell, 'dialogs' | 'folders'>) {
  return {
    'editor:listStyleLutPresets': listBundledStyleLutPresets,
    async 'editor:importStyleLut'() {
      const [chosen] = await dialogs.openFiles({
        title: '导入风格 LUT',
        filters: [{ name: '3D LUT', extensions: ['cube'] }],
      });
      if (!chosen) return null;
      // Other files are used where they lie; just a clashing name leads to a copy in the data
      // folder.
      const path = bundledStyleLutFileName(chosen)
        ? await copyUnderFreeName(chosen, join(folders.data, 'style-luts'))
        : chosen;
      // What can't be used is told now, and not with the first picture.
      await getCachedStyleLut(path);
      return path;
    },
  } satisfies Partial<RequestHandlers>;
}

/** A file named like a packaged look would be taken for that look. */
async function copyUnderFreeName(file: string, folder: string): Promise<string> {
  const content = await readFile(file);
  // Tries "look 2.cube", "look 3.cube" and so on until a name is free or holds the same bytes.
  // Importing an unchanged file again thus finds its earlier copy, and a different file is not
  // overwritten.
  for (let number = 2; ; number++) {
    const copy = join(folder, `${basename(file, extname(file))} ${number}${extname(file)}`);
    const taken = await readIfThere(copy);
    if (!taken) await replaceFile(copy, content);
    if (!taken || taken.equals(content)) return copy;
  }
}
