/*
 * Extracts text from a PDF with regular expressions instead of a full parser. The bytes are cut
 * into numbered objects, compressed streams are inflated and packed headers unpacked; then font
 * names are linked to their code tables, with which the text operators of the streams are decoded.
 * Lines come out in the order the objects are read, not by page number. Nothing is kept between
 * calls.
 */
import { constants, inflateSync } from 'node:zlib';

interface PdfObject {
  head: string;
  stream?: string;
}

/** The text of a PDF, line by line; scanned pages have none. */
export function pdfText(content: Buffer): string {
  // Latin-1 gives one character per byte, so a stream can later be turned back into exactly the
  // same bytes for inflating.
  const objects = readObjects(content.toString('latin1'));
  const fonts = fontsByName(objects);
  return [...objects.values()]
    .map(({ head, stream = '' }) => (/\/(Image|OpenType|\w+0?C|Length1)\b/.test(head) ? '' : textOf(stream, fonts)))
    .filter(Boolean)
    .join('\n')
    .replace(/[\u2e80-\u2fdf]/g, plainCharacter);
}

/** The objects of a document by their numbers; `file` is its bytes as Latin-1 text. */
export function readObjects(file: string): Map<string, PdfObject> {
  const objects = new Map<string, PdfObject>();
  for (const [, id, body] of file.matchAll(/(\d+) \d+ obj\b([\s\S]*?)\bendobj/g)) {
    const start = /\bstream\r?\n/.exec(body);
    if (!start) {
      objects.set(id, { head: body });
      continue;
    }
    const head = body.slice(0, start.index);
    const raw = body.slice(start.index + start[0].length, body.lastIndexOf('endstream'));
    const stream = head.includes('/FlateDecode') ? inflated(raw) : raw;
    objects.set(id, { head, stream });
    if (/\/Type\s*\/ObjStm/.test(head)) for (const [inner, text] of packedObjects(head, stream)) objects.set(inner, { head: text });
  }
  return objects;
}

function inflated(raw: string): string {
  try {
    // With Z_SYNC_FLUSH, a stream that ends too early yields what could be inflated instead of
    // throwing.
    return inflateSync(Buffer.from(raw, 'latin1'), { finishFlush: constants.Z_SYNC_FLUSH }).toString('latin1');
  } catch {
    return ''; // another encoding, such as a picture
  }
}

/** Newer documents pack many objects' headers into one stream: first their numbers and offsets, then the headers. */
function packedObjects(head: string, stream: string): [id: string, head: string][] {
  // With /First 9 and a stream that starts with "5 0 8 12 ", object 5 spans 9 to 21 and object 8
  // runs from 21 to the end. Without /First the number is NaN, the slice is empty and no objects
  // result.
  const first = Number(/\/First (\d+)/.exec(head)?.[1]);
  const places = [...stream.slice(0, first).matchAll(/(\d+) (\d+)/g)];
  return places.map(([, id, from], index) => {
    const end = places[index + 1]?.[2];
    return [id, stream.slice(first + Number(from), end === undefined ? undefined : first + Number(end))];
  });
}

type Font = { bytes: number; characters: Map<number, string> } | undefined;

function fontsByName(objects: Map<string, PdfObject>): Map<string, Font> {
  const fonts = new Map<string, Font>();
  for (const { head } of objects.values())
    for (const [, name, id] of head.matchAll(/\/([\w+.-]+) (\d+) 0 R/g)) {
      const font = objects.get(id)?.head ?? '';
      // Any named reference may lead here; only those to a font with a ToUnicode table count.
      // Other fonts stay unknown, and their codes are read as Latin-1.
      const table = /\/Type\s*\/Font\b/.test(font) && /\/ToUnicode (\d+) 0 R/.exec(font);
      if (table) fonts.set(name, characterTable(objects.get(table[1])?.stream ?? ''));
    }
  return fonts;
}

/**
 * The tables hold big-endian UTF-16, but Node decodes only little-endian, hence the swap: 9752
 * becomes the bytes 52 97 and then 青. `swap16` throws on an odd number of bytes.
 */
const unicode = (hex: string) => Buffer.from(hex, 'hex').swap16().toString('utf16le');

