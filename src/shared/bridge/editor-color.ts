export const editorColor = {};
