import { useEffect } from 'react';

const isNumberInput = (target: EventTarget | null) => target instanceof HTMLInputElement && target.type === 'number';

/**
 * A Chinese input method types "。" for the full stop key, and the browser's number inputs drop it silently, so that 1。5 becomes 15.
 * This turns it into a decimal point in every number input of the window.
 */
export function useChineseDecimalPoint(): void {
  useEffect(() => {
    function replaceTyped(event: InputEvent) {
      if (!isNumberInput(event.target) || !event.cancelable || !event.data?.includes('。')) return;
      event.preventDefault();
      document.execCommand('insertText', false, event.data.replaceAll('。', '.'));
    }
    // Composed text can't be cancelled; the point is added after the browser has dropped it.
    function replaceComposed(event: CompositionEvent) {
      if (isNumberInput(event.target) && event.data === '。') document.execCommand('insertText', false, '.');
    }
    document.addEventListener('beforeinput', replaceTyped);
    document.addEventListener('compositionend', replaceComposed);
    return () => {
      document.removeEventListener('beforeinput', replaceTyped);
      document.removeEventListener('compositionend', replaceComposed);
    };
  }, []);
}
