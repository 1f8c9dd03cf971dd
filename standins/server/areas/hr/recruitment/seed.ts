/*
 * Produces the starting data for recruitment: jobs, candidates with their progress and timelines,
 * a mailbox, its mails and an offer template. Résumés are written as real PDF or Word files,
 * stored, and read back with the same rules that serve new arrivals, so contact data matches the
 * file. Records refer to each other by fixed ids, and dates are counted from today so that the
 * data does not age.
 */
import { randomUUID } from 'node:crypto';
import type { HrCandidateEvent, HrCandidateStatus, HrOfferTemplate, HrRecruitmentMailbox } from '../../../../../common/api/hr';
import type { ServerKit } from '../../../kit';
import { makePdf } from '../../../makePdf';
import { makeDocx, readStored, storeFile } from '../../../storage';
import { daysFromToday, workdaysFromToday, workdayTime } from '../seedDays';
import { readResumeByRules } from './resumeFiles';
import type { Progress, StoredCandidate, StoredJob, StoredMail } from './store';

/** Education and skills that suit a position; the last entry fits any. */
const backgrounds: [position: RegExp, education: string, skills: string][] = [
  [/研发/, '浙江农林大学 茶学', '茶叶审评、配方开发、小试与中试'],
  [/店/, '浙江树人学院 工商管理', '门店排班、会员运营、损耗管理'],
  [/^/, '浙江工商大学 市场营销', '数据分析、活动策划、跨部门协作'],
];

export function seedJobs(): StoredJob[] {
  // The last argument is spread over the defaults, so a job states only what differs. The upper
  // salary is the lower one plus 5: 9 gives 14.
  const job = (id: string, title: string, hiringDepartmentId: string, salaryMinK: number, more: Partial<StoredJob>): StoredJob => ({
    id,
    title,
    hiringDepartmentId,
    postingStatus: 'recruiting',
    recruiterArchiveId: 'employee-26',
    recruiterNameSnapshot: '潘晓彤',
    headcount: 1,
    workLocation: '杭州·西湖',
    deadline: null,
    salaryMinK,
    salaryMaxK: salaryMinK + 5,
    experienceRequirement: 'one_to_three',
    ageMin: null,
    ageMax: null,
    educationRequirement: 'bachelor',
    jobDescription: `负责${title}岗位的日常工作，与相关团队协作完成季度目标。\n熟悉茶饮或快消行业者优先。`,
    specialRequirements: null,
    ...more,
  });
  // The order matters: the seeded candidates refer to these jobs by position.
  return [
    job('job-operations', '电商运营专员', 'dept-8', 9, { headcount: 2, deadline: daysFromToday(30) }),
    job('job-research', '茶饮研发工程师', 'dept-2', 12, { experienceRequirement: 'three_to_five', specialRequirements: '持有评茶员证书' }),
    job('job-shop', '门店店长', 'dept-10', 8, { headcount: 3, workLocation: '杭州·滨江', educationRequirement: 'associate' }),
    job('job-warehouse', '仓库管理员', 'dept-5', 5, { postingStatus: 'off_shelf', educationRequirement: 'secondary' }),
  ];
}

/** Stores a made-up résumé; its phone and address are derived from the number. */
function storeResume(kit: ServerKit, name: string, position: string, number: number, format: string) {
  // Gives 2 to 6 years: number 7 gives 2 + 2 = 4. Graduation and the first job fall in the year
  // that many years back.
  const years = 2 + (number % 5);
  const year = new Date().getFullYear() - years;
  // The first matching pattern wins, and the last one matches any text, so a row is always found.
  const [, education, skills] = backgrounds.find(([pattern]) => pattern.test(position))!;
  // The labels are what the parser looks for; renaming one here could leave that fact empty.
  const lines = [
    `姓名：${name}`,
    `电话：1390000${String(number).padStart(4, '0')}`,
    `邮箱：candidate${number}@example.com`,
    `求职意向：${position}`,
    `工作年限：${years}年`,
    '教育经历',
    `${year - 4}.09-${year}.06 ${education} 本科`,
    '工作经历',
    `${year}.07至今 杭州云栖食品有限公司 ${position}`,
    `技能：${skills}`,
  ];
  const file = format === 'pdf' ? storeFile(kit, `${name}-简历.pdf`, makePdf(lines)) : storeFile(kit, `${name}-简历.docx`, makeDocx(lines));
  // Reads the file back from storage instead of returning the values used above, so the facts are
  // what the parser really finds.
  return { file, facts: readResumeByRules(readStored(kit, file.url)) };
}

