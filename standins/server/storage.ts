import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { read, utils } from '@e965/xlsx';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { decodeText } from '../../common/decodeText';
import { typeOf } from './fileTypes';
import { Refusal, Reply, type ServerKit } from './kit';
import { pdfText } from './pdfText';

interface StoredFile {
  id: string;
  name: string;
  type: string;
  size: number;
}

export interface ReadFile extends StoredFile {
  content: Buffer;
}

/** Stores a file next to the records and returns its public address. */
export function storeFile(
  { records, origin }: ServerKit,
  name: string,
  content: Buffer,
  type?: string,
  id: string = randomUUID(),
): StoredFile & { url: string } {
  const file = { id, name: name || 'file', type: type || typeOf(name), size: content.length };
  writeFileSync(join(records.folder('files'), file.id), content);
  records.list<StoredFile>('files').push(file);
  records.save('files');
  return { ...file, url: `${origin()}/files/${file.id}/${encodeURIComponent(file.name)}` };
}

/** The stored file for an address from `storeFile`, regardless of the server's origin at that time. */
export function readStored({ records }: ServerKit, url: string): ReadFile {
  const [, id] = /\/files\/([\w-]+)\//.exec(url) ?? [];
  const file = records.list<StoredFile>('files').find(entry => entry.id === id);
  if (!file) throw new Refusal(404, '文件不存在或已被删除', 'NOT_FOUND');
  return { ...file, content: readFileSync(join(records.folder('files'), file.id)) };
}

/** Serves a stored file, or the part of it that the request asks for (videos are read that way). */
export function serveStored(file: ReadFile, range?: string): Reply {
  const headers: Record<string, string> = {
    'content-type': file.type,
    'accept-ranges': 'bytes',
    'access-control-allow-origin': '*',
    'x-content-type-options': 'nosniff',
    'cache-control': 'public, max-age=31536000, immutable',
  };
  // An uploaded file must not run as a page of this server.
  if (/html|xml/.test(file.type)) headers['content-security-policy'] = 'sandbox';
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? [];
  if (!from && !to) return new Reply(file.content, { headers: { ...headers, 'content-length': String(file.size) } });
  const start = from ? Number(from) : Math.max(0, file.size - Number(to));
  const end = from && to ? Math.min(Number(to), file.size - 1) : file.size - 1;
  if (start > end) return new Reply('', { status: 416, headers: { 'content-range': `bytes */${file.size}` } });
  const part = file.content.subarray(start, end + 1);
  return new Reply(part, {
    status: 206,
    headers: { ...headers, 'content-range': `bytes ${start}-${end}/${file.size}`, 'content-length': String(part.length) },
  });
}

/** The text of a document that can be read without a model: plain text, spreadsheets as CSV, and Word documents. Otherwise empty. */
export function documentText({ name, type, content }: Pick<ReadFile, 'name' | 'type' | 'content'>): string {
  if (type.startsWith('text/') || /\.(txt|md|csv|json)$/i.test(name)) return decodeText(content);
  try {
    if (/\.xlsx?$/i.test(name))
      return Object.values(read(content).Sheets)
        .map(sheet => utils.sheet_to_csv(sheet))
        .join('\n');
    if (/\.pdf$/i.test(name)) return pdfText(content);
    if (!/\.docx$/i.test(name)) return '';
    const { 'word/document.xml': body } = unzipSync(content, { filter: file => file.name === 'word/document.xml' });
    return strFromU8(body)
      .replace(/<w:tab\/>/g, '\t')
      .replace(/<\/w:p>|<w:br\/>/g, '\n')
      .replace(/<[^>]+>/g, '')
      .replace(/&lt;/g, '<')
      .replace(/&gt;/g, '>')
      .replace(/&quot;/g, '"')
      .replace(/&amp;/g, '&');
  } catch {
    return ''; // the content doesn't match the file's extension
  }
}

/** A Word document of plain paragraphs. */
export function makeDocx(paragraphs: string[]): Buffer {
  const head = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
  const office = 'http://schemas.openxmlformats.org';
  const plain = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;');
  const body = paragraphs.map(text => `<w:p><w:r><w:t xml:space="preserve">${plain(text)}</w:t></w:r></w:p>`).join('');
  const files = {
    '[Content_Types].xml': `${head}<Types xmlns="${office}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/word/document.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
    '_rels/.rels': `${head}<Relationships xmlns="${office}/package/2006/relationships"><Relationship Id="rId1" Type="${office}/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>`,
    'word/document.xml': `${head}<w:document xmlns:w="${office}/wordprocessingml/2006/main"><w:body>${body}</w:body></w:document>`,
  };
  return Buffer.from(zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)]))));
}
