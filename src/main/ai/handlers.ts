import { dirname, join } from 'node:path';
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
  return {
    'editor:aiHealth'() {
      if (loadOnnxRuntime()) return { available: true, canRepair: false };
      const { code, canRepair, diagnosticId } = reportAiFailure(getOnnxRuntimeLoadError());
      return { available: false, errorCode: code, canRepair, diagnosticId };
    },
    'editor:repairAiRuntime': () =>
      repairAiRuntime(join(dirname(process.execPath), 'vc_redist.x64.exe'), () => shell.restart()),
    'editor:openAiLogs': () => shell.openExternal(logFolder),
  } satisfies Partial<RequestHandlers>;
}
