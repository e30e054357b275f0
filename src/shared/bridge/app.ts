import type { AppActionResult, UpdateStatus } from '../update-types';
import { push, request } from './entry';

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
};
