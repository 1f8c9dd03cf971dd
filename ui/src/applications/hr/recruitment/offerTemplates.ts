import type { HrOfferTemplate, HrRecruitmentProgress } from '../../../../../common/api/hr';
import { cleanHtml, currentBeijingValue, formatBeijingMinute } from '../../../kit';

/** The variables of an offer template, written `{{value}}`, with what fills each. */
export const offerVariables: { value: string; label: string; of(row: HrRecruitmentProgress): string }[] = [
  { value: 'candidateName', label: '候选人姓名', of: row => row.candidateName },
  { value: 'jobName', label: '应聘岗位', of: row => row.jobName },
  { value: 'candidatePhone', label: '候选人电话', of: row => row.candidatePhone },
  { value: 'candidateEmail', label: '候选人邮箱', of: row => row.candidateEmail },
  {
    value: 'interviewTime',
    label: '面试时间',
    of: row => formatBeijingMinute(row.interviews.at(-1)?.scheduledAt ?? row.interviewScheduledAt, ''),
  },
  { value: 'today', label: '发送日期', of: () => currentBeijingValue('date') },
];

const escapeHtml = (text: string) => text.replace(/[&<>"']/g, sign => `&#${sign.charCodeAt(0)};`);

/** A candidate's values come from a stranger's résumé, so they enter the body as text. An unknown token stays visible. */
export function fillOfferTemplate({ title, contentHtml }: HrOfferTemplate, row: HrRecruitmentProgress) {
  const fill = (text: string, write: (value: string) => string) =>
    text.replace(/\{\{(\w+)\}\}/g, (token, key) => {
      const variable = offerVariables.find(({ value }) => value === key);
      return variable ? write(variable.of(row)) : token;
    });
  return { subject: fill(title, value => value), contentHtml: cleanHtml(fill(contentHtml, escapeHtml)) };
}

/** The words of a body on one line. */
export function plainTextOf(contentHtml: string): string {
  const withoutTags = cleanHtml(contentHtml).replace(/<[^>]*>/g, ' ');
  return (new DOMParser().parseFromString(withoutTags, 'text/html').body.textContent ?? '').replace(/\s+/g, ' ').trim();
}
