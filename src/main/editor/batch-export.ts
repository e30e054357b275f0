import type {
  BatchExportItemResult,
  BatchExportProgress,
  BatchExportSummary,
} from '#shared/batch-export-types';
import type { FullResFrame } from '#shared/pixel-frames';
import { addPhoto, encodePhoto, exportBaseName, extensionFor, type ExportOutput } from './export/files';
import { giveBackRgba } from './export/memory';
import { failureText } from './export/failure-text';

/** A photo read ahead of its turn. */
export interface PreparedPhoto {
  render(): Promise<FullResFrame>;
  /** Instead of rendering it. */
  drop(): void;
}

interface RunOptions extends ExportOutput {
  sourcePaths: readonly string[];
  destDir: string;
  /** Hears of each finished photo. */
  onProgress?(event: BatchExportItemResult & Pick<BatchExportProgress, 'completed' | 'total'>): void;
  /** Asked before each photo. */
  isCancelled?(): boolean;
}

export type BatchExportRun = RunOptions &
  (
    | { renderItem(sourcePath: string): Promise<FullResFrame>; prepareItem?: undefined }
    /** From who can read ahead. */
    | { prepareItem(sourcePath: string): Promise<PreparedPhoto> }
  );

/** Each finished picture that waits for its file takes memory. */
const MAX_FILES_UNDER_WAY = 2;
/** One is looked at while the other is decoded. */
const READ_AHEAD = 2;

/**
 * One photo is rendered at a time; for who can read ahead, the next ones are read and those before are encoded
 * meanwhile. Names, rows and progress keep the order of the request.
 */
export async function runBatchExport(run: BatchExportRun): Promise<BatchExportSummary> {
  const { sourcePaths, destDir, onProgress, isCancelled = () => false } = run;
  const filesUnderWay = run.prepareItem ? MAX_FILES_UNDER_WAY : 1;
  const prepareItem = async (sourcePath: string): Promise<PreparedPhoto> =>
    run.prepareItem ? run.prepareItem(sourcePath) : { render: () => run.renderItem(sourcePath), drop() {} };
  const total = sourcePaths.length;
  const extension = extensionFor(run.format);
  const results: BatchExportItemResult[] = [];
  const given = new Set<string>();

  async function finish(sourcePath: string, render: Promise<FullResFrame>, previous?: Promise<void>) {
    let row: BatchExportItemResult;
    try {
      const frame = await render;
      const encoded = await encodePhoto(frame, sourcePath, run).finally(() => giveBackRgba(frame.pixels));
      await previous;
      const written = await addPhoto(encoded, destDir, exportBaseName(sourcePath), extension, given);
      const { warnings = [] } = frame;
      row = { sourcePath, status: 'success', ...written, ...(warnings.length > 0 && { warnings }) };
    } catch (error) {
      console.error(`[export] ${sourcePath}:`, error);
      await previous;
      row = { sourcePath, status: 'error', error: failureText(error) };
    }
    results.push(row);
    onProgress?.({ ...row, completed: results.length, total });
  }

  const ahead: Promise<PreparedPhoto>[] = [];
  const waiting = [...sourcePaths];
  const prepare = (count: number) => {
    while (ahead.length < count && waiting.length > 0) {
      const sourcePath = waiting.shift()!;
      // In their order: a photo that is open keeps its place until it is rendered, and one before it may need that.
      const item = Promise.allSettled(ahead.slice(-1)).then(() => prepareItem(sourcePath));
      // Looked at in its turn.
      item.catch(() => {});
      ahead.push(item);
    }
  };

  let cancelled = false;
  // The first one has the machine for itself.
  prepare(1);
  const files: Promise<void>[] = [];
  for (const [index, sourcePath] of sourcePaths.entries()) {
    await Promise.allSettled([ahead[0], files[index - filesUnderWay]]);
    if (isCancelled()) {
      cancelled = true;
      for (const item of ahead) {
        void item.then(
          (photo) => photo.drop(),
          () => {},
        );
      }
      break;
    }
    const render = ahead.shift()!.then((photo) => photo.render());
    prepare(READ_AHEAD);
    files.push(finish(sourcePath, render, files.at(-1)));
    await Promise.allSettled([render]);
  }
  await Promise.all(files);

  const succeeded = results.filter(({ status }) => status === 'success').length;
  const warned = results.filter((row) => row.status === 'success' && row.warnings).length;
  return { destDir, total, succeeded, failed: results.length - succeeded, warned, cancelled, results };
}
