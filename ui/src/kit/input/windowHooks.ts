import { type RefObject, useEffectEvent, useLayoutEffect } from 'react';
import { filesFromTransfer } from '../files/chooseFiles';
import { stopAtUnsettled } from '../form/unsettled';
import { isComposing, sendsForm } from './keys';
import { isOnScreen } from './onScreen';

/** Runs for a key anywhere in the window while the panel is on screen: `ctrl+enter` (also Cmd), `alt+n`, `escape`. */
export function useWindowShortcut(panel: RefObject<HTMLElement | null>, keys: string, run: () => void): void {
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const wanted = keys.toLowerCase().split('+');
    const pressed =
      event.key.toLowerCase() === wanted.at(-1) &&
      (event.ctrlKey || event.metaKey) === wanted.includes('ctrl') &&
      event.altKey === wanted.includes('alt') &&
      event.shiftKey === wanted.includes('shift');
    if (!pressed || event.defaultPrevented || isComposing(event) || !isOnScreen(panel.current)) return;
    event.preventDefault();
    if (!event.repeat && !(sendsForm(event) && stopAtUnsettled(panel.current))) run();
  });
  // In place before the panel can be seen, so that a key pressed at once isn't lost.
  useLayoutEffect(() => {
    const listener = (event: KeyboardEvent) => onKey(event);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, []);
}

/** Takes files pasted anywhere in the window while the panel is on screen; pasted text stays text. */
export function useWindowPaste(panel: RefObject<HTMLElement | null>, onFiles: (files: File[]) => void): void {
  const onPaste = useEffectEvent((event: ClipboardEvent) => {
    const files = filesFromTransfer(event.clipboardData);
    if (!files.length || event.defaultPrevented || !isOnScreen(panel.current)) return;
    event.preventDefault();
    onFiles(files);
  });
  useLayoutEffect(() => {
    const listener = (event: ClipboardEvent) => onPaste(event);
    window.addEventListener('paste', listener);
    return () => window.removeEventListener('paste', listener);
  }, []);
}
