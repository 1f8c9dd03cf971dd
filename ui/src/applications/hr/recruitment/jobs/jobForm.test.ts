/*
 * Checks the job form's validation messages, their order and the test for a complete AI outline.
 * The cases start from a valid form and change a few fields, so the outcome follows from those
 * changes.
 */
import { expect, test } from 'vitest';
import { type JobForm, jobProblems, outlineOf, toJobForm } from './jobForm';

const filled: JobForm = { ...toJobForm(), hiringDepartmentId: 'd', title: '店长', jobDescription: '管理门店' };
const headcount = '招聘人数必须在 1 至 9999 之间';

// The first four rows each break two rules, which pins the order: the earlier rule's message must
// come first. The last row sits on the limits: a deadline of today, 9999 people and half-open
// ranges all pass.
test.each<[Partial<JobForm>, string | undefined]>([
  [{ hiringDepartmentId: '', title: '' }, '请选择用人部门'],
  [{ title: ' ', deadline: '2025-03-04' }, '请输入岗位名称'],
  [{ deadline: '2025-03-04', jobDescription: '' }, '截止日期不能早于今天'],
  [{ jobDescription: ' ', headcount: '0' }, '请输入岗位描述'],
  [{ headcount: '0' }, headcount],
  [{ headcount: '2.5' }, headcount],
  [{ headcount: '10000' }, headcount],
  [{ salaryMinK: '20', salaryMaxK: '9' }, '最低薪资不能高于最高薪资'],
  [{ ageMin: '40', ageMax: '30' }, '最低年龄不能高于最高年龄'],
  [{ deadline: '2025-03-05', headcount: '9999', salaryMinK: '20', ageMax: '30' }, undefined],
])('the first problem of %j is %s', (change, problem) => {
  expect(jobProblems({ ...filled, ...change }, '2025-03-05', true).find(found => found !== false)?.[1]).toBe(problem);
});

test('without departments no department is required', () => {
  expect(jobProblems({ ...filled, hiringDepartmentId: '' }, '2025-03-05', false).filter(Boolean)).toEqual([]);
});

// An empty maximum counts as missing even with a minimum of 0, and adding 8 completes the range.
test('the AI needs a complete salary range, which may start at 0', () => {
  const form = { ...filled, workLocation: '杭州', experienceRequirement: 'none', salaryMinK: '0' };
  expect(outlineOf(form).missing).toEqual(['薪资范围', '最低学历']);
  expect(outlineOf({ ...form, salaryMaxK: '8', title: ' ' }).missing).toEqual(['岗位名称', '最低学历']);
});
