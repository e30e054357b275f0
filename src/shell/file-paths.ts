import type { DevToolsSession } from './devtools';

/** The page holds the files of a drop under a number; "" stands for a file without a path on the disk. */
export async function resolveFilePaths(page: DevToolsSession, secret: string, id: number): Promise<string[]> {
  const objectGroup = `files-${id}`;
  const { result: list } = await page.send<{ result: { objectId: string } }>('Runtime.evaluate', {
    expression: `(() => {
      const detail = { id: ${id} };
      dispatchEvent(new CustomEvent(${JSON.stringify(secret)}, { detail }));
      return detail.files;
    })()`,
    objectGroup,
  });
  const { result: members } = await page.send<{
    result: { name: string; value?: { objectId?: string } }[];
  }>('Runtime.getProperties', { objectId: list.objectId, ownProperties: true });
  const files = members.filter(({ name }) => /^\d+$/.test(name));
  const paths = await Promise.all(
    files.map(({ value }) =>
      page.send<{ path: string }>('DOM.getFileInfo', { objectId: value?.objectId }).then(
        ({ path }) => path,
        () => '',
      ),
    ),
  );
  page.tell('Runtime.releaseObjectGroup', { objectGroup });
  return paths;
}
