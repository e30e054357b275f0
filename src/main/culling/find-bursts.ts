import type { CullingDecision, CullingGroup } from '#shared/culling-types';
import type { AnalyzedPhoto } from './analyze-photos';
import { cullingProcesses } from './culling-processes';
import { packPhotos } from './group-photos';
import type { NearDuplicateOptions } from './similarity';

/** The learned encoder sees what a picture shows, the grid only where it is bright and of which colour. */
const GROUPING: Record<string, NearDuplicateOptions> = {
  dinov2: { timeWindowMs: 4000, maxHamming: 10, embedMergeCosine: 0.92, embedSplitCosine: 0.85 },
  grid: { timeWindowMs: 4000, maxHamming: 10, embedMergeCosine: 0.85, embedSplitCosine: 0.6 },
};

/** Off this event loop: tens of thousands of copies may all have one time. */
export async function findBursts(
  photos: readonly AnalyzedPhoto[],
  signal: AbortSignal,
): Promise<CullingGroup[]> {
  const backend = photos.find(({ embedding }) => embedding)?.embedding?.backend ?? 'grid';
  const packed = packPhotos(
    photos.map(({ input, time, embedding }) => ({
      time,
      dHash: input.metrics.dHash,
      embedding: embedding?.vector ?? [],
    })),
  );
  const bursts = await cullingProcesses[0]('groupPhotos', [packed, GROUPING[backend]], { signal });
  return bursts.map((members, index) => {
    const photoIds = members.map((member) => photos[member].input.photoId);
    return {
      groupId: `group-${index + 1}`,
      photoIds,
      representativeId: photoIds[0],
      rankedPhotoIds: photoIds,
    };
  });
}

/** Once the photos are ranked. */
export function rankGroups(
  groups: readonly CullingGroup[],
  decisions: readonly CullingDecision[],
): CullingGroup[] {
  const ranks = new Map(decisions.map(({ photoId, groupRank }) => [photoId, groupRank ?? 0]));
  return groups.map((group) => {
    const rankedPhotoIds = [...group.photoIds].sort((a, b) => ranks.get(a)! - ranks.get(b)!);
    return { ...group, representativeId: rankedPhotoIds[0], rankedPhotoIds };
  });
}
