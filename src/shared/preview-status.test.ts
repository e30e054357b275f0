import { expect, test } from 'vitest';
import { photoSwitchProcessingHint, type PhotoSwitchHintInput } from './photo-switch-status';
import {
  formatPreviewStatusLive,
  formatPreviewStatusText,
  inputToPaintMs,
  type PreviewStatusInput,
} from './preview-status';

test.each<[Partial<PreviewStatusInput>, string, string]>([
  [{}, '1920px 快速预览', ''],
  [{ qualityMode: 'auto', processingHint: ' 效果处理中 ' }, '1920px 快速预览（自动推荐）', '效果处理中'],
  [{ actualLongEdge: 640, pass: 'drag' }, '640px 流畅预览', ''],
  [{ refinePending: true, refineTargetEdge: 2560 }, '正在生成 2560px 精细预览…', '正在生成 2560px 精细预览'],
  [{ refinePending: true }, '1920px 快速预览', ''],
  [{ runtimeDowngradeCap: 1600 }, '内存不足，已临时限制 1600px', '内存不足，已临时限制 1600px'],
  [
    { runtimeDowngradeCap: 1920, runtimeDowngradeReason: 'runtime-p95' },
    '已临时降低预览清晰度至 1920px，可在设置中改回',
    '已临时降低预览清晰度至 1920px，可在设置中改回',
  ],
])('status of %j', (change, text, live) => {
  const input: PreviewStatusInput = {
    actualLongEdge: 1920,
    pass: 'settle',
    refinePending: false,
    refineTargetEdge: null,
    runtimeDowngradeCap: null,
    runtimeDowngradeReason: null,
    qualityMode: 'ultra',
    processingHint: null,
    ...change,
  };
  expect([formatPreviewStatusText(input), formatPreviewStatusLive(input)]).toEqual([text, live]);
});

test.each<[Partial<PhotoSwitchHintInput>, string | null]>([
  [{ phase: 'switching', photoName: 'DSC001.jpg', skyRendering: true }, '正在切换到 DSC001.jpg'],
  [{ phase: 'switching', photoName: '  ' }, '正在切换照片'],
  [{ phase: 'restoring', skyRendering: true }, '正在恢复已保存效果'],
  [{ skyRendering: true }, '换天空处理中'],
  [{}, '效果处理中'],
  [{ sliderStale: false }, null],
])('busy with %j', (change, hint) => {
  const input = { phase: null, photoName: null, skyRendering: false, sliderStale: true, ...change };
  expect(photoSwitchProcessingHint(input)).toBe(hint);
});

test('only a delay that can be one is measured', () => {
  expect([
    inputToPaintMs(100, 180),
    inputToPaintMs(0, 60_000),
    inputToPaintMs(0, 60_001),
    inputToPaintMs(200, 100),
    inputToPaintMs(NaN, 10),
    inputToPaintMs(null, 10),
  ]).toEqual([80, 60_000, null, null, null, null]);
});
