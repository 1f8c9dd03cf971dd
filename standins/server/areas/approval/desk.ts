/*
 * Keeps each team's approval requests and offers the operations on them: submit, decide or
 * withdraw, release a departed approver, search, and show one to a given member. A submission
 * takes the published template, works out its route and freezes both in the request, so later
 * template edits do not reach it. The step logic itself lives in the instance functions; this code
 * supplies the employees and the time, settles booked leave when a request ends, and saves. Stored
 * requests contain sensitive values and file addresses, so they must pass through `toInstance`
 * before a member reads them.
 */
import { randomUUID } from 'node:crypto';
import type { ApprovalHistoryFilters, ApprovalInstance } from '../../../../common/api/approval';
import { beijingDay } from '../../beijingDay';
import { type Caller, type Company, company, type Employee } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { matches } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { advance, decide, loseApprover, note, pendingTasks, type StoredInstance, withdraw } from './instance';
import { leaveBooks } from './leave/books';
import { holdRequestedLeave, settleEndedRequest } from './leave/requests';
import { type Applicant, departmentChain, resolveMembers } from './organisation';
import { routeOf } from './route';
import { approvalTemplates, type StoredTemplate } from './templates';

type Team = { id: string };

interface Submission extends Applicant {
  templateId: string;
  attachments?: StoredInstance['attachments'];
  /**
   * Lets a caller place a request in the past; left out, the current time is used.
   */
  at?: string;
}

