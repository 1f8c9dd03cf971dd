/*
 * Keeps a team's grade rules and appraisal cycles, and moves single appraisals from pending
 * through submitted to approved. A new cycle takes its participants from the staff and a copy of
 * the current grade rules; fillIn then gives an appraisal its scored items, and complete turns
 * those into a weighted score and a grade. Because complete reads the items, fillIn has to come
 * first. ratioOf later finds the ratio for the grade in the same cycle's rules, and the seed data
 * runs through these same functions.
 */
import { randomUUID } from 'node:crypto';
import {
  type HrPerformanceCycleScope,
  type HrPerformanceGradeRule,
  type PerformanceAssessmentItem,
  performanceGrades,
} from '../../../../../common/api/hr';
import type { ServerKit } from '../../../kit';
import { teamRecords } from '../../../teamRecords';
import { employeeArchives } from '../archiveStore';
import { monthFromNow, staffOf, type Team } from '../staff';

export interface Appraisal {
  id: string;
  archiveId: string;
  /**
   * Absent when the participant has no supervisor who is still employed.
   */
  supervisorId?: string;
  status: 'pending' | 'submitted' | 'rejected' | 'approved';
  items: PerformanceAssessmentItem[];
  /**
   * Set by complete. finalGrade stays undefined when no active rule covers the score.
   */
  result?: { weightedScore: number; finalGrade?: string; managerComment: string; approvedAt: string };
}

export interface StoredCycle extends HrPerformanceCycleScope {
  id: string;
  createdAt: string;
  /** The grade rules as they were when the cycle was made. */
  grades: HrPerformanceGradeRule[];
  appraisals: Appraisal[];
}

/**
 * The position decides the grade, since the seed pairs each row with performanceGrades at the same
 * index. The bands may leave gaps such as 94.99 to 95 because complete rounds scores to two
 * decimals.
 */
const gradeSeeds = [
  [95, 100, 1.5, '远超预期'],
  [85, 94.99, 1.2, '超额达成'],
  [75, 84.99, 1, '达成目标'],
  [60, 74.99, 0.8, '部分达成'],
  [null, 59.99, 0, '未达成'],
] as const;

/**
 * Sorted from high to low, as the first minimum reached wins; the 0 at the end catches the rest.
 * The limits sit 2 above the grade bands because the weighted score ends up 1.5 below the seeded
 * one: 97 gives 95.5, in the top band, while 96 gives 94.5, in the next.
 */
const commentSeeds: [minScore: number, comment: string][] = [
  [97, '重点项目提前交付，主动带动团队，表现突出。'],
  [87, '目标超额完成，跨部门配合顺畅，继续保持。'],
  [77, '目标基本达成，下月注意加快问题的闭环。'],
  [0, '部分任务延期，已约定下月的改进计划。'],
];

/**
 * The weights add up to 100, which complete relies on when it divides by 100.
 */
const itemSeeds = [
  ['业绩目标', '月度重点任务按时、按质完成', 60, '本月重点任务已按计划交付。'],
  ['协作与沟通', '跨部门事项及时响应并闭环', 25, '配合完成了新品上市的准备工作。'],
  ['学习与改进', '提出并落实一项改进', 15, '整理了岗位操作手册。'],
] as const;

/** The employee fills in the appraisal, with scores around the given one. */
export function fillIn(appraisal: Appraisal, score: number) {
  // The second and third scores are held at 0 or above, so a score of 4 gives 4, 1 and 0. The
  // given score itself is taken as it is.
  const scores = [score, Math.max(0, score - 3), Math.max(0, score - 5)];
  appraisal.items = itemSeeds.map(([name, indicator, weight, selfReview], index) => ({
    id: `item-${index + 1}`,
    name,
    indicator,
    weight,
    selfReview,
    score: scores[index],
  }));
  appraisal.status = 'submitted';
}

/** The supervisor completes it; its grade follows from the cycle's own rules. */
export function complete(cycle: StoredCycle, appraisal: Appraisal, managerComment: string, approvedAt = new Date().toISOString()) {
  // Rounding before the division leaves two decimals. Scores 79, 76 and 74 give 4740 + 1900 + 1110
  // = 7750, so 77.5.
  const weightedScore = Math.round(appraisal.items.reduce((sum, item) => sum + item.score * item.weight, 0)) / 100;
  // Both limits are inclusive, and a null limit leaves that side open.
  const fits = ({ status, minScore, maxScore }: HrPerformanceGradeRule) =>
    status !== 'inactive' && weightedScore >= (minScore ?? -Infinity) && weightedScore <= (maxScore ?? Infinity);
  appraisal.result = { weightedScore, finalGrade: cycle.grades.find(fits)?.grade, managerComment, approvedAt };
  appraisal.status = 'approved';
}

