/*
 * Pairs the codes of recruitment records with the Chinese labels shown for them, some with a tone
 * name as well. Screens compare the same codes directly, 'invited_pending_interview' for example,
 * so a key must not be renamed here alone.
 */
import { codeTable } from '../../../kit';

export const resumeStatuses = codeTable({
  pending_screening: ['待筛选'],
  passed: ['已通过'],
  rejected: ['已淘汰'],
});

export const candidateSources = codeTable({
  social: ['社会招聘'],
  campus: ['校园招聘'],
  referral: ['内部推荐'],
  job_board: ['招聘平台'],
  headhunter: ['猎头推荐'],
  other: ['其他'],
});

export const parseStatuses = codeTable({ succeeded: ['解析成功'], failed: ['解析失败'] }, '解析中');

export const reviewStatuses = codeTable({ pending: ['待处理'], accepted: ['已添加'], rejected: ['已忽略'] });

export const candidateStatuses = codeTable({
  pending_invitation: ['待邀约'],
  invited_pending_interview: ['已邀约待面试', 'info'],
  interview_passed: ['已面试通过', 'success'],
  interview_rejected: ['已淘汰'],
  offer_sent: ['已发 Offer', 'accent'],
});

export const interviewResults = codeTable({ pending: ['待定'], passed: ['通过'], rejected: ['淘汰'] });
