/*
 * Puts a purpose text over licence pictures and PDF files. Pictures are redrawn on a canvas, while
 * a PDF keeps its original bytes and gets new and replaced objects appended behind them with their
 * own cross-reference table. Input that can't be processed ends in the same refusal for both
 * kinds.
 */
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { Refusal } from '../../kit';
import { readObjects } from '../../pdfText';

const unstampable = () => new Refusal(422, '无法为该证照文件添加水印，请重新上传清晰的图片或 PDF', 'WATERMARK_FAILED');

/** The picture as a PNG with the text repeated across it. */
export async function stampImage(content: Buffer, text: string): Promise<Buffer> {
  const image = await loadImage(content).catch(() => {
    throw unstampable();
  });
  const canvas = createCanvas(image.width, image.height);
  const paper = canvas.getContext('2d');
  paper.drawImage(image, 0, 0);
  // The canvas turns around its top left corner, so rows must start left of it. Width plus height
  // exceeds the diagonal and so covers the picture at this angle. For 840 × 594 it is 1434, which
  // gives 24px text and rows 120 apart.
  const reach = image.width + image.height;
  const size = Math.max(14, Math.round(reach / 60));
  paper.font = `${size}px "Noto Sans CJK SC", sans-serif`;
  paper.fillStyle = 'rgba(190, 40, 40, 0.32)';
  paper.rotate(-Math.PI / 8);
  const step = paper.measureText(text).width + size * 3;
  for (let y = 0; y < reach; y += size * 5) for (let x = -reach; x < reach; x += step) paper.fillText(text, x, y);
  return canvas.toBuffer('image/png');
}

/** The document with an update appended that gives every page a printed, locked stamp in place of its annotations. */
export function stampPdf(content: Buffer, text: string): Buffer {
  // Latin-1 maps each byte to one character, so string positions are byte offsets and binary parts
  // survive the way back.
  const file = content.toString('latin1');
  const objects = readObjects(file);
  // The word boundary keeps the /Pages tree nodes out.
  const pages = [...objects].filter(([, { head }]) => /\/Type\s*\/Page\b/.test(head));
  const root = [...file.matchAll(/\/Root \d+ \d+ R/g)].at(-1)?.[0];
  const earlierTable = [...file.matchAll(/startxref\s+(\d+)/g)].at(-1)?.[1];
  if (pages.length === 0 || !root || !earlierTable || file.includes('/Encrypt')) throw unstampable();

  // Holds new objects and changed pages by number. A page keeps its number, so its appended
  // version replaces the earlier one.
  const added = new Map<number, string>();
  let nextId = Math.max(...[...objects.keys()].map(Number)) + 1;
  const add = (body: string) => {
    added.set(nextId, body);
    return `${nextId++} 0 R`;
  };
  const look = add(stampAppearance(text));
  for (const [id, { head }] of pages) {
    const box = /\/MediaBox\s*(\[[^\]]*\])/.exec(head)?.[1] ?? '[0 0 595 842]';
    const stamp = add(`<< /Type /Annot /Subtype /Stamp /F 196 /Rect ${box} /AP << /N ${look} >> >>`);
    added.set(Number(id), head.replace(/\/Annots\s*(\[[^\]]*\]|\d+ \d+ R)/, '').replace(/>>\s*$/, ` /Annots [${stamp}] >>`));
  }

  let update = '\n';
  let table = '';
  for (const [id, body] of added) {
    // The offset is taken before the object is appended. With a 1000 byte file and the leading
    // newline, the first object is at 0000001001.
    table += `${id} 1\n${String(file.length + update.length).padStart(10, '0')} 00000 n \n`;
    update += `${id} 0 obj\n${body}\nendobj\n`;
  }
  // nextId is one above the highest number used, which is what /Size needs. /Prev leads to the
  // earlier table, where readers find the unchanged objects.
  const trailer = `trailer\n<< /Size ${nextId} ${root} /Prev ${earlierTable} >>\nstartxref\n${file.length + update.length}\n%%EOF\n`;
  return Buffer.from(`${file}${update}xref\n${table}${trailer}`, 'latin1');
}

/** Slanted lines of the text in a Chinese font that every PDF reader has or replaces. */
function stampAppearance(text: string): string {
  // The font's encoding expects big-endian UTF-16, hence the byte swap: 仅 becomes 4ec5.
  const codes = Buffer.from(text, 'utf16le').swap16().toString('hex');
  // Longer texts get smaller type: 40 characters give 14, with limits of 22 here and 6 below.
  const size = Math.min(22, Math.floor(560 / text.length));
  const lines = [40, 200, 360, 520].map(y => `0.92 0.38 -0.38 0.92 40 ${y} Tm <${codes}> Tj`);
  const stream = `/Faint gs 0.75 0.16 0.16 rg BT /Song ${Math.max(6, size)} Tf ${lines.join(' ')} ET`;
  const descriptor =
    '<< /Type /FontDescriptor /FontName /STSong-Light /Flags 6 /FontBBox [-25 -254 1000 880] /ItalicAngle 0 /Ascent 880 /Descent -120 /CapHeight 880 /StemV 93 >>';
  const glyphs = `<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /W [1 95 500] /FontDescriptor ${descriptor} /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 4 >> >>`;
  const font = `<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UTF16-H /DescendantFonts [${glyphs}] >>`;
  const resources = `<< /Font << /Song ${font} >> /ExtGState << /Faint << /ca 0.35 >> >> >>`;
  return `<< /Type /XObject /Subtype /Form /BBox [0 0 595 842] /Resources ${resources} /Length ${stream.length} >>\nstream\n${stream}\nendstream`;
}
