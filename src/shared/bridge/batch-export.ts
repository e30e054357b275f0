import type {
  BatchExportPhotos,
  BatchExportProgress,
  BatchExportRequest,
  BatchExportSummary,
} from '../batch-export-types';
import { push, request, via } from './entry';

export const batchExport = {
  /** Answers when the job has ended, null when the user chose no folder. */
  start: via(
    'editor:startBatchExport',
    request<BatchExportSummary | null>()((job: BatchExportRequest) => [job]),
  ),
  /** The job that outlived the page which had started it. */
  running: via(
    'editor:runningBatchExport',
    request<BatchExportPhotos | null>()(() => []),
  ),
  /** Answers when that job has ended. */
  runningEnded: via(
    'editor:runningBatchExportEnded',
    request<BatchExportSummary | null>()(() => []),
  ),
  cancel: via(
    'editor:cancelBatchExport',
    request<void>()((jobId: string) => [jobId]),
  ),
  onProgress: push<BatchExportProgress>()('editor:batchExportProgress'),
};
