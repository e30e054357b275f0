/*
 * Measures the search for faces in the real window, how smoothly the page runs meanwhile, the size
 * of the saved edit, and the person matte in this process. Helpers put into the page do the
 * searching and waiting, while the loop here picks the photos and gathers the times. The edit is
 * measured on the last photo searched, so that step has to follow the loop. Only then does a
 * search without end start, to load the page during the slider drag.
 */
import { readdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { openFindings } from '../src/main/editor/findings/photo-findings';
import { drawPortrait } from '../tests/support/portrait';
import { dragExposure } from './drag';
import { medianRow, p95Row, type Benchmark } from './measure';
import { openWindow } from './open-window';
import { takePortraits } from './photograph';

/**
 * The first only warms up, so seven are timed.
 */
const PHOTOS = 8;
const MATTES = 6;

/** In the real window, with models that have looked at a photo before. */
export const people: Benchmark = {
  name: 'people',
  title: 'Finding the people in a portrait of 24 megapixels',
  async measure() {
    let folder = '';
    const window = await openWindow((photos) => {
      folder = photos;
      return takePortraits(photos, PHOTOS);
    });
    const { evaluate } = window;
    try {
      await window.find('[aria-label="效果图"] canvas');
      // The clock of findPeople starts when the editor shows the chosen photo and has finished
      // switching, so loading isn't counted. It stops when the face search is neither idle nor
      // running; a failed one then throws instead of passing as a time. Skin and pose are awaited
      // after that, so they don't run on into the next photo. Conditions are checked once per
      // frame, which is also how exact the times are.
      await evaluate(`(() => {
        const { $pinia } = document.querySelector('#app').__vue_app__.config.globalProperties;
        const [editor, library] = ['editor', 'library'].map((name) => $pinia._s.get(name));
        window.editor = editor;
        const until = async (isSo) => {
          while (!isSo()) await new Promise(requestAnimationFrame);
          return performance.now();
        };
        const isFound = (name) => () => !['idle', 'running'].includes(editor[name + 'Status']);
        /** How long the faces take, once the photo shows; the rest is looked for beside them. */
        window.findPeople = async (index) => {
          const photo = library.photos[index];
          library.selectPhoto(photo.id);
          const start = await until(
            () => editor.photo?.id === photo.id && editor.status === 'ready' && !editor.photoSwitchPhase,
          );
          void editor.ensureSkinAlpha();
          void editor.ensureBodyPose();
          const end = await until(isFound('faceGeoms'));
          if (editor.faceGeomsStatus !== 'ready') throw new Error('No face: ' + editor.faceGeomsError);
          await until(() => isFound('skinAlpha')() && isFound('bodyPose')());
          return end - start;
        };
        window.findAgain = async () => {
          while (window.searching) {
            await editor.ensureFaceGeoms({ force: true });
            await new Promise(requestAnimationFrame);
          }
        };
      })()`);
      await evaluate('window.findPeople(0)');
      await pause(2000);

      const faces: number[] = [];
      const frames: number[] = [];
      for (let index = 1; index < PHOTOS; index++) {
        // The search time goes out through `faces`, because measureFrames answers only the frames.
        // Those of all seven photos end up in one list, held to a single maximum.
        const find = async () => void faces.push(await evaluate<number>(`window.findPeople(${index})`));
        frames.push(...(await window.measureFrames(find)));
      }
      // The photos lie directly inside the app's data folder, so the parent is where the edit is
      // looked for.
      const bytes = await sizeOfEdit(window.evaluate, dirname(folder));

      // The flag has to be set first, as findAgain checks it before its first search. `void` keeps
      // the call from waiting for a loop that ends only when the flag is cleared.
      await evaluate('window.searching = true, void window.findAgain()');
      const drags = await dragExposure(window);
      await evaluate('window.searching = false');
      // The mattes are timed while this list is built, after the flag for the repeated search has
      // been cleared.
      return [
        medianRow('its face', faces, 400),
        { what: 'time between frames meanwhile', unit: 'ms', values: frames, goal: { at: 'max', value: 50 } },
        p95Row('slider to paint meanwhile', drags, 20),
        medianRow('person matte', await timeMattes(), 1000),
        {
          what: 'edit file, ten faces and a pose',
          unit: 'KB',
          values: [bytes / 1000],
          goal: { at: 'max', value: 400 },
        },
      ];
    } finally {
      await window.close();
    }
  },
};

async function timeMattes(): Promise<number[]> {
  // Drawn and decoded once, outside the timed part, to three samples for each pixel.
  const { data, info } = await drawPortrait().removeAlpha().raw().toBuffer({ resolveWithObject: true });
  const whole = { samples: new Uint8Array(data), width: info.width, height: info.height };
  const values: number[] = [];
  for (let index = 0; index <= MATTES; index++) {
    // Each round opens findings under a new name, instead of asking an object that already knows
    // the person.
    const findings = openFindings(`portrait ${index}`);
    const start = performance.now();
    await findings.ensure(['person'], whole);
    if (!findings.known.person) throw new Error('No person');
    // Round 0 bears the cost of starting up and is dropped, which leaves six.
    if (index > 0) values.push(performance.now() - start);
  }
  return values;
}

/** Of the photo that is open, as if its face were there ten times. */
async function sizeOfEdit(evaluate: <T>(code: string) => Promise<T>, dataDir: string): Promise<number> {
  // All ten entries are the same object, but JSON writes it out each time, so the file grows as
  // with ten faces. Without a pose the size would come out too small, hence the throw.
  const photo = await evaluate<string>(`(async () => {
    if (editor.bodyPoseStatus !== 'ready') throw new Error('No pose');
    const [face] = editor.faceGeoms;
    editor.faceGeoms = Array.from({ length: 10 }, () => face);
    editor.setParam('exposure', 0.1);
    return editor.photo.id;
  })()`);
  // Time for the edit to reach the disk, where its size is read.
  await pause(2000);
  const files = await readdir(dataDir, { recursive: true });
  const file = files.find((name) => name.endsWith(`${photo}.json`));
  // In bytes; the caller divides by 1000, so its goal of 400 KB means 400,000 bytes.
  return (await stat(join(dataDir, file!))).size;
}
