// How a request moves along its route. The route is frozen at submission; a reassignment only adds a task.
import { randomUUID } from 'node:crypto';
import type {
  ApprovalActionType,
  ApprovalAttachment,
  ApprovalExceptionCode,
  ApprovalInstance,
  ApprovalTemplateContent,
} from '../../../../common/api/approval';
import type { Employee } from '../../company';
import { Refusal } from '../../kit';

interface RouteStep {
  nodeId: string;
  title: string;
  /** `cc`: the members are only notified. */
  mode: 'all' | 'any' | 'cc';
  /**
   * Ids from the time of submission. They may repeat or name people who have since left, so
   * `openStep` compares them with the current staff.
   */
  archiveIds: string[];
  /**
   * The reason reported when the selector found nobody at all, as opposed to people who have left
   * since.
   */
  whenEmpty: ApprovalExceptionCode;
}

export interface StoredInstance extends ApprovalInstance {
  templateId: string;
  templateSnapshot: Pick<ApprovalTemplateContent, 'form' | 'rules'>;
  initiatorArchiveId: string;
  departmentId: string;
  routeSnapshot: { routeVersion: number; steps: RouteStep[] };
  /**
   * Position in `steps`. It equals their number once the request is approved, and stays on the
   * last open step after a rejection or withdrawal.
   */
  stepIndex: number;
  exceptionCode: ApprovalExceptionCode | '';
  /**
   * Grows with each noted action, so a caller can tell whether the request has changed since it
   * was read.
   */
  instanceVersion: number;
  attachments: (ApprovalAttachment & { url: string })[];
}

/** The context of one change to a request: its time, and the team's employees at that time. */
interface Moment {
  at: string;
  staff: Employee[];
}

export function note(instance: StoredInstance, at: string, actorName: string, actionType: ApprovalActionType, commentText = ''): void {
  instance.actions.push({ id: randomUUID(), actorName, actionType, createdAt: at, ...(commentText && { commentText }) });
  // One operation may add several notes and so raise the version by more than one: a final
  // approval notes `approve` and `complete`.
  instance.instanceVersion += 1;
}

export const pendingTasks = (instance: StoredInstance) => instance.tasks.filter(task => task.taskStatus === 'pending');

/** Advances from the current step until a decision is needed, the flow is stuck, or it ends. */
export function advance(instance: StoredInstance, moment: Moment): void {
  for (; instance.stepIndex < instance.routeSnapshot.steps.length; instance.stepIndex += 1) {
    const step = instance.routeSnapshot.steps[instance.stepIndex];
    // People who have left are missing from `staff`, so they are neither notified nor given a
    // task.
    const members = moment.staff.filter(employee => step.archiveIds.includes(employee.id));
    if (step.mode === 'cc') {
      // If none of the recipients is left, the step is passed without a note.
      if (members.length > 0) note(instance, moment.at, '', 'cc', `已抄送${members.map(member => member.realName).join('、')}`);
      continue;
    }
    openStep(instance, step, members, moment.at);
    // Opening a step can also produce neither a task nor an exception, namely when earlier
    // approvals already cover it. The loop then goes on to the next step.
    if (instance.instanceStatus === 'exception' || pendingTasks(instance).length > 0) return;
  }
  end(instance, 'approved', moment.at);
  note(instance, moment.at, '', 'complete');
}

export function decide(instance: StoredInstance, taskId: string, decision: 'approve' | 'reject', comment: string, moment: Moment): void {
  const task = pendingTasks(instance).find(entry => entry.id === taskId);
  // A stuck request accepts no decision even if others still have open tasks; it has to be
  // reassigned first.
  if (!task || instance.instanceStatus !== 'pending') throw new Refusal(409, '该审批任务当前不能处理', 'TASK_CLOSED');
  // This check comes before the first change, so a refused decision leaves the task open.
  if (instance.templateSnapshot.rules.requireComment && !comment) throw new Refusal(400, '该模板要求填写审批意见', 'COMMENT_REQUIRED');
  task.taskStatus = decision === 'approve' ? 'approved' : 'rejected';
  note(instance, moment.at, task.assigneeName, decision, comment);
  // One rejection ends the request in either mode, and `end` cancels the tasks of the others.
  if (decision === 'reject') {
    end(instance, 'rejected', moment.at);
    return;
  }
  // With `any`, the first approval cancels the remaining tasks and the step is done. With `all`
  // and two approvers, the first approval returns at the next line and the second moves on.
  if (instance.routeSnapshot.steps[instance.stepIndex].mode === 'any') cancelTasks(instance);
  if (pendingTasks(instance).length > 0) return;
  instance.stepIndex += 1;
  advance(instance, moment);
}

