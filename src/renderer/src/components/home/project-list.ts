import type { AlbumRetouchMode } from '#shared/cloud-album-types';
import type { ProjectRecord } from '#shared/library-types';
import { compareNames } from '#shared/photo-files';

export type HomeView = 'home' | 'local' | 'cloud' | 'trash';

export interface ProjectFilter {
  searchQuery: string;
  activeFilter: 'recent' | 'created' | 'shared';
  /** The two below count in the cloud view only. */
  cloudStatusChip: 'all' | 'active' | 'backlog' | 'ended';
  cloudRetouchChip: 'all' | AlbumRetouchMode;
  sortKey: 'updatedAt' | 'createdAt' | 'name';
  sortAscending: boolean;
}

const RETOUCH_LABELS: Record<AlbumRetouchMode, string> = {
  manual: '人工修图',
  ai: 'AI修图',
  none: '无修图',
};

export const isCloud = ({ kind }: ProjectRecord) => kind === 'cloud';

function retouchMode({ enableManualRetouch, enableAiRetouch }: ProjectRecord): AlbumRetouchMode {
  if (enableManualRetouch !== false) return 'manual';
  return enableAiRetouch ? 'ai' : 'none';
}

export const retouchModeLabel = (project: ProjectRecord) => RETOUCH_LABELS[retouchMode(project)];

/** An album without a readable end never ends. */
export function isAlbumEnded({ activityEndTime }: ProjectRecord, now = Date.now()): boolean {
  return Boolean(activityEndTime) && Date.parse(activityEndTime!) < now;
}

/** What a view shows of its projects. The trash keeps its own order. */
export function selectProjects(
  projects: readonly ProjectRecord[],
  view: HomeView,
  { searchQuery, activeFilter, cloudStatusChip, cloudRetouchChip, sortKey, sortAscending }: ProjectFilter,
): ProjectRecord[] {
  const words = searchQuery.trim().toLowerCase();
  const isShared = (project: ProjectRecord) => isCloud(project) && project.cloudIsOwner === false;
  const hasStatus = (project: ProjectRecord) =>
    cloudStatusChip === 'backlog'
      ? (project.pendingCount ?? 0) > 0
      : isAlbumEnded(project) === (cloudStatusChip === 'ended');

  let chosen = projects.filter(({ name }) => name.toLowerCase().includes(words));
  if (activeFilter !== 'recent' && (view === 'home' || view === 'cloud')) {
    chosen = chosen.filter((project) => isShared(project) === (activeFilter === 'shared'));
  }
  if (view === 'cloud' && cloudStatusChip !== 'all') chosen = chosen.filter(hasStatus);
  if (view === 'cloud' && cloudRetouchChip !== 'all') {
    chosen = chosen.filter((project) => retouchMode(project) === cloudRetouchChip);
  }
  if (view === 'trash') return chosen;
  chosen.sort((a, b) => (sortKey === 'name' ? compareNames(a.name, b.name) : a[sortKey] - b[sortKey]));
  return sortAscending ? chosen : chosen.reverse();
}

/** The line over a card's cover. */
export function coverBadge(project: ProjectRecord): string {
  const { photoCount = 0, editedCount = 0, pendingCount = 0 } = project;
  if (!isCloud(project)) {
    return editedCount > 0 ? `已修${editedCount}张，共${photoCount}张` : `共${photoCount}张`;
  }
  // Until its first photo is here, an album's card has the album's own count.
  const localCount = project.photos?.length === 0 ? 0 : photoCount;
  if (pendingCount > 0) return `云端待下载 ${pendingCount} · 本地 ${localCount}`;
  if (isAlbumEnded(project)) return `已结束 · ${photoCount}张`;
  const mode = retouchModeLabel(project);
  return photoCount > 0 ? `${mode} · ${photoCount}张` : mode;
}
