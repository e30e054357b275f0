import { request } from './entry';

export const app = {
  getVersion: request<string>()(() => []),
};
