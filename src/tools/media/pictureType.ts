/**
 * Names a picture by the first signature that its opening bytes match, giving the extension and
 * MIME type together, or undefined if none matches.
 */
const signatures: [extension: string, type: string, start: RegExp][] = [
  ['png', 'image/png', /^\x89PNG/],
  ['jpg', 'image/jpeg', /^\xff\xd8\xff/],
  ['gif', 'image/gif', /^GIF8/],
  ['webp', 'image/webp', /^RIFF[\s\S]{4}WEBP/],
  ['bmp', 'image/bmp', /^BM/],
];

/** Detects a picture's type from its bytes, ignoring the file name. */
export function pictureType(content: Uint8Array): { extension: string; type: string } | undefined {
  // Latin-1 turns each byte into one character, so `\xff` matches byte 255. Twelve bytes are just
  // enough for WebP: `RIFF`, four bytes of any value, then `WEBP`.
  const start = Buffer.from(content.subarray(0, 12)).toString('latin1');
  const found = signatures.find(([, , signature]) => signature.test(start));
  return found && { extension: found[0], type: found[1] };
}