/** The performance ratio that an employee's completed appraisal in a cycle earns. */
export function ratioOf(cycle: StoredCycle | undefined, archiveId: string): number | undefined {
  // A missing cycle, appraisal, result or grade falls through to undefined instead of throwing,
  // and so does a null ratio.
  const finalGrade = cycle?.appraisals.find(entry => entry.archiveId === archiveId)?.result?.finalGrade;
  return cycle?.grades.find(rule => rule.grade === finalGrade)?.performanceRatio ?? undefined;
}

export function performanceStore(kit: ServerKit) {
  const grades = teamRecords<HrPerformanceGradeRule & { id: string }>(kit, 'hr-grades', '等级规则', {
    seed: () =>
      gradeSeeds.map(([minScore, maxScore, performanceRatio, description], sortOrder) => {
        const grade = performanceGrades[sortOrder];
        return { id: grade, grade, minScore, maxScore, performanceRatio, description, sortOrder, status: 'active' };
      }),
  });
  // Seeding reaches newCycle, a const declared further down, so the seed callback must not run
  // before this function has got past that declaration.
  const cycles = teamRecords<StoredCycle>(kit, 'hr-cycles', '考核周期', { seed: team => [seedCycle(team, -1), seedCycle(team, -2)] });

  /** Each participant once, with their direct supervisor if that supervisor is still employed. */
  function participants(team: Team, { departmentIds = [], archiveIds = [] }: HrPerformanceCycleScope) {
    const staff = staffOf(kit, team);
    const supervisorIds = new Map(
      employeeArchives(kit)
        .all(team)
        .map(archive => [archive.id, archive.employment.directSupervisorArchiveId]),
    );
    // An employee entered as their own supervisor counts as having none.
    return staff.chosen(departmentIds, archiveIds).map(employee => ({
      employee,
      supervisor: staff.working.find(other => other !== employee && other.id === supervisorIds.get(employee.id)),
    }));
  }

  // The rules are cloned so that a later edit of the live ones cannot regrade this cycle. The id
  // is left out for the caller or the record store to supply.
  const newCycle = (team: Team, scope: HrPerformanceCycleScope): Omit<StoredCycle, 'id'> => ({
    ...scope,
    createdAt: new Date().toISOString(),
    grades: structuredClone(grades.all(team)),
    appraisals: participants(team, scope).map(({ employee, supervisor }) => ({
      id: randomUUID(),
      archiveId: employee.id,
      supervisorId: supervisor?.id,
      status: 'pending',
      items: [],
    })),
  });

  /** Marketing and supply chain are appraised each month; last month's cycle is still in progress. */
  function seedCycle(team: Team, offset: number): StoredCycle {
    const cycleMonth = monthFromNow(offset);
    const scope = { cycleMonth, departmentIds: ['dept-3', 'dept-7'], archiveIds: [] };
    const cycle = { ...newCycle(team, scope), id: `cycle-${cycleMonth}`, createdAt: `${cycleMonth}-20T01:30:00.000Z` };
    for (const [index, appraisal] of cycle.appraisals.entries()) {
      // In last month's cycle the participants rotate through five stages: 0 stays pending, 1 is
      // submitted, 2 to 4 are approved. In the older cycle everyone is approved.
      const stage = offset === -1 ? index % 5 : 4;
      // Spreads the scores over 74 to 98. Subtracting the negative offset keeps the remainder
      // positive: index 0 of last month gives 74 + 5 = 79.
      const score = 74 + ((index * 11 - offset * 5) % 25);
      const [, comment] = commentSeeds.find(([minScore]) => score >= minScore)!;
      if (stage > 0) fillIn(appraisal, score);
      // Starting at 10 keeps the minute two digits long and valid for up to 50 participants.
      if (stage > 1) complete(cycle, appraisal, comment, `${cycleMonth}-28T08:${10 + index}:00.000Z`);
    }
    return cycle;
  }

  return { grades, cycles, participants, newCycle };
}
export type PerformanceStore = ReturnType<typeof performanceStore>;
