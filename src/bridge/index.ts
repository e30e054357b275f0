import { buildApi } from '#shared/bridge/api';
import { connectTransport } from '#shared/bridge/connection';
import { shellPage } from '../shell/page';

const served = shellPage.settings.served as string[];

/** The only thing that the page is given; it can't be put in another's place. */
Object.defineProperty(globalThis, 'api', {
  value: buildApi(connectTransport(shellPage.connection, { served, pathForFile: shellPage.pathForFile })),
  enumerable: true,
});
