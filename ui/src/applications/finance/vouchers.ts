import { uploadVoucherFile } from '../../api';

// The server renames uploads; the original file names are kept in memory until the page reloads.
const names = new Map<string, string>();

export async function uploadVoucher(file: File): Promise<string> {
  const url = await uploadVoucherFile(file);
  names.set(url, file.name || '附件');
  return url;
}

export function voucherDisplayName(url: string): string {
  const known = names.get(url);
  if (known) return known;
  const name = url.split('?')[0].split('#')[0].split('/').at(-1) || '附件';
  try {
    return decodeURIComponent(name);
  } catch {
    return name; // invalid encoding: show the name unchanged
  }
}

export const isImageVoucherUrl = (url: string) => /\.(jpe?g|png|webp|bmp|gif|heic|heif)([?#]|$)/i.test(url);
export const voucherTiles = (urls: string[]) => urls.map(url => ({ url, name: voucherDisplayName(url), isImage: isImageVoucherUrl(url) }));
