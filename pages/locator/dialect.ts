/** The ways in which the recorder and the element picker read a page differently. A locator is matched with the dialect that created it. */
export interface Dialect {
  /** How a text is shortened for a locator. */
  cut(value: unknown, limit: number): string;
  /** Normalizes texts for comparison, both the locator's and the element's. */
  compare(value: unknown): string;
  /** The maximum length of a label in a locator. */
  labelLimit: number;
  /** The selector to fall back on if a locator's semantic search finds nothing. */
  selectorOf(locator: { css?: string; cssSelector?: string }): string;
}

const foldSpace = (text: string) => text.replace(/\s+/g, ' ');

/** Collapses white space, trims and truncates. */
export function compactText(value: unknown, limit = 160): string {
  return foldSpace(String(value ?? ''))
    .trim()
    .slice(0, limit);
}

/** Trims and truncates, keeping inner line breaks; a non-string gives the empty string. */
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
