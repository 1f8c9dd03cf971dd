/*
 * Prepares the input of a contract review and breaks its result into cards. atLeastTwo,
 * partyRoleOf and instructionOf produce the parties, the sentence on whose side to take and the
 * points to examine. splitReviewSections works on the finished report and gives each card a tone
 * from the words of its title.
 */
import type { ContractParty } from '../../../../common/api/legal';

export interface ContractReviewSection {
  title: string;
  content: string;
  tone: 'summary' | 'high' | 'medium' | 'low' | 'action' | 'default';
}

export const wholeReview = '全面审查';
export const reviewFocuses = [wholeReview, '付款与结算', '交付与验收', '违约责任', '知识产权', '保密条款', '解除与终止', '争议解决'];

const usualLabels = ['甲方', '乙方'];

/** The recognised parties, padded with blank ones to at least two. */
export function atLeastTwo(found: ContractParty[]): ContractParty[] {
  // A copy is padded, so the caller's array stays as it was. A label already in use is skipped: a
  // lone 乙方 is joined by 甲方, at the end.
  const parties = [...found];
  for (const label of usualLabels)
    if (parties.length < 2 && !parties.some(party => party.label === label)) parties.push({ label, name: '' });
  return parties;
}

/** The party on whose behalf the contract is reviewed. */
export function partyRoleOf(parties: ContractParty[], ours: number | undefined): string {
  const ourParty = ours === undefined ? undefined : parties[ours];
  if (!ourParty || ours === undefined) return '中立审核';
  // The other side is the first party, or the second if the first is ours. Of three parties, only
  // one is therefore named as the opposite side.
  const otherParty = parties[ours === 0 ? 1 : 0];
  return `我方为${ourParty.label || `第${ours + 1}方`}（${ourParty.name}）；对方为${otherParty?.label || '另一方'}（${otherParty?.name ?? ''}）`;
}

export const instructionOf = (focuses: string[], requirements: string): string =>
  [...focuses, requirements.trim()].filter(Boolean).join('；') || wholeReview;

/**
 * The first matching row wins, so a title such as 高风险条款修改建议 is high and not action.
 */
const tones: [words: RegExp, tone: ContractReviewSection['tone']][] = [
  [/高风险|高危|重大|严重/, 'high'],
  [/中风险|中等/, 'medium'],
  [/低风险|轻微/, 'low'],
  [/建议|修改|行动|动作|措施|下一步/, 'action'],
  [/结论|摘要|总结|概述|总体/, 'summary'],
];
const toneOf = (title: string) => tones.find(([words]) => words.test(title))?.[1] ?? 'default';

/** Splits the report at its headings of levels 1 to 3. */
export function splitReviewSections(result: string): ContractReviewSection[] {
  const text = result
    .trim()
    .replace(/^```(markdown)?\s*/i, '')
    .replace(/\s*```$/, '');
  // The space after the marks may not be a line break, so a bare # cannot take the next line as
  // its title. A fourth # is no space either, which keeps level 4 headings in the body.
  const headings = [...text.matchAll(/^#{1,3}[^\S\n]+(\S.*)$/gm)];
  if (headings.length === 0) return text ? [{ title: '合同审查结果', content: text, tone: 'summary' }] : [];
  return headings
    .map((heading, index) => {
      const title = heading[1].trim();
      // Text before the first heading would belong to no card, so it is put at the start of the
      // first one.
      const before = index === 0 ? text.slice(0, heading.index).trim() : '';
      // After the last heading there is no next index, and slice with undefined runs to the end of
      // the text.
      const body = text.slice(heading.index + heading[0].length, headings[index + 1]?.index).trim();
      return { title, content: [before, body].filter(Boolean).join('\n\n'), tone: toneOf(title) };
    })
    .filter(section => section.content);
}
