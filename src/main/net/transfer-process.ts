import { builtProgram } from '../built-program';
import { createWorkerProcess } from '../worker-process';
import type { AlbumService, TransferOptions } from './album-service';
import type { ServiceIdentity } from './service-connection';
import { transferTasks } from './transfer-tasks';

/** More than are ever on their way at once. */
const MAX_TRANSFERS = 8;

/** The transfers of an album service, in a process of their own. */
export function createTransfers({
  hosts,
  deviceId,
}: ServiceIdentity): Pick<AlbumService, 'downloadOriginal' | 'upload'> {
  const run = createWorkerProcess(builtProgram('transfer-worker.js'), transferTasks, {
    threads: MAX_TRANSFERS,
    background: true,
  });
  const road = async () => ({ hosts: await hosts(), deviceId: await deviceId() });
  const taskOptions = ({ signal, onProgress }: TransferOptions = {}) => ({
    signal,
    onReport: (progress: unknown) => onProgress?.(...(progress as [number, number])),
  });
  return {
    downloadOriginal: async (request, options) =>
      run('downloadOriginal', [await road(), request], taskOptions(options)),
    upload: async (name, request, options) =>
      run('upload', [await road(), name, request as never], taskOptions(options)) as never,
  };
}