function characterTable(table: string): Font {
  const characters = new Map<number, string>();
  for (const [, list] of table.matchAll(/beginbfchar([\s\S]*?)endbfchar/g))
    for (const [, code, text] of list.matchAll(/<(\w+)>\s*<(\w+)>/g)) characters.set(Number.parseInt(code, 16), unicode(text));
  for (const [, list] of table.matchAll(/beginbfrange([\s\S]*?)endbfrange/g))
    for (const [, from, to, text, texts] of list.matchAll(/<(\w+)>\s*<(\w+)>\s*(?:<(\w+)>|\[([^\]]*)\])/g)) {
      const first = Number.parseInt(from, 16);
      const each = [...(texts ?? '').matchAll(/<(\w+)>/g)].map(match => match[1]);
      for (let code = first; code <= Number.parseInt(to, 16); code++) {
        const place = code - first;
        // <0003> <0005> <0041> maps 3, 4 and 5 to A, B and C. The padding restores the zeros that
        // `toString(16)` drops; a bare 41 would be one byte, which `unicode` can't swap. With a
        // list in brackets, each code takes the entry at its place.
        const hex = text ? (Number.parseInt(text, 16) + place).toString(16).padStart(text.length, '0') : each[place];
        if (hex) characters.set(code, unicode(hex));
      }
    }
  // Two hex digits make a byte, so <0000> means codes of two bytes, which is also the default.
  return { bytes: (/begincodespacerange\s*<(\w+)>/.exec(table)?.[1].length ?? 4) / 2, characters };
}

/** Matches a page's text operators; a move to another height starts a new line. */
const drawing =
  /\/([\w+.-]+) [\d.-]+ Tf|<([\da-fA-F\s]*)>\s*(?:Tj|')|\(((?:\\.|[^\\)])*)\)\s*(?:Tj|')|\[((?:\\.|\((?:\\.|[^\\)])*\)|[^\]])*)\]\s*TJ|([\d.-]+) ([\d.-]+) T[dD]\b|([\d.-]+) ([\d.-]+) Tm\b|T\*/g;

function textOf(stream: string, fonts: Map<string, Font>): string {
  if (!/\bBT\b/.test(stream)) return '';
  let font: Font;
  let height = '';
  let text = '';
  const line = () => {
    if (!text.endsWith('\n')) text += '\n';
  };
  // "12 0 Td" stays on the line and "0 -14 Td" starts a new one. Tm sets an absolute position, so
  // its height is compared with that of the previous Tm.
  for (const [whole, name, hex, literal, pieces, , down, , at] of stream.matchAll(drawing)) {
    if (name) font = fonts.get(name);
    else if (hex !== undefined) text += decoded(Buffer.from(hex.replace(/\s/g, ''), 'hex'), font);
    else if (literal !== undefined) text += decoded(unescaped(literal), font);
    else if (pieces !== undefined)
      for (const [, innerHex, inner] of pieces.matchAll(/<([\da-fA-F\s]*)>|\(((?:\\.|[^\\)])*)\)/g))
        text += decoded(inner === undefined ? Buffer.from(innerHex.replace(/\s/g, ''), 'hex') : unescaped(inner), font);
    else if (whole === 'T*' || (down !== undefined && Number(down) !== 0)) line();
    else if (at !== undefined && at !== height) {
      line();
      height = at;
    }
  }
  return text.trim();
}

function decoded(codes: Buffer, font: Font): string {
  if (!font) return codes.toString('latin1');
  let text = '';
  // Codes missing from the table are dropped, as is an incomplete code at the end.
  for (let place = 0; place + font.bytes <= codes.length; place += font.bytes)
    text += font.characters.get(codes.readUIntBE(place, font.bytes)) ?? '';
  return text;
}

const controls: Record<string, string> = { n: '\n', r: '\r', t: '\t', b: '\b', f: '\f' };
/**
 * Turns \( into a plain bracket and the octal \101 into A, the character with code 65.
 */
const unescaped = (literal: string) =>
  Buffer.from(
    literal.replace(/\\(?:([0-7]{1,3})|([\s\S]))/g, (_, octal, sign) =>
      octal ? String.fromCharCode(Number.parseInt(octal, 8)) : (controls[sign] ?? sign),
    ),
    'latin1',
  );

// Fonts often map a character to the radical that looks like it.
const radicals = '⺟⺠⻄⻅⻆⻉⻋⻓⻔⻘⻙⻚⻛⻜⻝⻢⻥⻦⻨⻩⻬⻮⻰⻳';
/**
 * Paired with `radicals` by position, so both strings must keep the same length and order: ⻘ and 青
 * are both at index 9. Signs that aren't listed fall back to NFKC, which covers the Kangxi
 * radicals.
 */
const characters = '母民西见角贝车长门青韦页风飞食马鱼鸟麦黄齐齿龙龟';
const plainCharacter = (sign: string) => characters[radicals.indexOf(sign)] ?? sign.normalize('NFKC');
