import type { RecordEvent } from '../../common/recording';
import { isElement } from '../locator';
import { type CaptureParts, swallow } from './captureParts';
import { isTextInputElement, typedValue } from './fields';

const recordedKeys = new Set(['Enter', 'Tab', 'Escape', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight']);
const choosingKeys = new Set(['Enter', 'ArrowUp', 'ArrowDown']);
const modifierKeys = new Set(['Control', 'Alt', 'AltGraph', 'Meta', 'Shift']);

const isMultiline = (target: unknown): target is HTMLInputElement => isTextInputElement(target) && !target.matches('input');
const linesOf = (field: HTMLInputElement) => typedValue(field).split('\n').length;

/** Records navigation keys and shortcuts; typed text is recorded from its field instead. Escape cancels an open menu or pick. */
export function createKeyCapture({ session, layers, inputs, picking, annotations }: CaptureParts) {
  /** An Enter in a text of several lines, until the text has a new line or the page has taken the key, for sending for example. */
  let held: { field: HTMLInputElement; lines: number; step: Omit<RecordEvent, 'ts' | 'url'> } | undefined;

  function flush() {
    if (!held) return;
    const { field, lines, step } = held;
    held = undefined;
    if (linesOf(field) > lines) inputs.beforeTyping(field);
    else session.report(step);
  }

  return {
    flush,
    onKeyDown(event: KeyboardEvent) {
      flush();
      inputs.afterKey();
      if (event.isComposing || !event.isTrusted) return;
      const { key, metaKey, ctrlKey, altKey, shiftKey, target } = event;
      if (key === 'Escape' && (picking.isActive() || annotations.isMenuOpen())) {
        swallow(event);
        return picking.isActive() ? picking.cancel() : annotations.cancel();
      }
      if (layers.recorderUiEvent(event)) return;
      if (choosingKeys.has(key)) inputs.beforeChoice();
      else if (isElement(target) && !recordedKeys.has(key) && !modifierKeys.has(key)) inputs.beforeTyping(target);
      const isTyped = key.length === 1 && (event.getModifierState('AltGraph') || (isElement(target) && session.isSecret(target)));
      if (isTyped || modifierKeys.has(key) || !(recordedKeys.has(key) || metaKey || ctrlKey || altKey)) return;
      const step = { type: 'key' as const, key, metaKey, ctrlKey, altKey, shiftKey, element: session.locate(target) };
      if (key !== 'Enter' || !isMultiline(target)) return session.report(step);
      held = { field: target, lines: linesOf(target), step };
      setTimeout(flush); // the browser adds the line before this
    },
  };
}
