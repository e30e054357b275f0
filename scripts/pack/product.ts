import { version } from '../../package.json';

/** What users, installers and systems know the application by. */
export const PRODUCT = {
  id: 'com.orvane.tavio',
  name: 'Orvane Tavio',
  program: 'orvane-tavio',
  maintainer: 'orvane',
  version,
};
