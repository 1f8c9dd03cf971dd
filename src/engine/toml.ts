const shortEscapes: Record<string, string> = {
  '\\': '\\\\',
  '"': '\\"',
  '\n': '\\n',
  '\t': '\\t',
  '\r': '\\r',
  '\b': '\\b',
  '\f': '\\f',
};

/** Formats a value as a TOML basic string. */
export function toToml(value: unknown): string {
  const escaped = String(value ?? '').replace(
    /[\\"\u0000-\u001f\u007f]/g,
    character => shortEscapes[character] ?? `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
  return `"${escaped}"`;
}

export const tomlArr = (values: readonly unknown[]) => `[${values.map(toToml).join(', ')}]`;

/** A table name or key: bare where TOML allows it, else quoted, so that a dot doesn't split the name. */
export const tomlKey = (name: string) => (/^[A-Za-z0-9_-]+$/.test(name) ? name : toToml(name));
