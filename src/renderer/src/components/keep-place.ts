import { watch } from 'vue';
import { useLibraryStore } from '../stores/library';
import { useWorkspaceStore, type ProjectSubPage } from '../stores/workspace';

const PLACE_KEY = 'pellux-studio.place';

interface Place {
  projectId: string | null;
  photoId: string | null;
  subPage: ProjectSubPage;
}

/** When the window crashes it opens again in the same run, and the photographer goes on where they were. */
export function keepPlace() {
  const workspace = useWorkspaceStore();
  const library = useLibraryStore();
  const before = sessionStorage.getItem(PLACE_KEY);
  if (before) void goTo(JSON.parse(before) as Place);

  async function goTo({ projectId, photoId, subPage }: Place) {
    if (!projectId) return;
    library.selectPhoto(photoId);
    await workspace.openProject(projectId);
    if (workspace.activeProjectId === projectId) workspace.setProjectSubPage(subPage);
  }

  watch(
    (): Place => ({
      projectId: workspace.activeProjectId,
      photoId: library.selectedPhotoId,
      subPage: workspace.projectSubPage,
    }),
    (place) => sessionStorage.setItem(PLACE_KEY, JSON.stringify(place)),
  );
}