/** The requests of each team. Members submit and decide them on their phones; here the operator page and the seed data do that. */
export function approvalDesk(kit: ServerKit) {
  const people = company(kit);
  const books = leaveBooks(kit);
  const templates = approvalTemplates(kit);
  const instances = teamRecords<StoredInstance>(kit, 'approval-instances', '审批单');
  const now = () => new Date().toISOString();

  function draftInstance({ templateId, attachments = [], at = now(), ...applicant }: Submission): StoredInstance {
    const { employee, formValues } = applicant;
    const team = { id: employee.teamId };
    const template = templates.find(team, templateId);
    const { name, form, rules, flow } = publishedFor(people, employee, template);
    // Approvers are looked up now and stored as ids, so a later change of role or supervisor does
    // not alter this request.
    const steps = routeOf(flow, formValues).map(node => ({
      nodeId: node.id,
      title: node.title,
      mode: node.type === 'cc' ? node.type : node.approvalMode,
      ...resolveMembers(kit, node.selector, applicant),
    }));
    const version = template.publishedVersionNo ?? 1;
    // The number joins `SP`, the Beijing day and the team's request count plus one, so a team's
    // third request, sent on 2025-03-31, is `SP202503310003`. The count does not restart each day.
    // It also relies on the new request not being in the list yet.
    return {
      id: randomUUID(),
      instanceNo: `SP${beijingDay(at).replaceAll('-', '')}${String(instances.all(team).length + 1).padStart(4, '0')}`,
      instanceStatus: 'pending',
      instanceVersion: 0,
      templateId,
      templateName: name,
      templateVersionNo: version,
      templateSnapshot: { form, rules },
      formValues,
      initiatorArchiveId: employee.id,
      initiatorName: employee.realName,
      departmentId: employee.departmentId ?? '',
      initiatorDepartmentName: departmentChain(people, employee)[0]?.name ?? '',
      submittedAt: at,
      completedAt: '',
      routeSnapshot: { routeVersion: version, steps },
      stepIndex: 0,
      exceptionCode: '',
      actions: [],
      tasks: [],
      attachments,
    };
  }

  function afterChange(instance: StoredInstance): StoredInstance {
    const applicant = people.employees.find(employee => employee.id === instance.initiatorArchiveId);
    // `completedAt` is filled by approval, rejection and withdrawal alike, so leave is settled for
    // each of these endings and not while a request is still open or stuck.
    if (instance.completedAt && applicant) settleEndedRequest(books, instance, applicant);
    kit.records.save();
    return instance;
  }

  /** A request as this member may read it: values for managers and the current approvers, for everybody who takes part, or for nobody else. */
  function toInstance({ user, isManager }: Caller, stored: StoredInstance): ApprovalInstance {
    // These are the employee records linked to the user. With none, the user can still read as a
    // manager but does not count as a participant.
    const own = people.employees.filter(employee => employee.userId === user.id).map(employee => employee.id);
    const seesAll = isManager || pendingTasks(stored).some(task => own.includes(task.assigneeArchiveId));
    // Tasks are included besides the route, because a reassignment adds a task for somebody whom
    // the frozen route does not name.
    const participants = [
      stored.initiatorArchiveId,
      ...stored.routeSnapshot.steps.flatMap(step => step.archiveIds),
      ...stored.tasks.map(task => task.assigneeArchiveId),
    ];
    const takesPart = participants.some(id => own.includes(id));
    // Nothing is hidden from those who see all. Other participants lose just the sensitive fields,
    // and outsiders lose each field of the form.
    const hidden = stored.templateSnapshot.form.fields.filter(
      field => !seesAll && (!takesPart || field.sensitiveVisibility === 'approver_and_admin'),
    );
    // The hidden values are laid over a copy, so the stored request keeps the real ones. One
    // hidden attachment field removes the whole attachment list, and visible attachments go out
    // without their `url`.
    return {
      ...stored,
      formValues: { ...stored.formValues, ...Object.fromEntries(hidden.map(field => [field.key, '（无权查看）'])) },
      attachments: hidden.some(field => field.type === 'attachment') ? [] : stored.attachments.map(({ url: _url, ...shown }) => shown),
    };
  }

  return {
    instances,
    toInstance,

    submit(submission: Submission): StoredInstance {
      const team = { id: submission.employee.teamId };
      const instance = draftInstance(submission);
      // Leave is held before the request joins the list, so an error thrown up to this point
      // leaves no request behind.
      holdRequestedLeave(books, instance, submission.employee);
      instances.all(team).unshift(instance);
      note(instance, instance.submittedAt, instance.initiatorName, 'submit');
      // The submission is noted first so that it opens the history. Advancing may already end the
      // request, for example when the route has nothing but `cc` steps, and `afterChange` then
      // settles it at once.
      advance(instance, { at: instance.submittedAt, staff: books.staffOf(team) });
      return afterChange(instance);
    },

    /** Decides the first task that is waiting, or withdraws the request. */
    act(team: Team, id: string, action: 'approve' | 'reject' | 'withdraw', comment = '', at = now()): StoredInstance {
      const instance = instances.find(team, id);
      // Without an open task the id is undefined, and `decide` refuses it as a closed task.
      if (action === 'withdraw') withdraw(instance, at);
      else decide(instance, pendingTasks(instance)[0]?.id, action, comment, { at, staff: books.staffOf(team) });
      return afterChange(instance);
    },

    loseApprover(team: Team, archiveId: string): void {
      // Requests where this person has no open task stay untouched. This can leave a request stuck
      // but never ends one, so no leave needs settling and one save after the loop is enough.
      for (const instance of instances.all(team)) loseApprover(instance, archiveId, now());
      kit.records.save();
    },

    // A filter that is missing or empty lets everything through. Both dates are inclusive and
    // compared as text by Beijing day; `9999` sorts after any ordinary day and so stands for no
    // upper limit.
    search(team: Team, { keyword, status, templateId, departmentId, submittedFrom, submittedTo }: ApprovalHistoryFilters) {
      return instances
        .all(team)
        .filter(entry => matches(keyword, entry.instanceNo, entry.initiatorName, entry.templateName))
        .filter(entry => (!status || entry.instanceStatus === status) && (!templateId || entry.templateId === templateId))
        .filter(entry => !departmentId || entry.departmentId === departmentId)
        .filter(
          entry => beijingDay(entry.submittedAt) >= (submittedFrom || '') && beijingDay(entry.submittedAt) <= (submittedTo || '9999'),
        );
    },
  };
}

/** The published version that an employee's request uses; refused when the template is not available to them. */
function publishedFor(people: Company, employee: Employee, { name, templateStatus, published }: StoredTemplate) {
  if (templateStatus !== 'active' || !published) throw new Refusal(409, `“${name}”尚未发布或已停用`, 'TEMPLATE_UNAVAILABLE');
  const { mode, departmentIds, archiveIds } = published.rules.visibility;
  // The whole department chain is tested, so choosing a department also admits employees whose
  // chain passes through it.
  const inDepartment = departmentChain(people, employee).some(({ id }) => departmentIds.includes(id));
  if (mode === 'selected' && !inDepartment && !archiveIds.includes(employee.id))
    throw new Refusal(403, `${employee.realName}不在“${name}”的可见范围内`, 'TEMPLATE_HIDDEN');
  // The copy becomes part of the request's snapshot, which must not change along with the
  // template.
  return structuredClone(published);
}
