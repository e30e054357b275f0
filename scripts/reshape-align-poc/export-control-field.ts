import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { buildReshapeControlFieldH0 } from '../../src/main/editor/reshape/evaluation';
import { writeJson } from '../parity/files';
import { baseName, facesPath, folderInRoot, photoPath, REFERENCE_ASSET } from '../reshape-workspace';
import { imagesSetting, LONG_EDGE, openGold, PARAMS } from './probe';

export interface FieldIndex {
  longEdge: number;
  fields: { image: string; file: string; fieldHash: string; handles: number }[];
}

/** Writes down where the product's handles are and where they go, for kernels to be compared on the same field. */
export async function run() {
  const folder = await folderInRoot('align-poc', 'fields');
  const fields: FieldIndex['fields'] = [];
  for (const image of imagesSetting([REFERENCE_ASSET, 'complex-bg-01.jpg', 'earring-01.jpg'])) {
    if (!existsSync(photoPath(image)) || !existsSync(facesPath(image))) {
      console.warn(`skip missing ${image}`);
      continue;
    }
    const { width, height, faces } = await openGold(image);
    const field = buildReshapeControlFieldH0(width, height, faces[0], PARAMS, {
      multiFaceGuards: true,
      allFaces: faces,
    });
    if (!field) {
      console.warn(`null field ${image}`);
      continue;
    }
    const file = `H0-${baseName(image)}-both1.json`;
    await writeJson(join(folder, file), field);
    const handles = field.role.length;
    const moves = field.role.filter((role) => role === 'move').length;
    console.log(`${image} hash ${field.fieldHash} handles ${handles} moves ${moves} → ${file}`);
    fields.push({ image, file, fieldHash: field.fieldHash, handles });
  }
  const index = join(folder, 'index.json');
  await writeJson(index, { longEdge: LONG_EDGE, fields } satisfies FieldIndex);
  console.log(`wrote ${index}`);
}
