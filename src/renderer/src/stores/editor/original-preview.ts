export async function loadOriginalPreview(): Promise<void> {}
