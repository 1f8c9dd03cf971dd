import { clip, idOf, renderedTextOf } from '../locator';

const surfaceRole = /^(menu|listbox|dialog|tree|grid)$/i;
const surfaceWord = /popup|popover|popper|dropdown|drop-down|menu|overlay|picker|select-panel|filter-panel/i;

export interface FloatingSurface {
  element: Element;
  /** Detected only by its CSS positioning. */
  implicit: boolean;
}

/** Whether an element floats over the page, outside its layout. One that fills the window was not opened by a hover. */
function floats(element: Element): boolean {
  const { position, display, visibility } = getComputedStyle(element);
  if ((position !== 'fixed' && position !== 'absolute') || display === 'none' || visibility === 'hidden') return false;
  const { width, height } = element.getBoundingClientRect();
  return width * height < (innerWidth * innerHeight) / 2;
}

/** The floating menu, popup or panel that contains a target. */
export function floatingSurfaceOf(target: Element): FloatingSurface | null {
  let named: Element | undefined;
  let positioned: Element | undefined;
  for (let node: Element | null = target; node && node !== document.body && node !== document.documentElement; node = node.parentElement) {
    const names = `${idOf(node)} ${node.getAttribute('class') ?? ''}`;
    if (!named && (surfaceRole.test(node.getAttribute('role') ?? '') || surfaceWord.test(names))) named = node;
    if (!positioned && floats(node)) positioned = node;
  }
  return positioned ? { element: named ?? positioned, implicit: !named } : null;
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
