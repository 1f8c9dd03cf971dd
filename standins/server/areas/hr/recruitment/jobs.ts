/*
 * Serves the job postings. Each route first asks the store for the caller, as a reader or as a
 * manager, and the routes that touch jobs use the caller's team for every lookup and change.
 * Bodies are checked before anything is stored. Jobs on their way out pass through one function
 * that adds the department's current name.
 */
import {
  type HrJobOutline,
  type HrRecruitmentJob,
  type HrRecruitmentJobFields,
  hrEducationLabels,
  hrExperienceLabels,
  recruitmentTable,
} from '../../../../../common/api/hr';
import { company, type Team } from '../../../company';
import { Refusal, type ServerKit } from '../../../kit';
import { askModel } from '../../../model';
import { matches } from '../../../paging';
import type { RecruitmentStore, StoredJob } from './store';

export function serveJobs(kit: ServerKit, { jobs, reader, manager }: RecruitmentStore) {
  // The department name is looked up at reading time and not stored with the job. It is an empty
  // string when the department is gone or belongs to another team.
  const present = (team: Team, job: StoredJob): HrRecruitmentJob => ({
    ...job,
    hiringDepartmentName:
      company(kit).departments.find(({ id, teamId }) => id === job.hiringDepartmentId && teamId === team.id)?.name ?? '',
  });

  kit.serve(recruitmentTable, {
    listHrRecruitmentJobs(call) {
      const { team } = reader(call);
      const { postingStatus, query } = call.filters;
      const found = jobs.all(team).filter(job => !postingStatus || job.postingStatus === postingStatus);
      // The name is added before the search because the query also matches it.
      return {
        jobs: found.map(job => present(team, job)).filter(job => matches(query, job.title, job.hiringDepartmentName, job.workLocation)),
      };
    },
    getHrRecruitmentJob(call) {
      const { team } = reader(call);
      return { job: present(team, jobs.find(team, call.params.id)) };
    },
    createHrRecruitmentJob(call) {
      const { team } = manager(call);
      // The status comes after the spread, so a new job starts as recruiting whatever the body
      // says.
      return { job: present(team, jobs.add(team, { ...checked(call.body), postingStatus: 'recruiting' })) };
    },
    updateHrRecruitmentJob(call) {
      const { team } = manager(call);
      // Overrides any status in the body; changing it is left to the posting status route.
      return { job: present(team, jobs.change(team, call.params.id, { ...checked(call.body), postingStatus: undefined })) };
    },
    setHrRecruitmentJobPostingStatus(call) {
      const { team } = manager(call);
      const postingStatus = call.body?.postingStatus;
      if (!['recruiting', 'off_shelf'].includes(postingStatus)) throw new Refusal(400, '岗位状态无效', 'INVALID_STATUS');
      jobs.change(team, call.params.id, { postingStatus });
      return {};
    },
    deleteHrRecruitmentJob(call) {
      jobs.remove(manager(call).team, call.params.id);
      return {};
    },
    async generateHrRecruitmentJobDescription(call) {
      manager(call);
      const outline = describe(call.body);
      const task = '你是招聘专员。按给出的岗位要点写一份中文岗位描述，包含岗位职责、任职要求和薪资地点，只用纯文本。';
      // The same outline is the text for the model and the result of the rules function.
      return { jobDescription: await askModel({ task, text: outline, read: text => text.trim(), rules: () => outline }, call.signal) };
    },
  });
}

/**
 * Returns the body itself, untrimmed, once title and description are more than blanks. Headcount
 * must be a whole number: 1 and 9999 pass, 0 and 1.5 are refused.
 */
function checked(job: HrRecruitmentJobFields | undefined): HrRecruitmentJobFields {
  if (!job?.title?.trim()) throw new Refusal(400, '请输入岗位名称', 'FIELD_REQUIRED');
  if (!job.jobDescription?.trim()) throw new Refusal(400, '请输入岗位描述', 'FIELD_REQUIRED');
  if (!Number.isInteger(job.headcount) || job.headcount < 1 || job.headcount > 9999)
    throw new Refusal(400, '招聘人数必须在 1 至 9999 之间', 'INVALID_HEADCOUNT');
  return job;
}

/**
 * Only the title is required. An education or experience value without a label is written as 不限.
 */
function describe(job: HrJobOutline | undefined): string {
  if (!job?.title) throw new Refusal(400, '请输入岗位名称', 'FIELD_REQUIRED');
  return `岗位职责
1. 负责${job.title}岗位的日常工作，按计划完成业务目标；
2. 与相关团队协作，持续改进流程与结果。

任职要求
1. 学历：${hrEducationLabels[job.educationRequirement] ?? '不限'}；
2. 工作经验：${hrExperienceLabels[job.experienceRequirement] ?? '不限'}；
3. 沟通顺畅，责任心强。

薪资与地点
月薪 ${job.salaryMinK}-${job.salaryMaxK}K，工作地点：${job.workLocation}。`;
}
