import { expect, test, vi } from 'vitest';
import { startEditor } from '../../../../../tests/support/editor-store';

test('the card tells why the AI is off, what the repair did, and what the support needs to know', async () => {
  const writeText = vi.fn(async (_text: string) => {});
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  let health = { available: true, canRepair: false } as object;
  const { editor } = await startEditor({
    'editor:aiHealth': () => health as never,
    'editor:repairAiRuntime': () => Promise.reject(new Error('安装程序被占用')),
  });
  await editor.probeAiHealth();
  expect(editor).toMatchObject({ aiHealthStatus: 'ready', aiRuntimeCardVisible: false });

  health = { available: false, errorCode: 'AI_ARCH_MISMATCH', canRepair: true, diagnosticId: 'AI-1' };
  await editor.probeAiHealth();
  expect(editor).toMatchObject({ aiRuntimeCardVisible: true, aiRuntimeTitle: 'AI 调色组件不兼容' });
  await editor.repairAiRuntime();
  expect(editor).toMatchObject({ aiRepairBusy: false, aiRepairMessage: '安装程序被占用' });
  await editor.copyAiDiagnostic();
  expect(editor.aiRepairMessage).toBe('诊断信息已复制');
  const text = writeText.mock.lastCall![0];
  expect(text).toMatch(/^诊断编号: AI-1\n错误类型: AI_ARCH_MISMATCH\n应用版本: Orvane Tavio \(build \d+\)\n/);
  writeText.mockRejectedValueOnce(new Error('denied'));
  await editor.copyAiDiagnostic();
  expect(editor.aiRepairMessage).toBe(text);
});
