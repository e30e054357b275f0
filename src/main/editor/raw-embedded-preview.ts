/**
 * A JPEG of a RAW file for small pictures, its long edge at least `longEdge` if the file allows: the camera's
 * own, or a development where there is none. It tells its orientation like any photo does (`autoOrient`).
 */
export async function rawPreviewJpeg(sourcePath: string, longEdge: number): Promise<Buffer> {
  throw new Error(`RAW: ${sourcePath} ${longEdge}`);
}
