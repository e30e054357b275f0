export const editorPortrait = {};
