import { join } from 'node:path';
import type { RequestHandlers } from '#shared/bridge/channels';
import { errorOf, failureOf } from '#shared/error-message';
import type { DesktopShell } from '#shell/port';
import { runModelTask } from './model-process';
import { repairAiRuntime } from './repair-runtime';
import { reportAiFailure } from './report-failure';

export interface AiRuntimeOptions {
  shell: Pick<DesktopShell, 'openExternal' | 'restart'>;
  logFolder: string;
  /** Where the package's installer has put its programs. */
  installation: string;
}

export function aiRuntimeHandlers({ shell, logFolder, installation }: AiRuntimeOptions) {
  return {
    async 'editor:aiHealth'() {
      const failure = await runModelTask('findRuntimeFailure', []).catch(failureOf);
      if (!failure) return { available: true, canRepair: false };
      const { code, canRepair, diagnosticId } = reportAiFailure(errorOf(failure));
      return { available: false, errorCode: code, canRepair, diagnosticId };
    },
    'editor:repairAiRuntime': () => repairAiRuntime(join(installation, 'vc_redist.x64.exe'), shell),
    'editor:openAiLogs': () => shell.openExternal(logFolder),
  } satisfies Partial<RequestHandlers>;
}
