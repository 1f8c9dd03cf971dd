import { isElement } from './paths';
import { remembered } from './readOnce';

const modalTokens = new Set([
  'el-dialog',
  'ant-modal',
  'van-popup',
  'arco-modal',
  'semi-modal',
  'ivu-modal',
  'n-modal',
  'MuiDialog-root',
  'MuiModal-root',
]);
const modalWord = /(^|[-_\s])(modal|dialog|drawer|popup|popover)($|[-_\s])/i;
/** Marks what has opened a popup, such as a date field with its calendar, and not the popup itself. */
const openerState = /\S+-(popup|popover)-(open|visible)(?=\s|$)/gi;
const insideOfModal = /(__|-)(body|header|footer|content|title|actions?)($|[-_\s])/i;

export const isModalSurface = remembered(element => {
  // While a dialog is open, libraries mark the page itself with a class such as `modal-open`.
  if (element.matches('html, body')) return false;
  const role = element.getAttribute('role')?.toLowerCase();
  if (role === 'dialog' || role === 'alertdialog' || element.getAttribute('aria-modal')?.toLowerCase() === 'true') return true;
  const classes = typeof element.className === 'string' ? element.className.replace(openerState, '') : '';
  if (classes.split(/\s+/).some(name => modalTokens.has(name))) return true;
  return modalWord.test(classes) && !insideOfModal.test(classes);
});

/** The dialog, drawer or popup that contains an element; never a wrapper inside one. */
export function modalSurfaceOf(element: unknown): Element | null {
  for (let node = isElement(element) ? element : null; node; node = node.parentElement) if (isModalSurface(node)) return node;
  return null;
}
