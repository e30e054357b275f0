import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { endApp, launchApp, type LaunchedApp } from './app';
import { button, picture } from './screen';

/** Starts the application and opens photos in it. `take` writes each of them. */
export async function launchWithPhotos(
  names: readonly string[],
  take: (path: string, name: string) => Promise<unknown>,
): Promise<LaunchedApp> {
  const app = await launchApp({ signedIn: true });
  try {
    const folder = join(app.dataDir, 'photos');
    await mkdir(folder);
    const paths = names.map((name) => join(folder, name));
    await Promise.all(names.map((name, index) => take(paths[index], name)));
    app.desktop.openFiles = () => paths;
    await button(app, '打开照片').first().click();
    await picture(app).waitFor();
    return app;
  } catch (error) {
    // The test has nothing yet that it could end.
    await endApp(app);
    throw error;
  }
}
