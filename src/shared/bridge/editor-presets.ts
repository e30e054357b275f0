export const editorPresets = {};
