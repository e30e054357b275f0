import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';

export interface ExportJob {
  jobId: string;
  status: 'running' | 'done' | 'error' | 'cancelled';
}

/** The exports of this run, single ones included. */
export const useBatchExportStore = defineStore('batchExport', () => {
  const jobs = shallowRef<readonly ExportJob[]>([]);
  const runningJobs = computed(() => jobs.value.filter(({ status }) => status === 'running'));

  /** Answers the written file's path, null when the user chose no place for it. */
  function trackSingleExport(
    _name: string,
    _sourcePath: string,
    work: () => Promise<string | null>,
  ): Promise<string | null> {
    return work();
  }

  return { jobs, runningJobs, trackSingleExport };
});
