/*
 * Turns the canvas log into list rows and, for copying, into plain text. Drawing and copying both
 * fetch the entries anew through the callback and pass them through the level filter held in the
 * closure, so copied text follows the chosen filter. A press on a filter button changes that level
 * and redraws at once. New entries don't show up until the caller runs `draw`.
 */
import type { CanvasLogEntry } from '../../../common/canvas';
import { element } from '../elements';
import { make } from './keyedList';

const sources: Record<string, string> = {
  browser: '浏览器',
  api: 'API',
  network: '网络',
  page: '页面',
  resource: '资源',
  renderer: '渲染器',
  app: '客户端',
  'dev-server': '开发服务',
};
/**
 * Distance from the bottom, in pixels, at which the list still counts as scrolled to its end.
 */
const nearEnd = 40;

const timeOf = ({ timestamp }: CanvasLogEntry) => new Date(timestamp).toLocaleTimeString('zh-CN', { hour12: false });
const sourceOf = ({ source }: CanvasLogEntry) => sources[source] ?? source;
/**
 * Zero is kept, because only undefined and the empty string are dropped.
 */
const filled = (...texts: unknown[]) => texts.filter(text => text !== undefined && text !== '');

/** The entries of one level, or of all. */
export function createLogPanel(entries: () => readonly CanvasLogEntry[]) {
  const list = element('logList');
  const filters = [...element('filters').querySelectorAll('button')];
  let filter = 'all';
  const shown = () => entries().filter(({ level }) => filter === 'all' || level === filter);

  function row(entry: CanvasLogEntry) {
    const { level, message, detail, method, status, url, tabTitle } = entry;
    const more = filled(method, status, url, tabTitle, detail).join(' · ');
    const line = make('li', level, make('time', '', timeOf(entry)), make('span', 'source', sourceOf(entry)), make('p', '', message));
    if (!more) return line;
    const small = make('small', '', more);
    small.title = more;
    line.append(small);
    return line;
  }

  function draw(toEnd = false) {
    const rows = shown();
    // Measure before the rows are replaced, as that changes scrollHeight. With scrollHeight 1000
    // and clientHeight 300, a scrollTop of 670 leaves 30 and the list follows; 600 leaves 100 and
    // the reader's position is restored.
    const follows = toEnd || list.scrollHeight - list.scrollTop - list.clientHeight <= nearEnd;
    const { scrollTop } = list;
    for (const button of filters) button.ariaPressed = String(button.dataset.filter === filter);
    element('logCount').textContent = `${rows.length} 条`;
    const empty = make('li', 'empty', `暂无${filter === 'all' ? '' : '该类型'}日志`);
    list.replaceChildren(...(rows.length > 0 ? rows.map(row) : [empty]));
    list.scrollTop = follows ? list.scrollHeight : scrollTop;
  }
  for (const button of filters)
    button.onclick = () => {
      filter = button.dataset.filter!;
      draw(true);
    };

  return {
    draw,
    /** The filtered entries as text, for copying. */
    asText() {
      const rows = shown();
      const text = rows
        .map(entry => {
          const { level, message, method, status, url, detail } = entry;
          const first = `[${timeOf(entry)}] [${level.toUpperCase()}] [${sourceOf(entry)}] ${message}`;
          // Without method, status and url the inner join gives an empty string, which the outer
          // call drops, so no blank line appears.
          return filled(first, filled(method, status, url).join(' '), detail).join('\n');
        })
        .join('\n\n');
      return { count: rows.length, text };
    },
  };
}
