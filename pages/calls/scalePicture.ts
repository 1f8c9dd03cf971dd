/** Decodes a picture and scales it to exactly this size, as a PNG data URL. */
export default async function scalePicture({ base64, width, height }: { base64: string; width: number; height: number }) {
  const file = new Blob([Uint8Array.from(atob(base64), byte => byte.charCodeAt(0))]);
  const picture = await createImageBitmap(file, { resizeWidth: width, resizeHeight: height, resizeQuality: 'medium' });
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  canvas.getContext('2d')!.drawImage(picture, 0, 0);
  picture.close();
  return canvas.toDataURL('image/png');
}
