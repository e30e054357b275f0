import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { systemErrorText } from '#shared/system-error-text';
import { installOrtUncaughtGuard } from './editor/onnx-runtime-loader';
import { resolveWindowsProgram } from './packaged-out-path';

installOrtUncaughtGuard();

// Loaded only now, so that nothing it pulls in can load the inference runtime before the guard stands.
const main = import('./index').then(({ start }) => start());
main.catch(async (error: unknown) => {
  console.error('[boot] main process failed to start:', error);
  const { systemDesktop } = await import('#shell/desktop/index');
  const reason = systemErrorText(error);
  const text = reason ? `应用未能启动：${reason}。` : '应用未能启动，请重新安装或联系客服。';
  const program = resolveWindowsProgram(dirname(fileURLToPath(import.meta.url)));
  await systemDesktop(program)
    .dialogs.message({ title: 'Orvane Tavio', text, kind: 'error' })
    .catch(() => {});
  process.exit(1);
});