export function withdraw(instance: StoredInstance, at: string): void {
  // A stuck request has no `completedAt` and can therefore still be withdrawn.
  if (instance.completedAt || !instance.templateSnapshot.rules.allowWithdraw) throw new Refusal(409, '该申请不能撤回', 'NOT_WITHDRAWABLE');
  note(instance, at, instance.initiatorName, 'withdraw');
  end(instance, 'withdrawn', at);
}

export function reassign(instance: StoredInstance, replacement: Employee, managerName: string, reason: string): void {
  const step = instance.routeSnapshot.steps[instance.stepIndex];
  // A replacement who already has an open task gets no second one. Open tasks of the other
  // approvers remain, so an `all` step still waits for them too.
  if (!pendingTasks(instance).some(task => task.assigneeArchiveId === replacement.id)) addTask(instance, step, replacement);
  instance.instanceStatus = 'pending';
  instance.exceptionCode = '';
  note(instance, new Date().toISOString(), managerName, 'reassign', `“${step.title}”改派给${replacement.realName}：${reason}`);
}

/** Cancels the open task of an approver who has left. The request is stuck then, unless one of the others is enough for the step. */
export function loseApprover(instance: StoredInstance, archiveId: string, at: string): void {
  const task = pendingTasks(instance).find(entry => entry.assigneeArchiveId === archiveId);
  // Without an open task there is nothing to do now; if the person is named in a later step,
  // `openStep` notices the absence when that step is reached.
  if (!task) return;
  task.taskStatus = 'cancelled';
  // An `all` step is stuck at once, because the departed approver's consent can no longer be
  // given.
  const isEnough = instance.routeSnapshot.steps[instance.stepIndex].mode === 'any' && pendingTasks(instance).length > 0;
  if (!isEnough) markStuck(instance, 'approver_resigned', at);
}

function openStep(instance: StoredInstance, step: RouteStep, members: Employee[], at: string): void {
  const hasApproved = (member: Employee) =>
    instance.tasks.some(task => task.assigneeArchiveId === member.id && task.taskStatus === 'approved');
  // With the rule on, somebody who approved an earlier step is noted as approving automatically
  // and gets no task here.
  const repeated = instance.templateSnapshot.rules.skipRepeatedApprover ? members.filter(hasApproved) : [];
  for (const member of repeated) note(instance, at, member.realName, 'auto_approve');
  // One such approval is enough for an `any` step, so nobody else is asked.
  if (step.mode === 'any' && repeated.length > 0) return;
  for (const member of members) if (!repeated.includes(member)) addTask(instance, step, member);

  // The set removes repeated ids, so somebody named twice is not taken for a missing person: ids
  // a, a, b with a and b on the staff are complete. An `any` step is stuck only when nobody is
  // left.
  const lacksSomebody = members.length === 0 || (step.mode === 'all' && members.length < new Set(step.archiveIds).size);
  // The tasks of those present have been added by now, so after a reassignment they can go on at
  // once.
  if (lacksSomebody) markStuck(instance, step.archiveIds.length > 0 ? 'approver_resigned' : step.whenEmpty, at);
}

function markStuck(instance: StoredInstance, code: ApprovalExceptionCode, at: string): void {
  // `completedAt` stays empty, which marks the request as stuck but not ended.
  instance.instanceStatus = 'exception';
  instance.exceptionCode = code;
  note(instance, at, '', 'exception', `“${instance.routeSnapshot.steps[instance.stepIndex].title}”缺少可用的审批人`);
}

function addTask(instance: StoredInstance, step: RouteStep, member: Employee): void {
  const assignee = { assigneeArchiveId: member.id, assigneeName: member.realName };
  instance.tasks.push({ id: randomUUID(), nodeId: step.nodeId, nodeTitle: step.title, ...assignee, taskStatus: 'pending' });
}

function cancelTasks(instance: StoredInstance): void {
  // `pendingTasks` returns a new list of the same task objects, so changing them here changes the
  // request without disturbing the loop.
  for (const task of pendingTasks(instance)) task.taskStatus = 'cancelled';
}

function end(instance: StoredInstance, status: 'approved' | 'rejected' | 'withdrawn', at: string): void {
  // Just the open tasks are cancelled; approved and rejected ones keep their result for the
  // history.
  cancelTasks(instance);
  instance.instanceStatus = status;
  instance.exceptionCode = '';
  instance.completedAt = at;
}
