import { randomUUID } from 'node:crypto';
import {
  cloneArchivePayload,
  type HrEmployeeArchive,
  type HrEmployeeArchivePayload,
  type HrEmployeeTag,
  type HrLeaderConflict,
  type HrLinkedAccount,
  validateArchivePayload,
} from '../../../../common/api/hr';
import { beijingDay } from '../../beijingDay';
import { type Company, company, type Employee } from '../../company';
import { moveEmployee, pathTo } from '../../departmentPath';
import { Refusal, type ServerKit } from '../../kit';
import { perServer } from '../../perServer';
import { teamRecords } from '../../teamRecords';
import { seedArchives, tagSeeds } from './archiveSeed';

type Team = { id: string };
/** A deleted archive is kept, with its employee, for the reports about the time before. */
type StoredArchive = HrEmployeeArchivePayload & { id: string; deleted?: { on: string; employee: Employee } };
export type StoredTag = Omit<HrEmployeeTag, 'employeeCount'>;
type SentArchive = Partial<HrEmployeeArchivePayload> & { departmentLeaderReplacementConfirmed?: boolean };

/** The employee archives of a server, for every area. Each also has a row in `company(kit).employees`, under the same id. */
export const employeeArchives = perServer(createStore);

function createStore(kit: ServerKit) {
  const people = company(kit);
  const rows = teamRecords<StoredArchive>(kit, 'hr-archives', '员工档案', { seed: () => seedArchives(people) });
  const existing = (team: Team) => rows.all(team).filter(row => !row.deleted);
  const tags = teamRecords<StoredTag>(kit, 'hr-tags', '员工分类', { seed: tagSeeds });
  let hasLeft: (team: Team, archiveId: string) => void = () => {};
  let attendanceRuleOf: (team: Team, archiveId: string) => string | undefined = () => undefined;

  function findStored(team: Team, id: string): StoredArchive {
    const row = rows.find(team, id);
    if (row.deleted) throw new Refusal(404, '员工档案不存在或已被删除', 'NOT_FOUND');
    return row;
  }

  /** Departments, accounts and categories can be changed or deleted at any time, so an archive is returned with their current state. */
  function present(team: Team, stored: StoredArchive): HrEmployeeArchive {
    const { departmentPaths = [], managedDepartmentIds = [] } = stored.employment;
    const paths = departmentPaths.map(path => pathTo(people, team.id, path.at(-1)?.id)).filter(path => path.length > 0);
    const own = tags.all(team).filter(tag => stored.tagIds.includes(tag.id));
    return {
      ...stored,
      employment: {
        ...stored.employment,
        departmentPaths: paths,
        departmentId: paths[0]?.at(-1)?.id ?? '',
        departmentName: paths[0]?.at(-1)?.name ?? '',
        managedDepartmentIds: managedDepartmentIds.filter(id => pathTo(people, team.id, id).length > 0),
      },
      linkedAccounts: stored.linkedAccounts.flatMap(({ userId }) => linkedAccount(people, team, userId) ?? []),
      tagIds: stored.tagIds.filter(id => own.some(tag => tag.id === id)),
      tags: own.map(({ id, name, description }) => ({ id, name, description })),
    };
  }

  return {
    tags,
    all: (team: Team) => existing(team).map(row => present(team, row)),

    /** The employees whose archives were deleted, as they were then. */
    deletedEmployees: (team: Team) => rows.all(team).flatMap(row => row.deleted?.employee ?? []),

    /** The ids of the archives in a category, deleted ones included. */
    idsInCategory: (team: Team, tagId: string) =>
      rows
        .all(team)
        .filter(row => row.tagIds.includes(tagId))
        .map(row => row.id),

    find(team: Team, id: string): HrEmployeeArchive {
      const archive = present(team, findStored(team, id));
      const ruleName = attendanceRuleOf(team, id);
      return ruleName ? { ...archive, employment: { ...archive.employment, attendanceRule: { ruleName } } } : archive;
    },

    careerStartOf: ({ id, teamId }: Employee) =>
      rows.all({ id: teamId }).find(row => row.id === id)?.employment.careerStartDate || undefined,

    /** The last days of work and of pay of everybody who has left; no day means that it isn't known. */
    lastDays(team: Team) {
      const left = rows.all(team).filter(({ employment, deleted }) => deleted || employment.employmentStatus === 'resigned');
      return new Map(
        left.map(({ id, employment: { employmentStatus, resignationDate = '', finalPayrollDate }, deleted }) => [
          id,
          { work: employmentStatus === 'resigned' ? resignationDate : deleted!.on, pay: finalPayrollDate || resignationDate },
        ]),
      );
    },

    /** The attendance area registers here how to look up an employee's clock-in rule. */
    nameAttendanceRules(nameOf: typeof attendanceRuleOf) {
      attendanceRuleOf = nameOf;
    },

    /** The approval area registers here what happens when somebody resigns or their archive is deleted. */
    onLeaving(listener: typeof hasLeft) {
      hasLeft = listener;
    },

    /** Creates an archive, or replaces the one with the given id; returns its id. */
    save(team: Team, sent: SentArchive, id?: string): string {
      const before = id === undefined ? undefined : findStored(team, id);
      const archive = toStored(people, team, sent, id ?? randomUUID());
      const others = existing(team).filter(row => row !== before);
      checkArchive(archive, others, before);
      takeOverDepartments(people, archive, others, sent.departmentLeaderReplacementConfirmed === true);
      if (before) rows.all(team)[rows.all(team).indexOf(before)] = archive;
      else rows.all(team).unshift(archive);
      updateEmployee(people, team, present(team, archive), before);
      if (archive.employment.employmentStatus === 'resigned') hasLeft(team, archive.id);
      kit.records.save();
      return archive.id;
    },

    remove(team: Team, id: string) {
      const row = findStored(team, id);
      const index = people.employees.findIndex(employee => employee.id === id);
      if (index >= 0) row.deleted = { on: beijingDay(Date.now()), employee: people.employees.splice(index, 1)[0] };
      else rows.remove(team, id);
      hasLeft(team, id);
      kit.records.save();
    },
  };
}

