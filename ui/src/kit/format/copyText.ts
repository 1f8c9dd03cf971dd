import { desktopBridge } from '../desktopBridge';
import { toast } from '../layout/toast';

// The copied text never reaches the console.
const note = (...words: string[]) => console.info('[clipboard]', ...words);

/** Copies a text to the clipboard and reports the outcome; returns true on success. */
export async function copyText(text: unknown, message = '已复制'): Promise<boolean> {
  const value = String(text ?? '');
  note('copy', value ? 'started' : 'nothing to copy');
  note('available:', `desktop ${!!desktopBridge?.writeClipboardText}`, `browser ${!!navigator.clipboard}`);
  if (!value) {
    toast.error('暂无可复制内容');
    return false;
  }
  const ways: [name: string, copy: (() => Promise<boolean>) | undefined][] = [
    ['desktop', desktopBridge?.writeClipboardText && (async () => (await desktopBridge!.writeClipboardText!(value))?.written === true)],
    ['text area', async () => copyViaTextarea(value)],
    ['browser', navigator.clipboard && (() => navigator.clipboard.writeText(value).then(() => true))],
  ];
  for (const [name, copy] of ways) {
    const copied = (await copy?.().catch(() => false)) ?? false;
    note(name, copied ? 'copied' : 'not copied');
    if (!copied) continue;
    toast.success(message);
    return true;
  }
  toast.error('复制失败，请重试');
  return false;
}

/** Copies through a hidden text area, then restores the focus. */
function copyViaTextarea(text: string): boolean {
  const focused = document.activeElement instanceof HTMLElement ? document.activeElement : undefined;
  const area = document.createElement('textarea');
  area.value = text;
  area.setAttribute('aria-hidden', 'true');
  Object.assign(area.style, {
    position: 'fixed',
    top: '0',
    left: '0',
    width: '1px',
    height: '1px',
    padding: '0',
    border: 'none',
    outline: 'none',
    background: 'transparent',
    color: 'transparent',
    zIndex: '-1',
  });
  // Insert it next to the focused element: a dialog takes the focus back from anything outside it.
  const parent = focused && focused !== document.body ? focused.parentElement : undefined;
  (parent ?? document.body).append(area);
  try {
    area.focus({ preventScroll: true });
    area.select();
    const covered = area.selectionStart === 0 && area.selectionEnd === area.value.length;
    return document.activeElement === area && covered && document.execCommand('copy');
  } finally {
    area.remove();
    focused?.focus({ preventScroll: true });
  }
}
