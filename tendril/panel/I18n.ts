/*
 * Finds interface texts by dotted key in the table of one language and fills in their
 * placeholders; an unknown language or key leads to a visible substitute, not to an exception.
 */
import { type Language, locales } from './locales';

export class I18n {
  readonly language: Language;
  readonly translations: (typeof locales)[Language];

  constructor(language = 'en-US') {
    this.language = Object.hasOwn(locales, language) ? (language as Language) : 'en-US';
    this.translations = locales[this.language];
  }

  t(key: string, values?: Record<string, unknown>): string {
    const text = getNestedValue(this.translations, key);
    if (typeof text !== 'string' || !text) {
      console.warn(`Translation key "${key}" not found for language "${this.language}"`);
      return key;
    }
    return values ? this.interpolate(text, values) : text;
  }

  interpolate(template: string, values: Record<string, unknown>): string {
    // Only null and undefined leave the placeholder standing; 0 and an empty string are filled in.
    // With `{ number: 3 }`, "Step {{number}}" becomes "Step 3".
    return template.replace(/\{\{(\w+)\}\}/g, (placeholder, name: string) => String(values[name] ?? placeholder));
  }

  getLanguage() {
    return this.language;
  }
}

function getNestedValue(table: unknown, key: string): unknown {
  let value = table;
  for (const name of key.split('.')) {
    if (typeof value !== 'object' || value === null || !Object.hasOwn(value, name)) return;
    value = (value as Record<string, unknown>)[name];
  }
  return value;
}
