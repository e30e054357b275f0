import type { HardwareProfile } from '../hardware-gpu';
import type { PreviewMemoryHealth } from '../preview-memory-pressure';
import type { AppActionResult, UpdateStatus } from '../update-types';
import { optional, push, request } from './entry';

export const app = {
  getVersion: request<string>()(() => []),
  getBuildNumber: request<number>()(() => []),
  openThirdPartyNotices: request<AppActionResult>()(() => []),
  /** Settles after the check has, so that the status read next is its outcome. */
  checkForUpdates: request<void>()(() => []),
  getUpdateStatus: request<UpdateStatus>()(() => []),
  openUpdateDownload: request<AppActionResult>()(() => []),
  quitAndInstall: request<AppActionResult>()(() => []),
  onUpdateStatus: push<UpdateStatus>()('app:updateStatus'),
  showItemInFolder: request<void>()((path: string) => [path]),
  /** Asks the disk once more to take the projects, marks and settings that it has refused. */
  isStored: request<boolean>()(() => []),
  getHardwareProfile: request<HardwareProfile>()(() => []),
  getPreviewMemoryHealth: optional(
    request<PreviewMemoryHealth>()((previousRss: number | null = null) => [previousRss]),
  ),
};
