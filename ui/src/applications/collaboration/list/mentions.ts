import { mentionStart } from '../../../shared/mentions';

const trailingMention = new RegExp(String.raw`${mentionStart}([^@\s]*)$`);

/** What is being searched for while the text ends in a mention. */
export const mentionQueryOf = (text: string): string | undefined => trailingMention.exec(text)?.[1];

export const completeMention = (text: string, name: string) => text.replace(trailingMention, () => `@${name} `);

/** Matches mentions of these names, longer ones first, since a name may begin with another one. */
function mentionsOf(names: string[]): RegExp {
  const escaped = names.toSorted((one, other) => other.length - one.length).map(name => name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'));
  return new RegExp(String.raw`${mentionStart}(${escaped.join('|')})(?![A-Za-z0-9])\s?`, 'g');
}

/** The members whose full names are typed after an "@", in the text's order. A name that several members have means none of them. */
export function membersNamedIn<Member extends { displayName: string }>(text: string, members: Iterable<Member>): Member[] {
  if (!text.includes('@')) return [];
  const all = [...members].filter(({ displayName }) => text.includes(`@${displayName}`) && displayName);
  if (all.length === 0) return [];
  const names = [...text.matchAll(mentionsOf(all.map(({ displayName }) => displayName)))].map(([, name]) => name);
  return [...new Set(names)].flatMap(name => {
    const namesakes = all.filter(({ displayName }) => displayName === name);
    return namesakes.length === 1 ? namesakes : [];
  });
}

/** The members whose names contain the typed text; those with exactly this name exclude the others. */
export function membersMatching<Member extends { displayName: string }>(typed: string, members: Iterable<Member>): Member[] {
  const matching = [...members].filter(({ displayName }) => displayName.toLowerCase().includes(typed.toLowerCase()));
  const named = matching.filter(({ displayName }) => displayName === typed);
  return named.length > 0 ? named : matching;
}

/** The text without the mentions of these names. Any other "@" belongs to the title. */
export const titleWithoutMentions = (text: string, names: string[]): string =>
  (names.length > 0 ? text.replace(mentionsOf(names), '') : text).trim();
