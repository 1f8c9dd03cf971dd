/*
 * Derives to-dos from the employee archives whenever the list or the pending count is requested;
 * no timer is involved. Each such request first closes pending to-dos that no longer fit their
 * archive, then adds those that have fallen due, and only then filters. Ignoring is the one change
 * a user makes here, and it works on the stored status without that update.
 */
import { employeeArchivesTable, type HrEmployeeArchive, type HrEmployeeLifecycleTask } from '../../../../common/api/hr';
import { beijingDay } from '../../beijingDay';
import type { Team } from '../../company';
import { type Area, Refusal } from '../../kit';
import { matches, pageOf } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { hrAccess } from './access';
import { addMonths } from './archiveSeed';
import { employeeArchives } from './archiveStore';

type Task = HrEmployeeLifecycleTask;
/**
 * Together with the archive id, these two fields identify a to-do; a new date therefore means a
 * new to-do.
 */
type Deadline = Pick<Task, 'taskType' | 'targetDate'>;

/** To-dos for probations and internships that have ended. They are updated on each request. */
export const hrLifecycleTasks: Area = kit => {
  const access = hrAccess(kit);
  const archives = employeeArchives(kit);
  const tasks = teamRecords<Task>(kit, 'hr-lifecycle-tasks', '员工待办');

  function currentTasks(team: Team): (Task & { mobile?: string })[] {
    const byId = new Map(archives.all(team).map(archive => [archive.id, archive]));
    // Only pending to-dos are judged again. This runs before the additions below, so when a date
    // changes, the old to-do is closed and its successor can appear in the same request.
    for (const task of tasks.all(team).filter(entry => entry.taskStatus === 'pending')) {
      const end = endOf(task, byId.get(task.archiveId));
      if (end) tasks.change(team, task.id, end);
    }
    for (const archive of byId.values()) {
      const deadline = deadlineOf(archive);
      if (!deadline || deadline.targetDate > beijingDay(Date.now())) continue;
      // An ignored to-do keeps the same deadline from coming back. Completed and invalidated ones
      // don't count, so a date that is moved away and later restored gets a fresh to-do.
      const isKnown = (task: Task) =>
        task.archiveId === archive.id && isSame(task, deadline) && (task.taskStatus === 'pending' || task.taskStatus === 'ignored');
      if (!tasks.all(team).some(isKnown))
        tasks.add(team, { ...deadline, ...employeeOf(archive), archiveId: archive.id, taskStatus: 'pending', handleReason: '' });
    }
    // Shows the archive's present name, number and position. The copy stored at creation serves
    // once the archive is deleted; the mobile number is never stored, so it is absent then.
    return tasks.all(team).map(task => {
      const archive = byId.get(task.archiveId);
      return archive ? { ...task, ...employeeOf(archive), mobile: archive.base.mobile } : task;
    });
  }

  kit.serve(employeeArchivesTable, {
    listHrEmployeeLifecycleTasks(call) {
      const { keyword, taskType, taskStatus } = call.filters;
      const found = currentTasks(access.enter(call, 'records').team)
        .filter(task => (!taskType || task.taskType === taskType) && (!taskStatus || task.taskStatus === taskStatus))
        .filter(task => matches(keyword, task.employeeName, task.employeeNo, task.mobile));
      const { items, total } = pageOf(found, call);
      return { items, total };
    },
    getHrEmployeeLifecyclePendingCount: call => ({
      count: currentTasks(access.enter(call, 'records').team).filter(task => task.taskStatus === 'pending').length,
    }),
    ignoreHrEmployeeLifecycleTask(call) {
      const { team, member } = access.enter(call, 'records');
      const { id, taskStatus } = tasks.find(team, call.params.id);
      // Ignoring twice succeeds without a change and keeps the name of whoever did it first; only
      // a completed or invalidated to-do is refused.
      if (taskStatus === 'pending') tasks.change(team, id, { taskStatus: 'ignored', handleReason: `${member.displayName}已忽略` });
      else if (taskStatus !== 'ignored') throw new Refusal(409, '该待办已处理', 'INVALID_STATUS');
      return {};
    },
  });
};

/**
 * Without another deadline this is false, since a task type never equals undefined. That lets
 * `endOf` pass on the result of `deadlineOf` unchecked.
 */
const isSame = (one: Deadline, other?: Deadline) => one.taskType === other?.taskType && one.targetDate === other.targetDate;

const employeeOf = ({ base, employment }: HrEmployeeArchive) => ({
  employeeName: base.realName ?? '',
  employeeNo: employment.employeeNo ?? '',
  positionName: employment.positionName ?? '',
});

/** What still has to be confirmed for an employee, and when. */
function deadlineOf({ employment, contracts }: HrEmployeeArchive): Deadline | undefined {
  const { employmentStatus, regularizationDate, probationEndDate, probationMonths, hireDate = '' } = employment;
  if (employmentStatus === 'intern') {
    // The latest end date counts, so a further internship contract postpones the deadline instead
    // of adding a second one.
    const ends = contracts.filter(contract => contract.agreementType === 'internship').map(contract => contract.endDate ?? '');
    const targetDate = ends.sort().at(-1);
    return targetDate ? { taskType: 'internship_expiry', targetDate } : undefined;
  }
  if (employmentStatus !== 'active' || regularizationDate) return undefined;
  // A missing or unreadable number becomes NaN, which fails the comparisons below. After rounding,
  // 1 to 119 months are accepted, and a recorded end date takes precedence over the counted one.
  const months = Math.round(Number(probationMonths));
  const canCount = months > 0 && months < 120 && /^\d{4}-\d\d-\d\d$/.test(hireDate);
  const targetDate = probationEndDate || (canCount && addMonths(hireDate, months));
  return targetDate ? { taskType: 'regularization_confirmation', targetDate } : undefined;
}

/** The final status of a pending to-do after its archive has changed; undefined while it is still open. */
function endOf(task: Task, archive?: HrEmployeeArchive): Pick<Task, 'taskStatus' | 'handleReason'> | undefined {
  if (!archive) return { taskStatus: 'invalidated', handleReason: '员工档案已删除' };
  if (isSame(task, deadlineOf(archive))) return undefined;
  const { employmentStatus, regularizationDate } = archive.employment;
  // The order of the checks matters: an intern who resigns is completed here, before the last line
  // could call the to-do invalidated. That line is left for resignations during probation and for
  // changed deadlines.
  if (task.taskType === 'internship_expiry' && employmentStatus !== 'intern')
    return { taskStatus: 'completed', handleReason: employmentStatus === 'active' ? '已转为在职' : '实习已结束' };
  if (task.taskType === 'regularization_confirmation' && regularizationDate)
    return { taskStatus: 'completed', handleReason: `已于 ${regularizationDate} 转正` };
  return { taskStatus: 'invalidated', handleReason: employmentStatus === 'resigned' ? '员工已离职' : '到期日已变更' };
}
