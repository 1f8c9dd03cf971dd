/**
 * Gives the text as big-endian UTF-16 in hex, so `A` becomes `0041`. The PDF below carries its
 * text only in this form, which keeps the file pure ASCII; its lengths and offsets count
 * characters and would be wrong if one took several bytes.
 */
const hex = (text: string) => Buffer.from(text, 'utf16le').swap16().toString('hex');
const stream = (content: string) => `<</Length ${content.length}>>\nstream\n${content}\nendstream`;

/** A one-page PDF of plain lines, in the standard Chinese font that PDF readers provide. */
export function makePdf(lines: string[]): Buffer {
  // Moves add up: from 800 the first line lands at 776, the next at 752.
  const drawing = `BT /F1 12 Tf 60 800 Td ${lines.map(line => `0 -24 Td <${hex(line)}> Tj`).join(' ')} ET`;
  // One mapping per distinct UTF-16 unit lets readers copy and search the text.
  const mappings = [...new Set(lines.join('').split(''))].map(sign => `1 beginbfchar <${hex(sign)}> <${hex(sign)}> endbfchar`);
  const font = '/BaseFont/STSong-Light';
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>',
    stream(drawing),
    `<</Type/Font/Subtype/Type0${font}/Encoding/UniGB-UCS2-H/DescendantFonts[6 0 R]/ToUnicode 8 0 R>>`,
    `<</Type/Font/Subtype/CIDFontType0${font}/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>/FontDescriptor 7 0 R/W[1 95 500]>>`,
    '<</Type/FontDescriptor/FontName/STSong-Light/Flags 6/FontBBox[0 -200 1000 900]/ItalicAngle 0/Ascent 880/Descent -120/CapHeight 880/StemV 90>>',
    stream(`begincmap 1 begincodespacerange <0000> <ffff> endcodespacerange\n${mappings.join('\n')}\nendcmap`),
  ];
  let file = '%PDF-1.4\n';
  const places = objects.map((object, index) => {
    // The offset is taken before the object is appended; the first is 9, the length of the header
    // line.
    const place = `${String(file.length).padStart(10, '0')} 00000 n \n`;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return place;
  });
  const size = objects.length + 1;
  return Buffer.from(
    `${file}xref\n0 ${size}\n0000000000 65535 f \n${places.join('')}trailer<</Size ${size}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF`,
  );
}
