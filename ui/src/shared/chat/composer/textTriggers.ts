import { mentionStart } from '../../mentions';

/** A "/" or "@" before the caret, and what has been typed after it. */
interface Trigger {
  start: number;
  query: string;
}

function triggerBefore(text: string, caret: number, pattern: RegExp): Trigger | undefined {
  const query = pattern.exec(text.slice(0, caret))?.[1];
  return query === undefined ? undefined : { start: caret - query.length - 1, query };
}

export const slashTrigger = (text: string, caret: number) => triggerBefore(text, caret, /(?:^|\s)\/([^\s/]*)$/);
const trailingMention = new RegExp(String.raw`${mentionStart}([^\s@]*)$`);
export const mentionTrigger = (text: string, caret: number) => triggerBefore(text, caret, trailingMention);

/** Replaces the trigger with a token and a space, or inserts them at the caret when there is no trigger. */
export function insertToken(text: string, caret: number, token: string, start?: number): { text: string; caret: number } {
  const before = text.slice(0, start ?? caret);
  const separator = start === undefined && /\S$/.test(before) ? ' ' : '';
  const head = `${before}${separator}${token} `;
  return { text: head + text.slice(caret), caret: head.length };
}

/** The part of a template that the user is meant to replace, with its brackets; without one, the end. */
export function templateSelection(template: string): [start: number, end: number] {
  const part = /【[^】]*】/.exec(template);
  return part ? [part.index, part.index + part[0].length] : [template.length, template.length];
}

export const containsQuery = (query: string, ...texts: (string | undefined)[]) =>
  texts.some(text => text?.toLowerCase().includes(query.trim().toLowerCase()));
