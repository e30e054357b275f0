/**
 * Formats byte counts and ages in seconds as short texts.
 */
const KB = 1024;
const MB = KB * KB;

export function formatBytes(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  // 1536 bytes give "1.5 KB".
  return bytes < MB ? `${(bytes / KB).toFixed(1)} KB` : `${(bytes / MB).toFixed(2)} MB`;
}

/** Empty when the age is not known. */
export function formatBacklog(seconds: number | null): string {
  if (seconds === null || seconds < 0) return '';
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return '不到 1 分钟';
  // 7500 seconds are 125 minutes, so 2 hours and 5 minutes.
  return minutes < 60 ? `${minutes} 分` : `${Math.floor(minutes / 60)} 小时 ${minutes % 60} 分`;
}
