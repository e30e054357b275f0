export async function jpegToCanvas(jpegBase64: string): Promise<OffscreenCanvas> {
  const bytes = Uint8Array.from(atob(jpegBase64), (letter) => letter.charCodeAt(0));
  const picture = await createImageBitmap(new Blob([bytes], { type: 'image/jpeg' }));
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext('2d')!.drawImage(picture, 0, 0);
  picture.close();
  return canvas;
}
