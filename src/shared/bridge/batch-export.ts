import type { BatchExportProgress, BatchExportRequest, BatchExportSummary } from '../batch-export-types';
import { push, request, via } from './entry';

export const batchExport = {
  /** Answers when the job has ended, null when the user chose no folder. */
  start: via(
    'editor:startBatchExport',
    request<BatchExportSummary | null>()((job: BatchExportRequest) => [job]),
  ),
  cancel: via(
    'editor:cancelBatchExport',
    request<void>()((jobId: string) => [jobId]),
  ),
  onProgress: push<BatchExportProgress>()('editor:batchExportProgress'),
};
