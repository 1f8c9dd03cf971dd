import { isElement } from '../locator';
import { type CaptureParts, swallow } from './captureParts';

const recordedKeys = new Set(['Enter', 'Tab', 'Escape', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight']);
const choosingKeys = new Set(['Enter', 'ArrowUp', 'ArrowDown']);
const modifierKeys = new Set(['Control', 'Alt', 'AltGraph', 'Meta', 'Shift']);

/** Records navigation keys and shortcuts; typed text is recorded from its field instead. Escape cancels an open menu or pick. */
export function captureKey({ session, layers, inputs, duplicates, annotations }: CaptureParts, event: KeyboardEvent) {
  if (event.isComposing || !event.isTrusted) return;
  const { key, metaKey, ctrlKey, altKey, shiftKey, target } = event;
  if (key === 'Escape' && (duplicates.isPicking() || annotations.isMenuOpen())) {
    swallow(event);
    return duplicates.isPicking() ? duplicates.cancelPick() : annotations.cancel();
  }
  if (layers.recorderUiEvent(event)) return;
  if (choosingKeys.has(key)) inputs.beforeChoice();
  else if (isElement(target) && !recordedKeys.has(key) && !modifierKeys.has(key)) inputs.beforeTyping(target);
  const isTyped = key.length === 1 && (event.getModifierState('AltGraph') || (isElement(target) && session.isSecret(target)));
  if (isTyped || modifierKeys.has(key) || !(recordedKeys.has(key) || metaKey || ctrlKey || altKey)) return;
  session.report({ type: 'key', key, metaKey, ctrlKey, altKey, shiftKey, element: session.locate(target) });
}
