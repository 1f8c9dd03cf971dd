import type { HrOfferTemplate, HrRecruitmentProgress } from '../../../../../common/api/hr';
import { cleanHtml, currentBeijingValue, formatBeijingMinute } from '../../../kit';

/** How each variable of an offer template is filled. Users see the names as tokens, such as `{{应聘岗位}}`. */
const variables = new Map<string, (row: HrRecruitmentProgress) => string>([
  ['候选人姓名', row => row.candidateName],
  ['应聘岗位', row => row.jobName],
  ['候选人电话', row => row.candidatePhone],
  ['候选人邮箱', row => row.candidateEmail],
  ['面试时间', row => formatBeijingMinute(row.interviews.at(-1)?.scheduledAt ?? row.interviewScheduledAt, '')],
  ['发送日期', () => currentBeijingValue('date')],
]);

export const offerVariables = [...variables.keys()].map(name => ({ value: name, label: name }));

const escapeHtml = (text: string) => text.replace(/[&<>"']/g, sign => `&#${sign.charCodeAt(0)};`);

/** Fills in a template's variables. Values come from an untrusted résumé, so they are escaped in the body. Unknown tokens stay. */
export function fillOfferTemplate({ title, contentHtml }: HrOfferTemplate, row: HrRecruitmentProgress) {
  const fill = (text: string, write: (value: string) => string) =>
    text.replace(/\{\{([^{}]+)\}\}/g, (token, name) => {
      const read = variables.get(name);
      return read ? write(read(row)) : token;
    });
  return { subject: fill(title, value => value), contentHtml: cleanHtml(fill(contentHtml, escapeHtml)) };
}

/** An HTML body as one line of plain text. */
export function plainTextOf(contentHtml: string): string {
  const withoutTags = cleanHtml(contentHtml).replace(/<[^>]*>/g, ' ');
  return (new DOMParser().parseFromString(withoutTags, 'text/html').body.textContent ?? '').replace(/\s+/g, ' ').trim();
}
