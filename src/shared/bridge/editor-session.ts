export const editorSession = {};
