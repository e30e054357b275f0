import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { RequestHandlers } from '#shared/bridge/channels';
import type { DesktopShell } from '#shell/port';
import { getOnnxRuntimeLoadError, loadOnnxRuntime } from '../editor/onnx-runtime-loader';
import { repairAiRuntime } from './repair-runtime';
import { reportAiFailure } from './report-failure';

export interface AiRuntimeOptions {
  shell: Pick<DesktopShell, 'openExternal' | 'restart'>;
  logFolder: string;
}

export function aiRuntimeHandlers({ shell, logFolder }: AiRuntimeOptions) {
  let isAsked = false;
  return {
    async 'editor:aiHealth'() {
      // The first time, loading holds up the event loop: the photo that opens at the same moment goes first.
      if (!isAsked) await sleep(100);
      isAsked = true;
      if (loadOnnxRuntime()) return { available: true, canRepair: false };
      const { code, canRepair, diagnosticId } = reportAiFailure(getOnnxRuntimeLoadError());
      return { available: false, errorCode: code, canRepair, diagnosticId };
    },
    'editor:repairAiRuntime': () =>
      repairAiRuntime(join(dirname(process.execPath), 'vc_redist.x64.exe'), () => shell.restart()),
    'editor:openAiLogs': () => shell.openExternal(logFolder),
  } satisfies Partial<RequestHandlers>;
}
