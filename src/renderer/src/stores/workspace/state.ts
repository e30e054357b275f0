import { computed, ref, type Ref } from 'vue';
import type { ProjectRecord } from '#shared/library-types';
import { isProjectVisibleForCloudUser } from './cloud-records';
import { loadPersistedProjects } from './records';

/** The pages that only cloud albums have. */
export const ALBUM_PAGES = ['settings', 'collab', 'delivery'] as const;
export type ProjectSubPage = 'retouch' | 'library' | (typeof ALBUM_PAGES)[number];

export interface ImportState {
  open: boolean;
  title: string;
  message: string;
  /** 0 to 100 */
  percent: number;
  /** Shown instead of the message. */
  error: string | null;
}

export const EMPTY_IMPORT_DIALOG: Readonly<ImportState> = {
  open: false,
  title: '导入图片',
  message: '正在导入选择的图片',
  percent: 0,
  error: null,
};

export type WorkspaceState = ReturnType<typeof createWorkspaceState>;

export function createWorkspaceState() {
  const projects: Ref<ProjectRecord[]> = ref(loadPersistedProjects());
  const activeProjectId = ref<string | null>(null);
  const activeCloudUserId = ref<number | null>(null);

  const newestFirst = (time: (project: ProjectRecord) => number, isListed: (p: ProjectRecord) => boolean) =>
    computed(() => projects.value.filter(isListed).sort((a, b) => time(b) - time(a)));
  const updated = ({ updatedAt }: ProjectRecord) => updatedAt;
  const isVisible = (project: ProjectRecord) =>
    isProjectVisibleForCloudUser(project, activeCloudUserId.value);

  return {
    view: ref<'home' | 'project'>('home'),
    activeProjectId,
    projectSubPage: ref<ProjectSubPage>('retouch'),
    projects,
    activeCloudUserId,
    /**
     * The open project as long as its index can't be read: it shows the beginning of its list, which must not be
     * stored, nor joined by photos that may be in the rest of it.
     */
    unreadProjectId: ref<string | null>(null),
    importDialog: ref<ImportState>({ ...EMPTY_IMPORT_DIALOG }),
    /** Grows with each accepted request to export photos and upload them. */
    batchExportUploadNonce: ref(0),

    activeProject: computed(() => projects.value.find(({ id }) => id === activeProjectId.value) ?? null),
    recentProjects: newestFirst(updated, (project) => !project.deletedAt && isVisible(project)),
    localProjects: newestFirst(updated, (project) => !project.deletedAt && project.kind !== 'cloud'),
    cloudProjects: newestFirst(
      updated,
      (project) => !project.deletedAt && project.kind === 'cloud' && isVisible(project),
    ),
    trashedProjects: newestFirst(
      ({ deletedAt }) => deletedAt ?? 0,
      (project) => Boolean(project.deletedAt) && isVisible(project),
    ),
  };
}