/**
 * Builds progress that fits the stage. A pending invitation has neither a time nor rounds. An
 * invited candidate has one open round two workdays ahead, and the other stages get a passed round
 * one workday back.
 */
function seedProgress(id: string, candidateStatus: HrCandidateStatus): Progress {
  if (candidateStatus === 'pending_invitation') return { id, candidateStatus, interviewScheduledAt: '', interviews: [] };
  const isAhead = candidateStatus === 'invited_pending_interview';
  const scheduledAt = `${workdaysFromToday(isAhead ? 2 : -1)} 14:30:00`;
  const round = { id: `${id}-1`, stageName: '1面', scheduledAt, interviewerId: 'employee-14', interviewerName: '唐心怡' };
  const result = isAhead
    ? { resultStatus: 'pending' as const }
    : { resultStatus: 'passed' as const, conclusion: '思路清楚，有完整的大促经验。' };
  return { id, candidateStatus, interviewScheduledAt: scheduledAt, interviews: [{ ...round, ...result }] };
}

type Stage = HrCandidateStatus | 'pending_screening' | 'rejected';

const invitation = ['简历筛选通过', '邀约面试', '添加面试'];
/**
 * The lists are in the order the steps happened. A stage without an entry, such as
 * pending_screening, leaves only the arrival of the résumé on the timeline.
 */
const stepsTo: Partial<Record<Stage, string[]>> = {
  rejected: ['简历已淘汰'],
  pending_invitation: invitation.slice(0, 1),
  invited_pending_interview: invitation,
  interview_passed: [...invitation, '面试通过'],
};

/** The timeline that led to a stage, newest first. */
function seedEvents(stage: Stage, submittedAt: string, workdaysAgo: number): HrCandidateEvent[] {
  // Steps are nine minutes apart, at 10:12, 10:21 and 10:30, one workday nearer than the arrival.
  // The interview result gets its own later time, after the round at 14:30.
  const steps = (stepsTo[stage] ?? []).map((title, index) => ({
    id: randomUUID(),
    title,
    occurredAt: title === '面试通过' ? workdayTime(1, '16:40') : workdayTime(workdaysAgo - 1, `10:${12 + index * 9}`),
    actorName: '丁文静',
    actorId: 'user-25',
  }));
  // Arrival comes first and the steps follow in order, so one reverse puts the newest on top.
  return [{ id: randomUUID(), title: '收到简历', occurredAt: submittedAt }, ...steps].reverse();
}

export function seedCandidates(kit: ServerKit): StoredCandidate[] {
  // The number is a position in the seeded jobs. Ids, file formats, sources and times all follow
  // from the position in this list: the fifth person owns progress-5. Add new people at the end to
  // keep the existing ids.
  const people: [name: string, job: number, stage: Stage][] = [
    ['秦朗', 0, 'pending_screening'],
    ['温以宁', 1, 'pending_screening'],
    ['贺子谦', 0, 'pending_invitation'],
    ['夏安然', 0, 'invited_pending_interview'],
    ['孟书瑶', 0, 'interview_passed'],
    ['钟启明', 2, 'pending_invitation'],
    ['严浩', 2, 'rejected'],
  ];
  // Calls the seed again just for ids and titles; the ids are fixed, so they agree with the stored
  // jobs.
  const jobs = seedJobs();
  return people.map(([name, job, stage], index) => {
    const { file, facts } = storeResume(kit, name, jobs[job].title, index + 1, index % 2 ? 'docx' : 'pdf');
    // Only a candidate who passed the screening gets progress. The other two stages are résumé
    // states and are stored as such.
    const isScreened = stage !== 'pending_screening' && stage !== 'rejected';
    // Spreads the arrivals over the day: index 6 gives hour 10 + 18 % 8 = 12 and minute 15 + 36 =
    // 51. From index 8 on the minutes would pass 59.
    const submittedAt = workdayTime(index + 1, `${10 + ((index * 3) % 8)}:${15 + index * 6}`);
    return {
      id: `candidate-${index + 1}`,
      candidateName: name,
      email: facts.email,
      phone: facts.phone,
      avatarUrl: '',
      jobId: jobs[job].id,
      source: index % 3 ? 'social' : 'referral',
      resumeStatus: isScreened ? 'passed' : stage,
      parseStatus: 'succeeded',
      deliveryMethod: 'upload',
      submittedAt,
      note: index % 3 ? '' : '同事推荐',
      resumeFileName: file.name,
      resumeFileUrl: file.url,
      events: seedEvents(stage, submittedAt, index + 1),
      ...(isScreened && { progress: seedProgress(`progress-${index + 1}`, stage) }),
    };
  });
}

