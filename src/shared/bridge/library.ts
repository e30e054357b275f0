import { local } from './entry';

export const library = {
  getPathForFile: local<(file: object) => string>(),
};