function linkedAccount(people: Company, team: Team, userId: string): HrLinkedAccount | undefined {
  const member = people.members.find(entry => entry.enterpriseId === team.id && entry.userId === userId);
  if (!member) return undefined;
  const { displayName, loginPhone, avatarUrl, miniProgramBound, departmentNames } = people.toMember(member);
  return { userId, displayName, loginPhone, avatarUrl, miniProgramBound, departmentNames };
}

function toStored(people: Company, team: Team, sent: SentArchive, id: string): StoredArchive {
  const payload = cloneArchivePayload(sent);
  const { attendanceRule: _rule, ...employment } = payload.employment;
  const { departmentId, departmentPaths } = employment;
  // A new entry keeps its client key as id, so that its attachments still point to it.
  const withId = <Entry extends { id?: string; clientKey?: string }>({ clientKey, ...entry }: Entry) => ({
    ...entry,
    id: entry.id || clientKey || randomUUID(),
  });
  return {
    ...payload,
    id,
    schemaVersion: 2,
    employment: {
      ...employment,
      employmentStatus: employment.employmentStatus || 'active',
      departmentPaths: departmentPaths?.length || !departmentId ? departmentPaths : [pathTo(people, team.id, departmentId)],
    },
    educations: payload.educations.map(withId),
    workExperiences: payload.workExperiences.map(withId),
    linkedAccounts: payload.linkedAccounts.map(({ userId }) => {
      const account = linkedAccount(people, team, userId);
      if (!account) throw new Refusal(400, '关联账号不是本团队的成员', 'MEMBER_NOT_FOUND');
      return account;
    }),
  };
}

function checkArchive(archive: StoredArchive, others: StoredArchive[], before?: StoredArchive) {
  const [problem] = Object.values(validateArchivePayload(archive));
  if (problem) throw new Refusal(400, problem, 'FIELD_REQUIRED');
  if (Object.values(archive.compensation).some(amount => amount && !(Number(amount) >= 0)))
    throw new Refusal(400, '工资必须是不小于 0 的数字', 'INVALID_SALARY');

  const employeeNo = archive.employment.employeeNo?.trim();
  if (others.some(other => other.employment.employeeNo?.trim() === employeeNo))
    throw new Refusal(409, `工号 ${employeeNo} 已被其他员工使用`, 'HR_EMPLOYEE_NO_TAKEN');

  const primary = archive.primaryLinkedAccountUserId;
  const holder = primary && others.find(other => other.primaryLinkedAccountUserId === primary);
  if (holder) throw new Refusal(409, `该账号已是“${holder.base.realName}”的主账号`, 'HR_PRIMARY_ACCOUNT_TAKEN');

  // A supervisor who was deleted later does not keep the archive from being saved.
  const supervisor = archive.employment.directSupervisorArchiveId;
  if (supervisor && supervisor !== before?.employment.directSupervisorArchiveId && !others.some(other => other.id === supervisor))
    throw new Refusal(400, '直属上级不可用，请重新选择', 'HR_SUPERVISOR_NOT_FOUND');
}

/** A department has one leader: another one is replaced only after a confirmation. */
function takeOverDepartments(people: Company, archive: StoredArchive, others: StoredArchive[], confirmed: boolean) {
  const wanted = archive.employment.managedDepartmentIds ?? [];
  const conflicts = people.departments.flatMap(({ id, name }): HrLeaderConflict[] => {
    const leader = wanted.includes(id) && others.find(other => other.employment.managedDepartmentIds?.includes(id));
    return leader ? [{ departmentName: name, currentLeaderName: leader.base.realName ?? '' }] : [];
  });
  if (conflicts.length === 0) return;
  if (!confirmed) throw new Refusal(409, '所选负责部门已有负责人', 'HR_DEPARTMENT_LEADER_CONFLICT', { conflicts });
  for (const { employment } of others)
    employment.managedDepartmentIds = employment.managedDepartmentIds?.filter(id => !wanted.includes(id));
}

/** Keeps the employee row that the pickers and other areas read in sync with the archive. */
function updateEmployee(people: Company, team: Team, archive: HrEmployeeArchive, before?: StoredArchive) {
  const { base, employment, primaryLinkedAccountUserId } = archive;
  const departmentId = employment.departmentId || null;
  const fields = {
    id: archive.id,
    teamId: team.id,
    realName: base.realName?.trim() ?? '',
    avatarUrl: base.avatarUrl ?? '',
    phone: base.mobile ?? '',
    aliasName: employment.aliasName ?? '',
    employeeNo: employment.employeeNo?.trim() ?? '',
    positionName: employment.positionName ?? '',
    jobLevel: employment.jobLevel ?? '',
    employmentStatus: employment.employmentStatus ?? 'active',
    hiredAt: employment.hireDate ?? '',
    ...(primaryLinkedAccountUserId !== before?.primaryLinkedAccountUserId && { userId: primaryLinkedAccountUserId }),
  };
  const known = people.employees.find(employee => employee.id === archive.id);
  if (!known) people.employees.push({ ...fields, departmentId });
  else moveEmployee(people, Object.assign(known, fields), departmentId);
}
