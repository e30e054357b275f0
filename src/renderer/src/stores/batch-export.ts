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
  return { jobs, runningJobs };
});
