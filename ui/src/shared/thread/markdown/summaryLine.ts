const tableRule = /^[ \t|:-]*-{3}[ \t|:-]*$/gm;
const link = /!?\[([^\]]*)\]\([^)]*\)/g;
const marks = /^\s*(#{1,6}|>|[-*])\s+|\*\*|`/gm;
const tableRow = /^\s*\|.*$/gm;

/** A Markdown result as one line of plain text. */
export const summaryLine = (markdown = ''): string =>
  markdown
    .replace(tableRule, '')
    .replace(tableRow, row => row.replaceAll('|', ' '))
    .replace(link, '$1')
    .replace(marks, '')
    .replace(/\s+/g, ' ')
    .trim();
