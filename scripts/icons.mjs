// Generates the icon files in `assets/` from icon.svg. Run it after changing that file.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { root } from './setup.mjs';

const assets = join(root, 'assets');
/**
 * The drawing is loaded once at the top level, before `files` below renders from it at each size.
 */
const drawing = await loadImage(readFileSync(join(assets, 'icon.svg')));

function png(size) {
  const canvas = createCanvas(size, size);
  canvas.getContext('2d').drawImage(drawing, 0, 0, size, size);
  return canvas.toBuffer('image/png');
}

/** Several sizes in one Windows icon file. */
function ico(sizes) {
  const images = sizes.map(png);
  // Six bytes of file header, then 16 for each image's directory entry. Five sizes give 6 + 80 =
  // 86 bytes, so the first image starts at offset 86.
  const head = Buffer.alloc(6 + 16 * sizes.length);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(sizes.length, 4);
  let offset = head.length;
  images.forEach((image, index) => {
    const at = 6 + 16 * index;
    // Width and height have one byte each, and the format reads 0 as 256: 256 % 256 is 0, while 48
    // stays 48.
    head.writeUInt8(sizes[index] % 256, at);
    head.writeUInt8(sizes[index] % 256, at + 1);
    head.writeUInt16LE(1, at + 4);
    head.writeUInt16LE(32, at + 6);
    head.writeUInt32LE(image.length, at + 8);
    head.writeUInt32LE(offset, at + 12);
    offset += image.length;
  });
  return Buffer.concat([head, ...images]);
}

/** Several sizes in one macOS icon file, where each size has its own type code. */
function icns(types) {
  const parts = Object.entries(types).map(([type, size]) => {
    const image = png(size);
    const head = Buffer.alloc(8);
    head.write(type, 'ascii');
    // A chunk's length counts its own 8-byte head, and unlike the Windows format it is big-endian.
    // An image of 1000 bytes is recorded as 1008.
    head.writeUInt32BE(image.length + 8, 4);
    return Buffer.concat([head, image]);
  });
  const head = Buffer.alloc(8);
  head.write('icns', 'ascii');
  head.writeUInt32BE(8 + parts.reduce((sum, part) => sum + part.length, 0), 4);
  return Buffer.concat([head, ...parts]);
}

/**
 * All images are rendered before the loop below writes the first one, so a failed rendering leaves
 * the existing files untouched.
 */
const files = {
  'icon-128.png': png(128),
  'icon-512.png': png(512),
  'icon-tray.png': png(64),
  'icon-tray.ico': ico([16, 20, 24, 32, 48]),
  'icon.ico': ico([16, 32, 48, 64, 128, 256]),
  'icon.icns': icns({ ic07: 128, ic08: 256, ic09: 512, ic10: 1024 }),
};
for (const [name, bytes] of Object.entries(files)) writeFileSync(join(assets, name), bytes);
