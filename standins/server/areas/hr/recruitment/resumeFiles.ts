/*
 * Turns stored résumé files into candidate facts and into something a browser can show. Both
 * parsers extract the text, get a profile from fixed rules or from the model, and reduce it to the
 * same set of fields. Previews depend on the file name: a PDF becomes numbered pages of text, and
 * anything else is returned as the original file.
 */
import type { HrArchiveProfileParseResult, ResumePreviewManifest } from '../../../../../common/api/hr';
import { html, Refusal, Reply } from '../../../kit';
import { documentText, type ReadFile } from '../../../storage';
import { readProfile } from '../reading';
import { after, readProfileByRules } from '../readingRules';

/**
 * Years and skills are read from the text itself, not from the profile, so they come out alike for
 * both parsers. Skills are the rest of the line after the label: 技能：数据分析、活动策划 gives 数据分析、活动策划. A
 * fact that is not found becomes an empty string.
 */
function factsOf(text: string, { base = {}, employment = {} }: HrArchiveProfileParseResult) {
  return {
    name: base.realName ?? '',
    phone: base.mobile ?? '',
    email: base.email ?? '',
    position: employment.positionName ?? '',
    years: after(text, '工作年限', '工作经验') ?? '',
    skills: /技能[：:]\s*(.+)/.exec(text)?.[1] ?? '',
  };
}

/** Parses a newly arrived résumé with fixed rules. */
export function readResumeByRules(file: ReadFile) {
  const text = documentText(file);
  return factsOf(text, readProfileByRules(text));
}

/** Parses a résumé with the AI; refused when not even a name is found. */
export async function readResume(file: ReadFile, signal: AbortSignal) {
  const text = documentText(file);
  const facts = factsOf(text, await readProfile({ text }, signal));
  if (!facts.name) throw new Refusal(422, '未能从简历中识别出姓名', 'NOTHING_READ');
  return facts;
}

const isPdf = (file: ReadFile) => /\.pdf$/i.test(file.name);
const linesPerPage = 36;

/** This server cannot draw a PDF, so its pages show the document's text. */
function pdfPages(file: ReadFile): string[][] {
  // Looks for the PDF marker anywhere in the first 1024 bytes, so some leading bytes before it do
  // no harm.
  if (!file.content.subarray(0, 1024).includes('%PDF-')) throw new Refusal(422, 'PDF 简历加载失败，请下载原文件查看', 'DAMAGED_FILE');
  const text = documentText(file) || '这份 PDF 中没有可显示的文字，请下载原文件查看。';
  // Control characters and lone surrogates become spaces because they would break the SVG's XML.
  // Lines are cut after 42 characters: 100 characters give 42, 42 and 16. An empty line matches
  // nothing and is kept as an empty string to preserve the spacing.
  const lines = text.split('\n').flatMap(line => line.replace(/[\p{Cc}\p{Cn}\p{Cs}]/gu, ' ').match(/.{1,42}/gu) ?? ['']);
  return Array.from({ length: Math.ceil(lines.length / linesPerPage) }, (_, page) =>
    lines.slice(page * linesPerPage, (page + 1) * linesPerPage),
  );
}

export const previewManifest = (file: ReadFile): ResumePreviewManifest =>
  isPdf(file) ? { kind: 'pdf', pageCount: pdfPages(file).length } : { kind: 'word' };

export const originalFile = (file: ReadFile) => new Reply(file.content, { headers: { 'content-type': 'application/octet-stream' } });

/** One page of a PDF as a picture, or the whole Word document. */
export function previewContent(file: ReadFile, query: URLSearchParams): Reply {
  if (!isPdf(file)) return originalFile(file);
  // Pages count from 1. A missing page parameter gives index -1 and a non-numeric one gives NaN;
  // both find nothing and end in the 404.
  const lines = pdfPages(file)[Number(query.get('page')) - 1];
  if (!lines) throw new Refusal(404, '简历没有这一页', 'NOT_FOUND');
  // The 36th line lands at 90 + 35 × 28 = 1070, inside the height of 1123. Raising the lines per
  // page needs a smaller step here.
  const texts = lines.map((line, index) => html`<text x="60" y="${90 + index * 28}">${line}</text>`);
  const page = html`<svg xmlns="http://www.w3.org/2000/svg" width="794" height="1123" viewBox="0 0 794 1123" font-family="sans-serif" font-size="16">${texts}</svg>`;
  return new Reply(String(page), { headers: { 'content-type': 'image/svg+xml' } });
}
