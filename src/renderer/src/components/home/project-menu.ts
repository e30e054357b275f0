import type { ProjectRecord } from '#shared/library-types';
import { useCloudLinkStore } from '../../stores/cloud-link';
import { useWorkspaceStore } from '../../stores/workspace';
import { askConfirm, type MenuItem } from '../../ui';
import { isCloud } from './project-list';

interface PageActions {
  tell: (text: string, duration?: number) => void;
  showComingSoon: (feature: string) => void;
  rename: (project: ProjectRecord) => void;
  openAlbumConfiguration: (project: ProjectRecord) => unknown;
  openPersistentInviteCode: (project: ProjectRecord) => unknown;
}

/** What a right click on a project's card offers. */
export function useProjectMenu({
  tell,
  showComingSoon,
  rename,
  openAlbumConfiguration,
  openPersistentInviteCode,
}: PageActions) {
  const workspace = useWorkspaceStore();
  const cloudLink = useCloudLinkStore();

  async function handleRemove({ id, name, ...project }: ProjectRecord) {
    if (project.kind === 'cloud' && project.cloudAlbumId) {
      if (project.cloudIsOwner === false) return tell('参与的相册不能删除，请联系主人');
      const isMeant = await askConfirm({
        title: `将云相册「${name}」移入云端回收站？`,
        text: '30 天内可还原，网盘目录会保留。',
        action: '移入回收站',
      });
      if (!isMeant) return;
      const answer = await cloudLink.trashCloudAlbum(project.cloudAlbumId);
      if (!answer.ok) return tell(answer.message);
    }
    workspace.moveProjectToTrash(id);
    tell(`「${name}」已移入${project.kind === 'cloud' ? '云端' : ''}回收站`);
  }

  function handleRestore({ id, name }: ProjectRecord) {
    workspace.restoreProjectFromTrash(id);
    tell(`已恢复「${name}」`);
  }

  function handlePermanentDelete({ id, name }: ProjectRecord) {
    workspace.permanentlyDeleteProject(id);
    tell(`已彻底删除「${name}」（未删除磁盘文件）`, 2400);
  }

  const coming = (label: string): MenuItem => ({ label, staysOpen: true, run: () => showComingSoon(label) });

  return (project: ProjectRecord, isInTrash: boolean): MenuItem[] =>
    isInTrash
      ? [
          { label: '恢复', run: () => handleRestore(project) },
          { label: '彻底删除', danger: true, run: () => handlePermanentDelete(project) },
        ]
      : [
          ...(isCloud(project)
            ? [
                { label: '开场配置', run: () => void openAlbumConfiguration(project) },
                { label: '邀请码', run: () => void openPersistentInviteCode(project) },
                'separator' as const,
              ]
            : []),
          { label: '重命名', run: () => rename(project) },
          { label: '删除', run: () => void handleRemove(project) },
          'separator',
          coming('修复项目'),
          coming('上传项目'),
          coming('设计排版'),
        ];
}
