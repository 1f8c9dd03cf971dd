/**
 * Builds the page a tab shows in place of an application, as a document and as a data URL that
 * needs no server. Title and detail are escaped in a single pass, so '<' becomes '&lt;' and its
 * ampersand is not escaped again.
 */
const characters: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };
const escapeCanvasHtml = (text: string) => text.replace(/[&<>"']/g, character => characters[character]);

/** What a tab shows while it has no page of its own. */
export function canvasStatusDocument(title: string, detail: string, failed = false) {
  // The title must equal ownTitle in the tab events, which use it to avoid naming a tab after this
  // page. Line breaks in the detail stay visible through pre-line.
  return `<!doctype html>
<html lang="zh-CN"><head><meta charset="utf-8"><title>AI编程预览</title><style>
  body { margin: 0; min-height: 100vh; display: grid; place-content: center; justify-items: center; background: #fff;
    color: #1d1d1b; font: 14px/1.7 -apple-system, "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; }
  i { width: 30px; height: 30px; box-sizing: border-box; border-radius: 50%; border: 3px solid #e6e2db; border-top-color: #2f6f5e;
    animation: turn 0.9s linear infinite; }
  h1 { margin: 22px 24px 6px; font-size: 17px; font-weight: 600; text-align: center; }
  p { margin: 0 32px; max-width: 34em; color: #77736b; text-align: center; overflow-wrap: anywhere; white-space: pre-line; }
  .failed i { animation: none; border-color: #c0392b; }
  .failed h1 { color: #c0392b; }
  @keyframes turn { to { transform: rotate(1turn); } }
</style></head><body class="${failed ? 'failed' : ''}"><i></i><h1>${escapeCanvasHtml(title)}</h1><p>${escapeCanvasHtml(detail)}</p></body></html>`;
}

/**
 * Encoding is required: the first '#' of a colour would otherwise start the URL's fragment and cut
 * the document off.
 */
export const statusPage = (title: string, detail: string, failed = false) =>
  `data:text/html;charset=utf-8,${encodeURIComponent(canvasStatusDocument(title, detail, failed))}`;
