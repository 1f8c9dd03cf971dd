/** Where the recorder and the element picker read a page differently. Their locators are matched by the same reading. */
export interface Dialect {
  /** How a text enters a locator. */
  cut(value: unknown, limit: number): string;
  /** How texts are compared: the locator's as the element's. */
  compare(value: unknown): string;
  /** The text of an element's label, as a locator holds it. */
  labelLimit: number;
  /** Which selector of a locator counts when its meaning finds nothing. */
  selectorOf(locator: { css?: string; cssSelector?: string }): string;
}

const foldSpace = (text: string) => text.replace(/\s+/g, ' ');

/** Whitespace folded, trimmed, cut. */
export function compactText(value: unknown, limit = 160): string {
  return foldSpace(String(value ?? ''))
    .trim()
    .slice(0, limit);
}

/** Trimmed and cut; inner line breaks stay, and what is no text is empty. */
export function clip(value: unknown, limit: number): string {
  return typeof value === 'string' ? value.trim().slice(0, limit) : '';
}

export const recorderDialect: Dialect = {
  cut: clip,
  compare: value => foldSpace(clip(value, 160)),
  labelLimit: 40,
  selectorOf: locator => locator.cssSelector || locator.css || '',
};

export const pickerDialect: Dialect = {
  cut: compactText,
  compare: value => compactText(value),
  labelLimit: 160,
  selectorOf: locator => locator.css || locator.cssSelector || '',
};
