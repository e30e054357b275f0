import { dirname, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { resolveApplicationResources } from './packaged-out-path';

const { PELLUX_RESOURCES_DIR } = process.env;

/** What the application brings along: models, looks, the vision runtime. `PELLUX_RESOURCES_DIR` names another folder. */
export const resourcesDir = PELLUX_RESOURCES_DIR
  ? resolve(PELLUX_RESOURCES_DIR)
  : resolveApplicationResources(dirname(fileURLToPath(import.meta.url)));
