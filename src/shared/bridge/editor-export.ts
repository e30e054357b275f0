export const editorExport = {};
