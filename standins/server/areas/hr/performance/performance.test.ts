/*
 * Drives one server through two performance cycles over its HR API, with a form post to the
 * operator page standing in for the employee and the supervisor. The first cycle is created,
 * graded and reset; the second repeats the scope for another month, after a grade rule was
 * switched off. The steps share one server and build on each other, so their order matters.
 */
import { expect, test } from 'vitest';
import { openServer } from '../../../../../tests/support/server';
import { appraisalsOf } from './index';
import { performanceStore } from './store';

test('a cycle counts everybody once, is graded by the rules it was made with, and opens again on a reset', async () => {
  const server = await openServer();
  const hr = server.signedIn('丁文静').enterprise;
  const scope = { cycleMonth: '2020-05', departmentIds: ['dept-15'], archiveIds: ['employee-29'] };
  await expect(hr.createHrPerformanceCycle({ ...scope, archiveIds: ['employee-1'] })).rejects.toMatchObject({
    answer: { code: 'PERFORMANCE_SUPERVISOR_MISSING', details: [{ realName: '林晓' }] },
  });
  expect((await hr.createHrPerformanceCycle(scope)).cycle.participantCount).toBe(1);
  await expect(hr.createHrPerformanceCycle(scope)).rejects.toMatchObject({ answer: { code: 'CYCLE_EXISTS' } });

  const { rules } = await hr.listHrPerformanceGradeRules();
  // Stretched to 95, this rule would meet the band above it, which starts at 95.
  await expect(hr.saveHrPerformanceGradeRules(rules.with(1, { ...rules[1], maxScore: 95 }))).rejects.toThrow('重叠');
  await hr.saveHrPerformanceGradeRules(rules.with(1, { ...rules[1], status: 'inactive' }));
  const appraisalOf = (month: string) =>
    appraisalsOf(performanceStore(server.kit), server.people.teams[0]).find(({ cycle }) => cycle.cycleMonth === month)!.appraisal;
  async function resultOf(month: string) {
    const form = new URLSearchParams({ id: appraisalOf(month).id, score: '90', step: 'complete' });
    await fetch(`${server.origin}/operator/performance/appraise`, { method: 'POST', body: form });
    return (await hr.listHrPerformanceResults({ cycleMonth: month })).items;
  }
  // A score of 90 fills the three items with 90, 87 and 85 at weights 60, 25 and 15: (5400 + 2175
  // + 1275) / 100 = 88.5. The live rule for 88.5 is inactive by now, but this cycle has its own
  // copy.
  expect(await resultOf('2020-05')).toMatchObject([{ employee: { realName: '高翔' }, weightedScore: 88.5, finalGrade: 'A' }]);

  const state = async () => (await hr.listHrPerformanceCycles()).cycles.at(-1)?.status;
  expect(await state()).toBe('completed');
  await hr.resetHrPerformanceAssessment(appraisalOf('2020-05').id);
  expect(await state()).toBe('active');

  await hr.createHrPerformanceCycle({ ...scope, cycleMonth: '2020-06' });
  // The same 88.5 fits no active rule in the copy this newer cycle took, so no grade is set.
  expect(await resultOf('2020-06')).toEqual([expect.not.objectContaining({ finalGrade: expect.anything() })]);

  // A result still names its employee after their archive was deleted.
  await hr.deleteHrEmployeeArchive('employee-29');
  expect((await hr.listHrPerformanceResults({ cycleMonth: '2020-06' })).items).toMatchObject([{ employee: { realName: '高翔' } }]);
});
