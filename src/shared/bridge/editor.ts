/*
 * Joins the editor's groups into one flat object. Member names must differ between groups, since a
 * later spread replaces an earlier namesake.
 */
import { editorColor } from './editor-color';
import { editorExport } from './editor-export';
import { editorInspect } from './editor-inspect';
import { editorPortrait } from './editor-portrait';
import { editorPresets } from './editor-presets';
import { editorSession } from './editor-session';

export const editor = {
  ...editorSession,
  ...editorColor,
  ...editorInspect,
  ...editorPresets,
  ...editorPortrait,
  ...editorExport,
};
