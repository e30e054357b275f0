import { computed, ref, shallowReactive, toRefs, type ShallowRef } from 'vue';
import type { AlbumMediaSlots } from '#shared/cloud-album-types';
import type {
  CloudAlbumSummary,
  CloudLinkSnapshot,
  PhotoClaim,
  PhotoMetaItem,
} from '#shared/cloud-link-types';
import { loadStoredFlag } from '../../lib/stored-value';
import type { LoadStatus } from '../auth';

export const EXPORT_AND_UPLOAD_KEY = 'pellux-studio.cloud-link.export-and-upload';

const firstState = () => ({
  snapshot: null as CloudLinkSnapshot | null,
  albums: [] as readonly CloudAlbumSummary[],
  albumsStatus: 'idle' as LoadStatus,
  panelOpen: false,
  exportAndUpload: loadStoredFlag(EXPORT_AND_UPLOAD_KEY),
  /** The last result of a link or write action. */
  message: null as string | null,
  /** What this page has changed last of an album's opening media. */
  mediaChange: null as { albumId: number; slots: Partial<AlbumMediaSlots> } | null,
  /** By album id, then by the photos' name keys. */
  photoMetaByAlbum: new Map() as ReadonlyMap<number, ReadonlyMap<string, PhotoMetaItem>>,
  /** Photos that other machines hold, by name key. */
  foreignClaims: new Map() as ReadonlyMap<string, PhotoClaim>,
  /** Name keys of the photos that this machine holds. */
  myClaimedNames: [] as readonly string[],
});

/** Records in it are replaced, never changed inside: only the fields themselves are watched. */
export const state = shallowReactive(firstState());
type State = typeof state;
export const stateRefs = toRefs(state) as { [Field in keyof State]: ShallowRef<State[Field]> };

export const runningWrites = ref(0);

export function resetState() {
  Object.assign(state, firstState());
  runningWrites.value = 0;
}

/** The list belongs to the account that was signed in when it was read. */
export function forgetAlbums() {
  state.albums = [];
  state.albumsStatus = 'idle';
}

// Each transfer brings new snapshots: what only follows from a part of them must not be worked out anew each time.
export const boundAlbumId = computed(() => state.snapshot?.binding?.albumId);
const transferItems = computed(() => state.snapshot?.transferItems ?? []);
const uploadedFileNames = computed(() => state.snapshot?.uploadedFileNames);
export const uploadedNameSet = computed<ReadonlySet<string>>(() => new Set(uploadedFileNames.value));

export const getters = {
  busy: computed(() => runningWrites.value > 0),
  binding: computed(() => state.snapshot?.binding ?? null),
  enabled: computed(() => state.snapshot?.enabled ?? false),
  transferItems,
  failedItems: computed(() => transferItems.value.filter(({ status }) => status === 'failed')),
  runningCount: computed(
    () => transferItems.value.filter(({ status }) => status === 'running' || status === 'queued').length,
  ),
  uploadedNameSet,
};
