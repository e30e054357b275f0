import type { Shell } from './connection';

const paths = new WeakMap<object, string>();

export function pathForFile(file: object): string {
  return paths.get(file) ?? '';
}

/**
 * Only the shell can tell a file's path, and it takes a moment. So the browser's event is held back and
 * raised again, with the same files, once their paths are known.
 */
export function resolvePathsOfFiles(secret: string, shell: Shell) {
  const waiting = new Map<number, { files: File[]; raiseAgain: () => void }>();
  let lastId = 0;
  let dragBeganHere = false;

  function hold(event: Event, files: File[], raiseAgain: () => void) {
    // Raised again, or made by the page itself from files it knows.
    if (files.every((file) => paths.has(file))) return;
    event.stopImmediatePropagation();
    waiting.set(++lastId, { files, raiseAgain });
    shell.wish({ wish: 'paths', id: lastId });
  }

  // The shell fetches the files of a request with an event whose name only it knows.
  addEventListener(secret, (event) => {
    const { detail } = event as CustomEvent<{ id: number; files?: File[] }>;
    detail.files = waiting.get(detail.id)?.files;
  });
  shell.onReply((reply) => {
    const held = waiting.get(reply.id);
    waiting.delete(reply.id);
    held?.files.forEach((file, index) => paths.set(file, reply.paths[index]));
    held?.raiseAgain();
  });

  addEventListener('dragstart', () => (dragBeganHere = true), true);
  addEventListener('dragend', () => (dragBeganHere = false), true);
  addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      if (dragBeganHere || files.length === 0) return;
      // Left to itself, the browser would open the file in the window.
      event.preventDefault();
      const [target] = event.composedPath();
      hold(event, files, () => target.dispatchEvent(repeatDrop(event, files)));
    },
    true,
  );

  for (const type of ['input', 'change']) {
    addEventListener(
      type,
      (event) => {
        const [target] = event.composedPath();
        if (!(target instanceof HTMLInputElement) || !target.files?.length) return;
        const { bubbles, composed } = event;
        hold(event, [...target.files], () => target.dispatchEvent(new Event(type, { bubbles, composed })));
      },
      true,
    );
  }
}

function repeatDrop(event: DragEvent, files: File[]): DragEvent {
  const dataTransfer = new DataTransfer();
  for (const file of files) dataTransfer.items.add(file);
  const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
  return new DragEvent('drop', {
    bubbles: true,
    cancelable: true,
    composed: true,
    dataTransfer,
    clientX,
    clientY,
    screenX,
    screenY,
    ctrlKey,
    shiftKey,
    altKey,
    metaKey,
  });
}
