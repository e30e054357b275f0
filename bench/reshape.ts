import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { defaultGeometry } from '#shared/editor-types';
import { makeIdentityGeometryBinding, type PreviewPass } from '#shared/portrait-geometry-protocol';
import type { ProcessParams } from '#shared/process-params';
import { renderFullResolution } from '../src/main/editor/export-render';
import { holdExportMemory } from '../src/main/editor/export/memory';
import {
  getDefaultParams,
  openPreview,
  renderPreview,
  setFaceGeoms,
} from '../src/main/editor/preview-session';
import { faceMesh } from '../tests/support/face-mesh';
import { medianRow, timeDifference, timeOf, type Benchmark } from './measure';
import { photograph } from './photograph';

const PHOTO = { width: 6000, height: 4000 };
const PREVIEW_EDGE = 1920;
const RENDERS = 30;
const FILES = 6;
const WARM_UP = 3;

const face = faceMesh(PHOTO, { x: 3000, y: 2000, width: PHOTO.width / 4 });
const reshaped = { slimFace: 0.3, slimJaw: 0.4, smallHead: 0.2, bigEye: 0.3, slimNose: 0.4 };

/** What a face costs with five sliders moved, beside the same frames without it. */
export const reshape: Benchmark = {
  name: 'reshape',
  title: 'Another shape for a face a quarter as wide as the picture',
  async measure() {
    const folder = await mkdtemp(join(tmpdir(), 'pellux-bench-'));
    const photo = join(folder, 'photo.jpg');
    await photograph(PHOTO.width, PHOTO.height).jpeg({ quality: 92 }).toFile(photo);
    const difference = (
      count: number,
      run: (edit: Partial<ProcessParams>, index: number) => Promise<unknown>,
    ) => timeDifference({ count, warmUp: WARM_UP }, (reshapes, i) => run(reshapes ? reshaped : {}, i));
    try {
      const { previewSessionId, width, height } = await openPreview(photo, PREVIEW_EDGE);
      const place = { projectId: 'local', photoId: 'bench', previewSessionId };
      const geometry = makeIdentityGeometryBinding({ ...place, previewWidth: width, previewHeight: height });
      setFaceGeoms([face], geometry);
      let requests = 0;
      const render = (previewPass: PreviewPass, edit: Partial<ProcessParams>) =>
        renderPreview(
          { ...getDefaultParams(), ...edit },
          { renderRequestId: `${++requests}`, paramsRevision: `${requests}`, geometry, previewPass },
        );

      const drags = await difference(RENDERS, (edit, i) => render('drag', { ...edit, exposure: i / 100 }));
      const colours = await difference(RENDERS, (edit, i) =>
        render('settle', { ...edit, exposure: i / 100 }),
      );
      const sliders: number[] = [];
      for (let i = 0; i < RENDERS + WARM_UP; i++) {
        sliders.push(await timeOf(() => render('settle', { ...reshaped, slimFace: 0.3 + i / 100 })));
      }
      const files = await holdExportMemory(() =>
        difference(FILES, (edit) =>
          renderFullResolution(photo, { ...edit, exposure: 0.2 }, defaultGeometry(), { faceGeoms: [face] }),
        ),
      );

      return [
        medianRow('drag frame after a colour slider, more than without', drags, 2),
        medianRow('settled frame after a colour slider, more than without', colours, 8),
        medianRow('settled frame after a reshape slider', sliders.slice(WARM_UP), 30),
        medianRow('file of 24 megapixels, more than without', files, 120),
      ];
    } finally {
      await rm(folder, { recursive: true });
    }
  },
};
