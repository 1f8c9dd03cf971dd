import { inflateRawSync } from 'node:zlib';

interface ZipEntry {
  /** As stored, which need not be UTF-8. */
  name: Buffer;
  /** The Unix mode, including the file type; 0 if the archive has none. */
  mode: number;
  size: number;
  content(): Uint8Array;
}

const endSignature = 0x06054b50;
const entrySignature = 0x02014b50;

/** The entries of the archive's central directory, which is what unpacking programs rely on. Throws if it is damaged. */
export function zipEntries(zip: Buffer): ZipEntry[] {
  let end = zip.length - 22;
  while (end >= 0 && zip.readUInt32LE(end) !== endSignature) end--;
  if (end < 0) throw new Error('no archive');
  const entries: ZipEntry[] = [];
  let at = zip.readUInt32LE(end + 16);
  for (let left = zip.readUInt16LE(end + 10); left > 0; left--) {
    if (zip.readUInt32LE(at) !== entrySignature) throw new Error('no entry');
    const [nameLength, extraLength, commentLength] = [28, 30, 32].map(offset => zip.readUInt16LE(at + offset));
    entries.push(entryAt(zip, at, nameLength));
    at += 46 + nameLength + extraLength + commentLength;
  }
  return entries;
}

function entryAt(zip: Buffer, at: number, nameLength: number): ZipEntry {
  const flags = zip.readUInt16LE(at + 8);
  const method = zip.readUInt16LE(at + 10);
  const packedSize = zip.readUInt32LE(at + 20);
  const size = zip.readUInt32LE(at + 24);
  const start = zip.readUInt32LE(at + 42);
  return {
    name: zip.subarray(at + 46, at + 46 + nameLength),
    mode: zip.readUInt32LE(at + 38) >>> 16,
    size,
    content() {
      if (flags & 1) throw new Error('encrypted');
      const from = start + 30 + zip.readUInt16LE(start + 26) + zip.readUInt16LE(start + 28);
      const packed = zip.subarray(from, from + packedSize);
      // A file larger than its declared size fails here, before it fills the memory.
      const content = method === 0 ? packed : inflateRawSync(packed, { maxOutputLength: Math.max(1, size) });
      if (content.length !== size || (method !== 0 && method !== 8)) throw new Error('other size or packing');
      return content;
    },
  };
}
