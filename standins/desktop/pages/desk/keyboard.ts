import type { KeyMessage } from '../../desk/deskMessages';
import { make, px } from './dom';
import type { Link } from './link';

const isMac = navigator.platform.startsWith('Mac');
/** The pages run on Linux, where shortcuts use Control instead of the Mac's Command key. */
const modifiersOf = ({ shiftKey, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  (['shift', 'control', 'alt', 'meta'] as const).filter(
    (_, at) => [shiftKey, ctrlKey || (isMac && metaKey), altKey, metaKey && !isMac][at],
  );

/** Keys are forwarded unchanged; text from an input method, such as Chinese, goes through a separate field. */
export function createKeyboard(link: Link, desktop: HTMLElement) {
  const field = make('textarea', { className: 'typing', autocapitalize: 'off', spellcheck: false });
  desktop.append(field);

  const pass = (event: KeyboardEvent, type: KeyMessage['type']) => {
    const { key, code, keyCode, location, repeat, isComposing } = event;
    if (isComposing || keyCode === 229) return;
    const pastes = (event.ctrlKey || event.metaKey) && key.toLowerCase() === 'v';
    if (pastes) return; // the browser reports the pasted content in a separate event
    event.preventDefault();
    link.send({ do: 'key', type, key, code, keyCode, location, repeat, modifiers: modifiersOf(event) });
  };
  field.onkeydown = event => pass(event, 'keyDown');
  field.onkeyup = event => pass(event, 'keyUp');
  field.addEventListener('compositionupdate', ({ data }) => link.send({ do: 'compose', text: data }));
  field.addEventListener('compositionend', ({ data }) => {
    link.send(data ? { do: 'write', text: data } : { do: 'compose', text: '' });
    field.value = '';
  });
  field.oninput = event => {
    // text from neither a key nor an input method: emoji pickers, dictation
    const { isComposing, data, inputType } = event as InputEvent;
    if (!isComposing && data && inputType === 'insertText') link.send({ do: 'write', text: data });
    if (!isComposing) field.value = '';
  };
  field.onpaste = async event => {
    event.preventDefault();
    const text = event.clipboardData?.getData('text/plain') ?? '';
    const picture = Array.from(event.clipboardData?.files ?? []).find(({ type }) => type.startsWith('image/'));
    link.send({ do: 'paste', text, picture: picture && (await toPng(picture)) });
  };

  // a clicked desktop button must not keep the keyboard focus
  addEventListener('click', () => takeBack());
  const takeBack = () => {
    if (!document.querySelector('dialog')) field.focus({ preventScroll: true });
  };

  return {
    /** Returns the keyboard focus to the windows, unless a dialog is open. */
    takeBack,
    /** Takes the keyboard focus; the input method's window opens near this point. */
    focusAt(x: number, y: number) {
      Object.assign(field.style, { left: px(x), top: px(y) });
      field.focus({ preventScroll: true });
    },
  };
}

/** Pages only accept copied pictures as PNG. */
async function toPng(picture: Blob): Promise<string> {
  const bitmap = await createImageBitmap(picture);
  const canvas = make('canvas', { width: bitmap.width, height: bitmap.height });
  canvas.getContext('2d')!.drawImage(bitmap, 0, 0);
  return canvas.toDataURL('image/png').split(',')[1];
}
