import { isDistinctive } from '../skill/typedTexts';
import type { RecordEvent, RecordedStep } from './format';

/**
 * The text of an input step if it can name the record that later steps are about: a code such as SP-103, or what was typed to find a record rather
 * than into it. Empty for anything else.
 */
export function searchedText({ type, value = '', element, ui }: RecordEvent | RecordedStep): string {
  const text = value.trim();
  if (type !== 'input' || !isDistinctive(text)) return '';
  const isCode = /\p{L}/u.test(text) && /\d/.test(text);
  const isInRecord = element?.scope === 'dialog' || ui?.ancestors?.some(({ tag }) => tag === 'tr');
  return isCode || (!isInRecord && /\p{L}{2}|^\d+$/u.test(text)) ? text : '';
}
