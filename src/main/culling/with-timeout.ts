/** The work itself goes on; what it answers later counts for nothing. 0 and less set no limit. */
export function withTimeout<T>(work: Promise<T>, limitMs: number, label: string): Promise<T> {
  if (!(limitMs > 0)) return work;
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(`${label}: timeout after ${limitMs} ms`)), limitMs);
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
