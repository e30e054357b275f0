import type { BridgeRegistry } from '#shared/bridge/registry';
import type { CloudTransferItem } from '#shared/cloud-link-types';

const MAX_ITEMS = 200;
/** More often, nobody sees it. */
const PROGRESS_EVERY_MS = 250;

export type TransferList = ReturnType<typeof createTransferList>;

/** The last downloads and uploads, newest first; the page hears of each change. */
export function createTransferList(push: BridgeRegistry['push']) {
  let items: readonly CloudTransferItem[] = [];
  const lastPushes = new Map<string, number>();

  function put(item: CloudTransferItem) {
    const isKnown = items.some(({ id }) => id === item.id);
    items = isKnown
      ? items.map((held) => (held.id === item.id ? item : held))
      : [item, ...items].slice(0, MAX_ITEMS);
    lastPushes.set(item.id, performance.now());
    push('cloudLink:transferUpdated', item);
  }

  return {
    get items() {
      return [...items];
    },
    put,
    progress(item: CloudTransferItem, share: number) {
      if (performance.now() - (lastPushes.get(item.id) ?? 0) < PROGRESS_EVERY_MS) return;
      put({ ...item, status: 'running', progress: Math.min(1, share) });
    },
    /** Without a push: the page needs a new snapshot afterwards. */
    keep(isKept: (item: CloudTransferItem) => boolean) {
      items = items.filter(isKept);
      lastPushes.clear();
    },
  };
}

export const isUnfinished = ({ status }: CloudTransferItem) => status === 'queued' || status === 'running';
