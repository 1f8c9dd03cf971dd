/*
 * Stores browser skills and decides who may see, run and change them. Other code gets a stored
 * skill through `find` or `findManaged`, which check the caller's rights, may change that object
 * in place, and passes it through `shown` before it leaves the server. New skills go through
 * `add`, and flow changes through `addVersion`, which keeps the current flow and the version list
 * in step. Both refuse a flow without a `steps` array.
 */
import { randomUUID } from 'node:crypto';
import type { BrowserSkill, BrowserSkillGrant, BrowserSkillVersion } from '../../../../common/api/browser';
import { type PackagedSkill, parseSkillPackage } from '../../../../common/skill/skillPackage';
import { textOf } from '../../../../common/skill/values';
import { type Caller, company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { originPlaceholder, seedSkills } from './seed';

/**
 * The fields that `add` accepts from outside. Team, member, source and the rest are set by the
 * store.
 */
type Described = 'name' | 'description' | 'triggers' | 'notes' | 'siteOrigin' | 'spec';

/** A stored skill. Platform skills belong to no team. */
export interface StoredSkill
  extends Pick<BrowserSkill, Described | 'id' | 'isEnabled' | 'scope' | 'source' | 'category' | 'memberId' | 'memberName'> {
  teamId: string;
  updatedAt: string;
  runCount: number;
  /**
   * A skill without a grant is treated as `notShared`.
   */
  grant?: BrowserSkillGrant;
  /** Newest first. */
  versions?: BrowserSkillVersion[];
}

const maxNameLength = 120;
const keptVersions = 50;
export const notShared: BrowserSkillGrant = { mode: 'private', departmentIds: [], memberIds: [] };

/** The browser skills of a server and who may use them, for every area. */
export function browserSkills(kit: ServerKit) {
  const skills = kit.records.list<StoredSkill>('browser-skills', seedSkills);
  const { departments } = company(kit);

  // A grant for a department also covers those below it. If A is granted and the user is in C,
  // whose parent is B under A, the search climbs from C to B to A and succeeds. It ends without
  // success at a department that has no parent, so the parents must not form a circle.
  function isInDepartments(userId: string, ids: string[]): boolean {
    const isGranted = (id: string | null | undefined): boolean =>
      !!id && (ids.includes(id) || isGranted(departments.find(department => department.id === id)?.parentId));
    return departments.some(({ id, memberUserIds }) => memberUserIds.includes(userId) && isGranted(id));
  }
  // Platform skills have an empty team ID, so even a manager can't change them.
  const canManage = ({ team, user, isManager }: Caller, skill: StoredSkill) =>
    skill.teamId === team.id && (isManager || skill.memberId === user.id);
  // The team is compared before the grant is read, so `enterprise` means everyone in the skill's
  // own team and nobody outside it.
  function canUse(caller: Caller, skill: StoredSkill): boolean {
    if (skill.source === 'platform' || canManage(caller, skill)) return true;
    if (skill.teamId !== caller.team.id) return false;
    const { mode, departmentIds, memberIds } = skill.grant ?? notShared;
    if (mode === 'department') return isInDepartments(caller.user.id, departmentIds);
    return mode === 'enterprise' || (mode === 'member' && memberIds.includes(caller.user.id));
  }

  // Builds the copy that a client receives: team, grant and version list are left out, and the
  // placeholder becomes the current origin. The stored skill must keep the placeholder. A skill
  // without a version list is shown as version 1.
  function shown(caller: Caller, stored: StoredSkill): BrowserSkill {
    const { teamId, grant = notShared, versions, ...skill } = stored;
    // One is subtracted for the skill's creator: five active members make four colleagues.
    const colleagues = company(kit).members.filter(({ enterpriseId, status }) => enterpriseId === teamId && status === 'active').length - 1;
    return {
      ...skill,
      siteOrigin: skill.siteOrigin.replace(originPlaceholder, kit.origin()),
      spec: skill.spec.replaceAll(originPlaceholder, kit.origin()),
      version: versions?.[0]?.version ?? 1,
      isCreator: skill.memberId === caller.user.id,
      canManage: canManage(caller, stored),
      sharedDepartmentCount: grant.mode === 'department' ? grant.departmentIds.length : 0,
      sharedMemberCount: { private: 0, department: 0, member: grant.memberIds.length, enterprise: colleagues }[grant.mode],
    };
  }

  // A missing skill and one that isn't shared with the caller give the same 404, so the answer
  // doesn't reveal that the skill exists. The result is the stored object, not a copy.
  function find(caller: Caller, id: string): StoredSkill {
    const skill = skills.find(entry => entry.id === id && (entry.source === 'platform' || entry.teamId === caller.team.id));
    if (!skill || !canUse(caller, skill)) throw new Refusal(404, '技能不存在，或已不再共享给你', 'SKILL_NOT_FOUND');
    return skill;
  }

  function addVersion({ member }: Caller, skill: StoredSkill, spec: string, reason: string) {
    // Comes first, so that a refused flow leaves the skill unchanged.
    assertFlow(spec);
    // A seeded skill has no version list, so its present flow is kept as version 1 and the new one
    // becomes 2. `add` passes an empty list instead, which makes the first flow version 1.
    const older = skill.versions ?? [
      { version: 1, spec: skill.spec, reason: '', memberName: skill.memberName, createdAt: skill.updatedAt },
    ];
    const createdAt = new Date().toISOString();
    // Numbered from the newest entry, not from the list's length, so numbers go on rising after
    // the cut: the 51st version is number 51 in a list of 50.
    const version = { version: (older[0]?.version ?? 0) + 1, spec, reason, memberName: member.displayName, createdAt };
    Object.assign(skill, { spec, updatedAt: createdAt, versions: [version, ...older].slice(0, keptVersions) });
    kit.records.save();
  }

  // Names are unique per member and team; two colleagues may use the same one.
  const hasName = ({ team, user }: Caller, name: string) =>
    skills.some(skill => skill.teamId === team.id && skill.memberId === user.id && skill.name === name);

  function add(caller: Caller, given: Partial<Record<Described, unknown>>, reason: string, allowDuplicateName = false): BrowserSkill {
    const name = textOf(given.name).trim();
    if (!name || name.length > maxNameLength) throw new Refusal(400, `请填写不超过 ${maxNameLength} 个字的技能名称`, 'INVALID_SKILL');
    if (!allowDuplicateName && hasName(caller, name)) throw new Refusal(409, `已有同名技能“${name}”，请换一个名称`, 'SKILL_NAME_TAKEN');
    const skill: StoredSkill = {
      id: `browser-skill-${randomUUID()}`,
      teamId: caller.team.id,
      name,
      description: textOf(given.description),
      triggers: textOf(given.triggers),
      notes: textOf(given.notes),
      siteOrigin: textOf(given.siteOrigin),
      spec: '',
      isEnabled: true,
      scope: 'personal',
      source: 'enterprise',
      category: '',
      memberId: caller.user.id,
      memberName: caller.member.displayName,
      updatedAt: '',
      runCount: 0,
      versions: [],
    };
    // Fills the `spec` and `updatedAt` left empty above. It throws on a broken flow, so the skill
    // is added to the list only afterwards.
    addVersion(caller, skill, textOf(given.spec), reason);
    skills.unshift(skill);
    return shown(caller, skill);
  }

  const importSkill = (caller: Caller, skill: PackagedSkill) => add(caller, skill, '从技能包导入');

  return {
    shown,
    find,
    add,
    addVersion,
    hasName,
    importSkill,
    /** The skills that the caller may run, most recently changed first. */
    usable: (caller: Caller) =>
      skills
        .filter(skill => canUse(caller, skill))
        .map(skill => shown(caller, skill))
        .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt)),
    /** Imports a pasted package as a personal skill; throws a user-facing error. */
    importPackage: (caller: Caller, text: string) => importSkill(caller, parseSkillPackage(text).skill),
    // Gives 404 for a skill the caller can't use, but 403 for one that is usable and not theirs to
    // change.
    findManaged(caller: Caller, id: string): StoredSkill {
      const skill = find(caller, id);
      if (!canManage(caller, skill)) throw new Refusal(403, '你没有权限修改这个技能', 'FORBIDDEN');
      return skill;
    },
    // Needs the object that `find` returned, because the entry is looked up by identity; a copy
    // from `shown` wouldn't be found.
    remove(skill: StoredSkill) {
      skills.splice(skills.indexOf(skill), 1);
      kit.records.save();
    },
  };
}

/**
 * An empty `steps` array is accepted. The JSON text `null` parses but fails on reading `steps`, so
 * it ends in the same refusal as broken JSON.
 */
function assertFlow(spec: string) {
  try {
    if (Array.isArray(JSON.parse(spec).steps)) return;
  } catch {
    // refused below
  }
  throw new Refusal(400, '流程内容缺少 steps', 'INVALID_SPEC');
}
