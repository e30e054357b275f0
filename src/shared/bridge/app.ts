import type { HardwareProfile } from '../hardware-gpu';
import type { PreviewMemoryHealth } from '../preview-memory-pressure';
import { optional, request } from './entry';

export const app = {
  getVersion: request<string>()(() => []),
  getHardwareProfile: request<HardwareProfile>()(() => []),
  getPreviewMemoryHealth: optional(
    request<PreviewMemoryHealth>()((previousRss: number | null = null) => [previousRss]),
  ),
};
