import { fixedRatioOf } from '#shared/editor-types';
import { carryCropRect } from '../../lib/crop-drag';
import { useEditorStore } from '../../stores/editor';

/** The frame changes its shape while the photo turns in it: a crop of a fixed ratio must not follow. */
export function straightenPhoto(degrees: number) {
  const editor = useEditorStore();
  const { crop, aspectPreset } = editor.geometry;
  const before = editor.rotatedFrameSize;
  editor.setStraightenDeg(degrees);
  if (crop && fixedRatioOf(aspectPreset))
    editor.setCropRect(carryCropRect(crop, before, editor.rotatedFrameSize));
}
