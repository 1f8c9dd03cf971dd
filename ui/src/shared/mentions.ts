/**
 * Where an "@" starts a mention: at the start of a word. Chinese is written without blanks, so it also does right after a Chinese
 * character, unless a domain follows. In an e-mail address it never does. Source of a regular expression.
 */
export const mentionStart = String.raw`(?:(?<!\S)@|(?<![\w.%+-])@(?![\w-]+\.\w))`;

/** Whether a text mentions a person. `everybody` keeps "@林晓东" from counting as a mention of 林晓. */
export function isMentioned(text: string, name: string, everybody: string[] = []): boolean {
  const longer = everybody.filter(other => other !== name && other.startsWith(name));
  return Boolean(name) && longer.reduce((rest, other) => rest.replaceAll(`@${other}`, ''), text).includes(`@${name}`);
}
