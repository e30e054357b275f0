import { PROGRAM_NAME } from '#shared/build-info';
import { version } from '../../package.json';

/** What users, installers and systems know the application by. */
export const PRODUCT = {
  id: 'com.orvane.tavio',
  name: 'Orvane Tavio',
  program: PROGRAM_NAME,
  maintainer: 'orvane',
  version,
};
