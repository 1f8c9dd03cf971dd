import { clip, idOf, renderedTextOf } from '../locator';

const surfaceRole = /^(menu|listbox|dialog|tree|grid)$/i;
const surfaceWord = /popup|popover|popper|dropdown|drop-down|menu|overlay|picker|select-panel|filter-panel/i;

export interface FloatingSurface {
  element: Element;
  /** Known only by its positioning. */
  implicit: boolean;
}

/** The menu, popup or panel floating over the page that a target lies on. */
export function floatingSurfaceOf(target: Element): FloatingSurface | null {
  let positioned: Element | undefined;
  for (let node: Element | null = target; node && node !== document.body && node !== document.documentElement; node = node.parentElement) {
    const names = `${idOf(node)} ${node.getAttribute('class') ?? ''}`;
    if (surfaceRole.test(node.getAttribute('role') ?? '') || surfaceWord.test(names)) return { element: node, implicit: false };
    if (positioned) continue;
    const { position, display, visibility } = getComputedStyle(node);
    if ((position === 'fixed' || position === 'absolute') && display !== 'none' && visibility !== 'hidden') positioned = node;
  }
  return positioned ? { element: positioned, implicit: true } : null;
}

const uploadWord = /上传|导入|upload|import(?!an)/i; // not "important"
const downloadWord = /下载|导出|download|export/i;

/** Whether a click would open the system's file dialog or start a download. */
export function transferActionOf(element: Element): 'upload' | 'download' | '' {
  const text = clip(renderedTextOf(element), 40);
  if (element.getAttribute('type')?.toLowerCase() === 'file' || uploadWord.test(text)) return 'upload';
  return element.closest('a')?.hasAttribute('download') || downloadWord.test(text) ? 'download' : '';
}

const interactive = 'a, button, input, label, select, summary, [role], [aria-haspopup]';

/** Whether an element looks as if it reacted to the pointer. */
export const isInteractive = (element: Element) => element.matches(interactive) || getComputedStyle(element).cursor === 'pointer';
