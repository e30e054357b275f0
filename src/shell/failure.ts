import { systemDesktop } from './desktop';

/** For failures that leave the user without a window: on the terminal, and natively where there is a desktop. */
export async function reportFailure(title: string, error: unknown) {
  console.error(`${title}:`, error);
  const text = error instanceof Error ? error.message : String(error);
  await systemDesktop()
    .dialogs.message({ title, text, kind: 'error' })
    .catch(() => {});
}
