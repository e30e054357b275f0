import { shellPage } from '../../../src/shell/page';

/** The test page sees the shell's page half as it is. */
Object.assign(globalThis, { shellPage });
