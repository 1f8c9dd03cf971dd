/*
 * Adds a section to the operator page for submitting sample requests and deciding open ones in the
 * first seeded team. The section draws forms that post to the two actions registered above it, so
 * the input names must match the keys those actions read. Both actions share one wrapper, which
 * seeds, runs the step and answers with the request's number and new state.
 */
import { approvalStatusLabels } from '../../../../common/approval';
import { teamSeeds } from '../../companySeed';
import { html, Refusal, type ServerKit } from '../../kit';
import { approvalDesk } from './desk';
import { pendingTasks, type StoredInstance } from './instance';
import { leaveBooks } from './leave/books';
import { submitSample } from './samples';
import type { ApprovalAccess } from './seed';
import { approvalTemplates } from './templates';

/**
 * The same team that the seeded requests belong to.
 */
const [team] = teamSeeds;
const shownRequests = 15;

/** Submits and decides requests, as members do on their phones. */
export function addApprovalOperator(kit: ServerKit, access: ApprovalAccess): void {
  const desk = approvalDesk(kit);
  const books = leaveBooks(kit);

  /** A refusal is shown as the page's notice, like any other outcome. */
  const action = (path: string, run: (form: Record<string, string>) => StoredInstance) =>
    kit.operator.action(path, form => {
      // Seeding first puts the example requests in place before the operator adds or decides
      // anything.
      access.seed();
      try {
        const instance = run(form);
        return `${instance.instanceNo}：${stateOf(instance)}`;
      } catch (error) {
        // Only refusals become a notice; any other error is passed on, so that real failures are
        // not mistaken for an outcome.
        if (error instanceof Refusal) return error.message;
        throw error;
      }
    });

  action('approval/submit', ({ templateId, archiveId, leaveTypeId, amount, duration, reason }) => {
    const employee = books.staffOf(team).find(entry => entry.id === archiveId);
    if (!employee) throw new Refusal(400, '请选择申请人');
    // An amount that is empty or not a number becomes 0. A duration must be above zero, otherwise
    // 1 is used: "0" and "abc" give 1, while "2.5" stays 2.5.
    const sizes = { amount: Number(amount) || 0, duration: Number(duration) > 0 ? Number(duration) : 1 };
    return submitSample(kit, { templateId, employee, leaveTypeId, ...sizes, reason: reason?.trim() || '示例申请', withFiles: true });
  });
  // Every value of `how` other than `reject` and `withdraw` counts as approval, including a
  // missing one.
  action('approval/decide', ({ id, how, comment }) =>
    desk.act(team, id, how === 'reject' || how === 'withdraw' ? how : 'approve', comment?.trim()),
  );

  kit.operator.section('审批', () => {
    access.seed();
    const option = (id: string, name: string) => html`<option value="${id}">${name}</option>`;
    const templates = approvalTemplates(kit)
      .all(team)
      .filter(template => template.templateStatus === 'active');
    // Open means without a completion time, whatever the status, so a request that is not pending
    // can be listed as well.
    const open = desk.instances.all(team).filter(instance => !instance.completedAt);
    return html`<form method="post" action="/operator/approval/submit">
<select name="templateId">${templates.map(({ id, name }) => option(id, name))}</select>
<select name="archiveId">${books
      .staffOf(team)
      .map(({ id, realName }) => option(id, realName))
      .reverse()}</select>
<label>金额 <input name="amount" value="1000" size="7"></label><label>时长 <input name="duration" value="1" size="3"></label>
<select name="leaveTypeId">${books.listTypes(team).map(({ id, typeName }) => option(id, typeName))}</select>
<button>提交示例申请</button><textarea name="reason" placeholder="事由"></textarea></form>
<table><tr><th>审批单</th><th>申请人</th><th>状态</th><th></th></tr>${open.slice(0, shownRequests).map(drawRequest)}</table>`;
  });
}

function stateOf(instance: StoredInstance): string {
  // Only the first of several pending tasks is named. Without one, the label of the status is
  // shown.
  const [task] = instance.instanceStatus === 'pending' ? pendingTasks(instance) : [];
  return task ? `等待${task.assigneeName}（${task.nodeTitle}）` : approvalStatusLabels[instance.instanceStatus];
}

/**
 * The button pressed supplies `how`. Rows that are not pending offer withdrawal only and send no
 * comment, which is why the action treats the comment as optional.
 */
const drawRequest = (instance: StoredInstance) =>
  html`<tr><td>${instance.templateName} <small>${instance.instanceNo}</small></td><td>${instance.initiatorName}</td><td>${stateOf(instance)}</td><td>
<form method="post" action="/operator/approval/decide"><input type="hidden" name="id" value="${instance.id}">${
    instance.instanceStatus === 'pending' &&
    html`<input name="comment" placeholder="审批意见" size="12"><button name="how" value="approve">同意</button><button class="quiet" name="how" value="reject">驳回</button>`
  }<button class="quiet" name="how" value="withdraw">撤回</button></form></td></tr>`;
