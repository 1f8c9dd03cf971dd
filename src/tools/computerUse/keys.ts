/*
 * Translates key names, as a model or a user writes them, to the input library's key codes,
 * ignoring letter case.
 */
import type { InputLibrary } from './inputLibrary';

/**
 * Only names that differ from the library's own need an entry.
 */
const names: Record<string, string> = {
  ctrl: 'LeftControl',
  control: 'LeftControl',
  shift: 'LeftShift',
  alt: 'LeftAlt',
  option: 'LeftAlt',
  cmd: 'LeftSuper',
  command: 'LeftSuper',
  meta: 'LeftSuper',
  super: 'LeftSuper',
  win: 'LeftSuper',
  windows: 'LeftSuper',
  esc: 'Escape',
  enter: 'Return',
  del: 'Delete',
  pgup: 'PageUp',
  pgdn: 'PageDown',
  printscreen: 'Print',
  arrowup: 'Up',
  arrowdown: 'Down',
  arrowleft: 'Left',
  arrowright: 'Right',
  '`': 'Grave',
  '-': 'Minus',
  '=': 'Equal',
  '[': 'LeftBracket',
  ']': 'RightBracket',
  '\\': 'Backslash',
  ';': 'Semicolon',
  "'": 'Quote',
  ',': 'Comma',
  '.': 'Period',
  '/': 'Slash',
  ' ': 'Space',
};

/** Converts a key name such as "ctrl", "F5", "a" or "PageDown" to the library's key. */
export function toKey(Key: InputLibrary['Key'], name: string): number {
  // Trimming a single space leaves nothing, so the name itself is kept.
  const written = name.trim().toLowerCase() || name;
  // "7" becomes "num7" and "Esc" becomes "escape".
  const wanted = (names[written] ?? (/^\d$/.test(written) ? `Num${written}` : written)).toLowerCase();
  // A numeric enum also maps numbers back to names; those entries have string values and are
  // skipped.
  const found = Object.entries(Key).find(([key, value]) => typeof value === 'number' && key.toLowerCase() === wanted);
  if (!found) throw new Error(`不支持的按键「${name}」`);
  return found[1] as number;
}
