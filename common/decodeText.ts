// Available in every environment that runs this file.
declare const TextDecoder: { new (encoding: string, options?: { fatal: boolean }): { decode(bytes: ArrayBuffer | Uint8Array): string } };

/** Decodes a text as UTF-8, or else as GB18030: programs on Chinese systems write that without marking it. */
export function decodeText(bytes: ArrayBuffer | Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('gb18030').decode(bytes);
  }
}
