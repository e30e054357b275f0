import type { CloudAlbumSummary } from '#shared/cloud-link-types';
import type { ProjectRecord } from '#shared/library-types';

export const cloudProjectId = (albumId: number) => `cloud-album-${albumId}`;

/** Albums of older answers say nothing of their owner and count as owned. */
export function resolveCloudIsOwner(
  { isOwner, ownerUserId }: Pick<CloudAlbumSummary, 'isOwner' | 'ownerUserId'>,
  userId: number,
): boolean {
  return isOwner ?? (ownerUserId === undefined || ownerUserId === userId);
}

/** Each account sees its own albums; local projects belong to everybody on this machine. */
export function isProjectVisibleForCloudUser(project: ProjectRecord, userId: number | null): boolean {
  if (project.kind !== 'cloud') return true;
  return Boolean(userId) && project.cloudOwnerUserId === userId && project.cloudSyncVisible !== false;
}

/** Claims cards without an owner, and hides the account's cards whose album it no longer lists. */
export function reconcileCloudProjectsForUser(
  projects: readonly ProjectRecord[],
  userId: number,
  listedAlbumIds: ReadonlySet<number>,
): void {
  for (const project of projects) {
    if (project.kind !== 'cloud' || project.cloudAlbumId === undefined) continue;
    const isListed = listedAlbumIds.has(project.cloudAlbumId);
    if (project.cloudOwnerUserId === undefined && isListed) project.cloudOwnerUserId = userId;
    if (project.cloudOwnerUserId === userId) project.cloudSyncVisible = isListed;
  }
}

/** The album as its card knows it, if its photos are on this machine: the service may not answer for long. */
export function albumOfCard(project: ProjectRecord): CloudAlbumSummary | undefined {
  if (!project.cloudAlbumId || !project.photos?.length) return undefined;
  return {
    albumId: project.cloudAlbumId,
    albumName: project.name,
    coverImage: project.coverImageUrl ?? '',
    pendingCount: project.pendingCount ?? 0,
    enableManualRetouch: project.enableManualRetouch,
    enableAiRetouch: project.enableAiRetouch,
    invitationCode: project.invitationCode ?? '',
    activityEndTime: project.activityEndTime ?? '',
    isOwner: project.cloudIsOwner,
  };
}

/** What an album's card takes from the album, each time it is synced or opened. */
export function cloudFields(album: CloudAlbumSummary, folder: string, userId: number) {
  return {
    name: album.albumName,
    path: folder,
    sourceMode: 'folder',
    sources: [folder],
    kind: 'cloud',
    cloudAlbumId: album.albumId,
    cloudOwnerUserId: userId,
    cloudSyncVisible: true,
    ...(album.coverImage && { coverImageUrl: album.coverImage }),
    pendingCount: album.pendingCount,
    enableManualRetouch: album.enableManualRetouch !== false,
    enableAiRetouch: album.enableAiRetouch === true,
    invitationCode: album.invitationCode,
    activityEndTime: album.activityEndTime,
    cloudIsOwner: resolveCloudIsOwner(album, userId),
    deletedAt: null,
    updatedAt: Date.now(),
  } satisfies Partial<ProjectRecord>;
}
