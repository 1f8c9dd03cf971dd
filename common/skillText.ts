const frontMatter = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;

export const descriptionOf = (text: string) => fieldOf('description', text);
export const nameOf = (text: string) => fieldOf('name', text);

/** A field in a `SKILL.md`'s front matter, on one line; empty when there is none. */
function fieldOf(field: 'name' | 'description', text: string): string {
  const lines = frontMatter.exec(text)?.[1].split(/\r?\n/) ?? [];
  const key = new RegExp(`^${field}\\s*:\\s*`);
  const at = lines.findIndex(line => key.test(line));
  if (at < 0) return '';
  const first = lines[at].replace(key, '').trim();
  const next = lines.slice(at + 1);
  const end = next.findIndex(line => /^\S/.test(line));
  const more = next.slice(0, end < 0 ? undefined : end).map(line => line.trim());
  const value = [...(/^[>|][+-]?\d*$/.test(first) ? [] : [first]), ...more].filter(Boolean).join(' ');
  return unquote(value);
}

function unquote(value: string) {
  const [, quote, inner] = /^(["'])([\s\S]*)\1$/.exec(value) ?? [];
  if (quote === "'") return inner.replaceAll("''", "'");
  if (quote !== '"') return value;
  try {
    return String(JSON.parse(value));
  } catch {
    return inner; // YAML has more escapes than JSON
  }
}

/** Adds front matter to a `SKILL.md` that lacks it, so that the engine finds the skill. */
export function withFrontMatter(text: string, name: string, description: string): string {
  if (frontMatter.test(text)) return text;
  return `---\nname: ${name}\ndescription: ${JSON.stringify(description.replace(/\s+/g, ' ').trim() || name)}\n---\n\n${text.trim()}\n`;
}
