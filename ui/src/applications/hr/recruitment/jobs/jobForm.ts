/*
 * Turns a stored job into the texts that the form edits, and those texts back into the payload to
 * save. Validation runs on that payload and not on the raw texts, so it judges the same trimmed
 * values and numbers that would be stored. The outline for a generated description is stricter
 * about salary than the payload, because it needs both ends of the range.
 */
import type { HrJobOutline, HrRecruitmentJob, HrRecruitmentJobFields } from '../../../../../../common/api/hr';
import type { Picked, Problems } from '../../../../kit';

/**
 * Without a job this gives the blank form. A stored headcount of 0 becomes 1 through `||`, while
 * salaries and ages use `??`, so a stored 0 stays "0" and only an absent value becomes empty.
 */
export const toJobForm = (job?: HrRecruitmentJob) => ({
  hiringDepartmentId: job?.hiringDepartmentId ?? '',
  recruiter: (job?.recruiterArchiveId ? { id: job.recruiterArchiveId, name: job.recruiterNameSnapshot ?? '' } : undefined) as
    | Picked
    | undefined,
  title: job?.title ?? '',
  headcount: String(job?.headcount || 1),
  workLocation: job?.workLocation ?? '',
  deadline: job?.deadline ?? '',
  salaryMinK: String(job?.salaryMinK ?? ''),
  salaryMaxK: String(job?.salaryMaxK ?? ''),
  experienceRequirement: job?.experienceRequirement ?? '',
  ageMin: String(job?.ageMin ?? ''),
  ageMax: String(job?.ageMax ?? ''),
  educationRequirement: job?.educationRequirement ?? '',
  jobDescription: job?.jobDescription ?? '',
  specialRequirements: job?.specialRequirements ?? '',
});
export type JobForm = ReturnType<typeof toJobForm>;

/** Names the fields that two people have changed. */
export const jobLabels: Partial<Record<string, string>> = {
  hiringDepartmentId: '用人部门',
  recruiter: '招聘负责人',
  title: '岗位名称',
  headcount: '招聘人数',
  workLocation: '工作地点',
  deadline: '截止日期',
  salaryMinK: '最低薪资（K）',
  salaryMaxK: '最高薪资（K）',
  experienceRequirement: '经验要求',
  ageMin: '最小年龄',
  ageMax: '最大年龄',
  educationRequirement: '学历要求',
  jobDescription: '岗位描述',
  specialRequirements: '特殊要求',
};

/**
 * Blank text must be caught first, since Number('') is 0 and would turn an empty field into a real
 * value. "0" gives 0; "" and "abc" give null.
 */
const numberOf = (text: string) => (text.trim() && Number.isFinite(Number(text)) ? Number(text) : null);

/**
 * Emptied optional fields become null, except the department, which becomes undefined. The
 * headcount isn't guarded here: "" gives 0 and "abc" gives NaN, and jobProblems refuses both. An
 * existing job keeps its posting status.
 */
export const toJobPayload = (form: JobForm, job?: HrRecruitmentJob): HrRecruitmentJobFields => ({
  hiringDepartmentId: form.hiringDepartmentId || undefined,
  recruiterArchiveId: form.recruiter?.id ?? null,
  recruiterNameSnapshot: form.recruiter?.name ?? null,
  title: form.title.trim(),
  headcount: Number(form.headcount),
  workLocation: form.workLocation.trim() || null,
  deadline: form.deadline || null,
  salaryMinK: numberOf(form.salaryMinK),
  salaryMaxK: numberOf(form.salaryMaxK),
  experienceRequirement: form.experienceRequirement || null,
  ageMin: numberOf(form.ageMin),
  ageMax: numberOf(form.ageMax),
  educationRequirement: form.educationRequirement || null,
  jobDescription: form.jobDescription.trim(),
  specialRequirements: form.specialRequirements.trim() || null,
  postingStatus: job?.postingStatus ?? 'recruiting',
});

/**
 * An open end is never reversed, and equal ends are allowed.
 */
const isReversed = (min: number | null, max: number | null) => min !== null && max !== null && min > max;

/**
 * `today` must have the same year-month-day form as the deadline, because the two are compared as
 * text.
 */
export function jobProblems(form: JobForm, today: string, needsDepartment: boolean): Problems<JobForm> {
  const job = toJobPayload(form);
  // The order matters, as the tests expect the first entry that isn't false to be the message for
  // the topmost problem. Salaries compare as numbers: 20 and 9 are reversed, though the text "20"
  // sorts before "9".
  return [
    needsDepartment && !job.hiringDepartmentId && ['hiringDepartmentId', '请选择用人部门'],
    !job.title && ['title', '请输入岗位名称'],
    !!job.deadline && job.deadline < today && ['deadline', '截止日期不能早于今天'],
    !job.jobDescription && ['jobDescription', '请输入岗位描述'],
    !(Number.isInteger(job.headcount) && job.headcount >= 1 && job.headcount <= 9999) && ['headcount', '招聘人数必须在 1 至 9999 之间'],
    isReversed(job.salaryMinK, job.salaryMaxK) && ['salaryMinK', '最低薪资不能高于最高薪资'],
    isReversed(job.ageMin, job.ageMax) && ['ageMin', '最低年龄不能高于最高年龄'],
  ];
}

/** The input for generating a description, and the labels of the fields that are still missing. */
export function outlineOf(form: JobForm): { outline: HrJobOutline; missing: string[] } {
  // NaN marks a missing salary, because every comparison with it is false.
  const outline = {
    title: form.title.trim(),
    workLocation: form.workLocation.trim(),
    salaryMinK: numberOf(form.salaryMinK) ?? Number.NaN,
    salaryMaxK: numberOf(form.salaryMaxK) ?? Number.NaN,
    experienceRequirement: form.experienceRequirement,
    educationRequirement: form.educationRequirement,
  };
  // The keys are the labels reported as missing. The salary is a comparison and not a truth test,
  // so that a minimum of 0 counts: 0 to 8 is complete, 0 to NaN isn't.
  const needed = {
    岗位名称: outline.title,
    工作地点: outline.workLocation,
    薪资范围: outline.salaryMinK >= 0 && outline.salaryMaxK >= outline.salaryMinK,
    经验要求: outline.experienceRequirement,
    最低学历: outline.educationRequirement,
  };
  return { outline, missing: Object.entries(needed).flatMap(([name, value]) => (value ? [] : [name])) };
}

export function salaryText({ salaryMinK: min, salaryMaxK: max }: Pick<HrRecruitmentJob, 'salaryMinK' | 'salaryMaxK'>): string {
  // Testing for null keeps 0 a real bound. 20 and 35 give "20-35K", 20 alone "20K 起", and 9 as the
  // only maximum "9K 以内".
  if (min === null) return max === null ? '薪资面议' : `${max}K 以内`;
  return max === null ? `${min}K 起` : `${min}-${max}K`;
}
