/*
 * Turns the outcome of a batch into a JSON report in a folder. The builder copies the rows and
 * adds reasons to failed ones; the writer serialises that, puts it under one fixed name and
 * returns the path.
 */
import { join } from 'node:path';
import type { BatchExportItemResult, BatchExportSummary, BatchGeomIssue } from '#shared/batch-export-types';
import {
  processingFailureMessage,
  processingFailureReason,
  type ProcessingFailureReason,
} from '#shared/processing-failure';
import { replaceUserFile } from '#shell/replace-file';

export const BATCH_SUMMARY_FILE = 'pellux-batch-summary.json';

/** What stays in the folder for whoever wants to know later what happened. */
export interface BatchExportDiskSummary extends BatchExportSummary {
  version: 1;
  results: (BatchExportItemResult & { reason?: ProcessingFailureReason; reasonLabel?: string })[];
  geomPreflight: BatchGeomIssue[];
}

export function buildBatchExportDiskSummary(
  summary: BatchExportSummary,
  geomPreflight: BatchGeomIssue[],
): BatchExportDiskSummary {
  const results = summary.results.map((row) => {
    const reason = row.status === 'error' ? processingFailureReason(row.error) : null;
    // Spreading null adds nothing: successes, and failures without a known reason, get neither
    // key.
    return { ...row, ...(reason && { reason, reasonLabel: processingFailureMessage(reason) }) };
  });
  // The new results must come after the spread summary, or its plain rows would replace them.
  return { version: 1, ...summary, results, geomPreflight };
}

export async function writeBatchExportDiskSummary(
  folder: string,
  summary: BatchExportSummary,
  geomPreflight: BatchGeomIssue[],
): Promise<string> {
  const file = join(folder, BATCH_SUMMARY_FILE);
  const content = JSON.stringify(buildBatchExportDiskSummary(summary, geomPreflight), null, 2);
  await replaceUserFile(file, content);
  return file;
}
