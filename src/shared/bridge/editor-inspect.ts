export const editorInspect = {};
