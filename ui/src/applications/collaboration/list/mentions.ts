import { mentionStart } from '../../../shared/mentions';

const trailingMention = new RegExp(String.raw`${mentionStart}([^@\s]*)$`);

/** What is being searched for while the text ends in a mention. */
export const mentionQueryOf = (text: string): string | undefined => trailingMention.exec(text)?.[1];

export const completeMention = (text: string, name: string) => text.replace(trailingMention, () => `@${name} `);

/** The text without its mentions. Picked names are removed first, as a whole, because they may contain spaces. */
export function titleWithoutMentions(text: string, pickedNames: string[]): string {
  const names = [...pickedNames].sort((one, other) => other.length - one.length);
  const picked = names.map(name => `${name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')}(?![A-Za-z0-9])`);
  return text.replace(new RegExp(`${mentionStart}(?:${[...picked, String.raw`[^@\s]+`].join('|')})`, 'g'), '').trim();
}
