export const batchExport = {};
