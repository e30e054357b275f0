import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { resolveApplicationResources } from './packaged-out-path';

/** What the application brings along: models, looks, the vision runtime. */
export const resourcesDir = resolveApplicationResources(dirname(fileURLToPath(import.meta.url)));
