/*
 * Serves the approval history with its attachments, and lets managers hand stuck requests to
 * another approver. Each handler first identifies its user through `access`, which also makes sure
 * the seeded requests exist before anything is read. Requests in the history are shown as
 * `desk.toInstance` presents them to that caller, while the list of exceptions returns a short row
 * for each.
 */
import { approvalRecordsTable } from '../../../../common/api/approval';
import { company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { pageOf } from '../../paging';
import { readStored, serveStored } from '../../storage';
import { employeeArchives } from '../hr/archiveStore';
import { approvalDesk } from './desk';
import { reassign } from './instance';
import type { ApprovalAccess } from './seed';
import { approvalTemplates } from './templates';

export function serveRecords(kit: ServerKit, access: ApprovalAccess): void {
  const people = company(kit);
  const desk = approvalDesk(kit);
  // Connects the employee archives to the desk, so that the desk is told when someone leaves.
  employeeArchives(kit).onLeaving(desk.loseApprover);

  kit.serve(approvalRecordsTable, {
    listApprovalHistory(call) {
      const caller = access.caller(call);
      // The total counts all matches, but only the items of the requested page are converted for
      // the caller.
      const { items, total } = pageOf(desk.search(caller.team, call.filters), call);
      return { items: items.map(item => desk.toInstance(caller, item)), total };
    },
    listApprovalHistoryFilterOptions(call) {
      const { team } = access.caller(call);
      // The records of a deleted template can still be searched.
      const names = new Map(desk.instances.all(team).map(entry => [entry.templateId, entry.templateName]));
      // Current templates are entered last, so a renamed one appears once, under its present name.
      for (const { id, name } of approvalTemplates(kit).all(team)) names.set(id, name);
      const departments = people.departments.filter(entry => entry.teamId === team.id).map(({ id, name }) => ({ id, name }));
      return { templates: [...names].map(([id, name]) => ({ id, name })), departments };
    },
    getApprovalHistoryDetail(call) {
      const caller = access.caller(call);
      return { instance: desk.toInstance(caller, desk.instances.find(caller.team, call.params.instanceId)) };
    },
    downloadApprovalAttachment(call) {
      const caller = access.caller(call);
      const isAsked = ({ id }: { id: string }) => id === call.params.id;
      // The search goes through the caller's view of each request, so an attachment can be fetched
      // only if that view lists it.
      const instance = desk.instances.all(caller.team).find(entry => desk.toInstance(caller, entry).attachments.some(isAsked));
      // A missing attachment and one hidden from the caller get the same answer.
      if (!instance) throw new Refusal(404, '附件不存在或无权查看', 'NOT_FOUND');
      // The file's location is read from the stored request, not from the view.
      return serveStored(readStored(kit, instance.attachments.find(isAsked)!.url));
    },

    listApprovalExceptions(call) {
      const { items, total } = pageOf(desk.search(access.caller(call).team, { status: 'exception' }), call);
      const listed = items.map(({ id, instanceNo, templateName, initiatorName, initiatorDepartmentName, ...rest }) => {
        // The version is part of the row because a reassignment has to send it back as
        // `expectedVersion`.
        const { exceptionCode, submittedAt, instanceVersion } = rest;
        return { id, instanceNo, templateName, initiatorName, initiatorDepartmentName, exceptionCode, submittedAt, instanceVersion };
      });
      return { items: listed, total };
    },
    reassignApprovalException(call) {
      const { team, member } = access.manager(call);
      const { replacementArchiveId, reason = '', expectedVersion } = call.body ?? {};
      const instance = desk.instances.find(team, call.params.id);
      // A page loaded before someone else dealt with the request is refused here. A missing
      // version is refused as well.
      if (instance.instanceStatus !== 'exception' || instance.instanceVersion !== expectedVersion)
        throw new Refusal(409, '审批单已发生变化，请刷新后重试', 'VERSION_CONFLICT');
      const replacement = people.employees.find(entry => entry.teamId === team.id && entry.id === replacementArchiveId);
      if (!replacement || replacement.employmentStatus === 'resigned')
        throw new Refusal(400, '接替审批人必须是在职员工', 'INVALID_REPLACEMENT');
      if (!reason.trim()) throw new Refusal(400, '请填写改派原因', 'FIELD_REQUIRED');
      // All checks come before this point, so a refusal leaves the request as it was. The request
      // is changed in place and has to be saved afterwards.
      reassign(instance, replacement, member.displayName, reason.trim());
      kit.records.save();
      return {};
    },
  });
}