/**
 * The seeded mails refer to this mailbox by its id.
 */
export const seedMailboxes = (): HrRecruitmentMailbox[] => [
  {
    id: 'mailbox-hr',
    name: 'HR 招聘邮箱',
    emailAddress: 'jobs@qinglan.example',
    description: '接收招聘平台的简历，发送 Offer',
    smtpHost: 'smtp.qinglan.example',
    smtpPort: 465,
    imapHost: 'imap.qinglan.example',
    imapPort: 993,
    encryptionType: 'ssl',
  },
];

/** A job board's mail with a made-up résumé, as stored in a mailbox. */
export function resumeMail(kit: ServerKit, mailboxId: string, name: string, position: string, number: number, format: string): StoredMail {
  // The parsed facts fill the mail, while the subject uses the given name and position. The mail
  // starts as not synced and pending; a résumé without a recognised name would be marked as
  // failed.
  const { file, facts } = storeResume(kit, name, position, number, format);
  return {
    id: randomUUID(),
    mailboxId,
    fileUrl: file.url,
    synced: false,
    candidateName: facts.name,
    candidatePhone: facts.phone,
    candidateEmail: facts.email,
    candidateYears: facts.years,
    candidateSkills: facts.skills,
    appliedPosition: facts.position,
    subject: `${name} | 应聘${position}`,
    fromAddress: 'resume@jobs.example',
    receivedAt: new Date().toISOString(),
    createdAt: new Date().toISOString(),
    attachmentName: file.name,
    selectedJobName: '',
    parseStatus: facts.name ? 'succeeded' : 'failed',
    parseError: facts.name ? '' : '未能从简历中识别出姓名',
    reviewStatus: 'pending',
  };
}

/**
 * The first mail stays unsynced so that a sync has something to fetch. Numbers 21 to 23 keep
 * phones and addresses apart from those of the seeded candidates, who use 1 to 7.
 */
export const seedMails = (kit: ServerKit): StoredMail[] => [
  { ...resumeMail(kit, 'mailbox-hr', '柳青青', '门店店长', 21, 'docx'), receivedAt: workdayTime(1, '17:48') },
  { ...resumeMail(kit, 'mailbox-hr', '傅明远', '茶饮研发工程师', 22, 'pdf'), synced: true, receivedAt: workdayTime(1, '15:26') },
  { ...resumeMail(kit, 'mailbox-hr', '乔雨薇', '电商运营专员', 23, 'docx'), synced: true, receivedAt: workdayTime(2, '11:08') },
];

/**
 * The names in double braces are placeholders, stored here as plain text without values.
 */
export const seedTemplates = (): HrOfferTemplate[] => [
  {
    id: 'template-offer',
    title: '{{应聘岗位}}录用通知',
    contentHtml:
      '<p>{{候选人姓名}}，您好：</p><p>感谢您参加 {{面试时间}} 的面试。我们诚挚邀请您加入青岚茶业，担任<b>{{应聘岗位}}</b>。</p><p>请在三个工作日内回复本邮件确认。</p><p>人力资源部<br>{{发送日期}}</p>',
  },
];
