/*
 * Holds the people, teams, memberships, departments, employees, sessions and invites of a server,
 * and decides who a request comes from. A token leads to a session, the session to an account and
 * a team, and these to an active membership; areas get the result through `caller` or `manager`.
 * The lists are shared and changed in place, so whoever changes one must call `records.save()`
 * afterwards. Sign-up, invites and imports end in a membership, which `toMembership` shapes in the
 * same way for seeded and new people.
 */
import { createHash, randomBytes, randomUUID, scryptSync, timingSafeEqual } from 'node:crypto';
import type { EnterpriseSession, TeamRole } from '../../common/api/auth';
import type { EmployeePickerItem, EmploymentStatus } from '../../common/api/hr/employees';
import type { Department, TeamMember } from '../../common/api/team';
import { departmentSeeds, personalSeed, staffSeeds, teamSeeds } from './companySeed';
import type { DepartmentPath } from './departmentPath';
import { type Call, Refusal, type ServerKit } from './kit';
import { memberProfileConfig } from './memberProfileConfig';
import { officeTime } from './officeTime';
import { perServer } from './perServer';

/** A person who can sign in, independent of teams. */
interface Account {
  id: string;
  phone: string;
  displayName: string;
  avatarUrl: string;
  /** If absent, the development password applies. */
  password?: { salt: string; hash: string };
}

export interface Team {
  id: string;
  name: string;
  logoUrl: string;
  industryCategoryIds: string[];
  publicLibraryEnabled: boolean;
  createdAt?: string;
  /** The workspace of a personal account: it has no other members. */
  personal?: boolean;
}

/** An entry in the employee archive; an account is only needed to sign in. */
export interface Employee extends Omit<EmployeePickerItem, 'departmentName'> {
  teamId: string;
  /**
   * Null for someone who isn't assigned to a department.
   */
  departmentId: string | null;
  /** Earlier departments, each with the last day in it, the earliest first. */
  formerDepartments?: { lastDay: string; path: DepartmentPath }[];
  /**
   * Absent for staff without an account; they appear in the archive but can't sign in.
   */
  userId?: string;
  phone: string;
  hiredAt: string;
}

/**
 * The omitted fields are derived from the account and the departments, and `toMember` adds them
 * when a member is sent out. Storing them here would let them go stale.
 */
type Member = Omit<TeamMember, 'departmentNames' | 'loginPhone' | 'avatarUrl' | 'miniProgramBound'>;
type TeamDepartment = Department & { teamId: string; duty: string };

interface StoredSession {
  /** Only the token's digest is kept. */
  digest: string;
  userId: string;
  /**
   * A session belongs to one team, so working in another takes another session.
   */
  teamId: string;
}

interface Invite {
  code: string;
  teamId: string;
  role: TeamRole;
  /**
   * In milliseconds, for comparison with `Date.now()`.
   */
  expiresAt: number;
}

/** The calling user and their team. */
export interface Caller {
  user: Account;
  team: Team;
  member: Member;
  /** The owner or an administrator. */
  isManager: boolean;
}

/** Settings of the development server, with values that only fit a development machine. */
export const developmentPassword = () => process.env.QIWU_DEV_PASSWORD || 'qiwu2026';
export const developmentToken = () => process.env.QIWU_DEV_TOKEN || 'development-sign-in';

/** The people, teams and departments of a server, for every area. */
export const company = perServer(createCompany);
export type Company = ReturnType<typeof createCompany>;

function createCompany({ records }: ServerKit) {
  // The seed functions supply the first content. Sessions and invites have none and start empty.
  const accounts = records.list<Account>('accounts', seedAccounts);
  const teams = records.list<Team>('teams', seedTeams);
  const members = records.list<Member>('members', seedMembers);
  const departments = records.list<TeamDepartment>('departments', seedDepartments);
  const employees = records.list<Employee>('employees', seedEmployees);
  const sessions = records.list<StoredSession>('sessions');
  const invites = records.list<Invite>('invites');

  const teamOf = (id: string) => teams.find(team => team.id === id);
  const accountOf = (id: string) => accounts.find(account => account.id === id);
  // Disabled memberships are left out, so whatever builds on this treats such a person as not
  // being in the team.
  const membershipsOf = (userId: string) => members.filter(member => member.userId === userId && member.status === 'active');

  // Gives undefined as soon as one link is missing: the session, the account, the team or the
  // active membership. These are looked up again for each request, so disabling a member takes
  // effect at once, even though their session is still stored.
  function callerOf(token: string): Caller | undefined {
    const digest = hashToken(token);
    // Stored sessions come first. The development token has no stored session; it stands for the
    // first account in the first team, so the order of the seeds decides who that is.
    const session: Omit<StoredSession, 'digest'> | undefined =
      sessions.find(entry => entry.digest === digest) ??
      (digest === hashToken(developmentToken()) ? { userId: accounts[0].id, teamId: teams[0].id } : undefined);
    const user = session && accountOf(session.userId);
    const team = session && teamOf(session.teamId);
    const member = session && membershipsOf(session.userId).find(entry => entry.enterpriseId === session.teamId);
    // An owner and an administrator both count as managers; the role `member` is the one that
    // doesn't.
    return user && team && member && { user, team, member, isManager: member.role !== 'member' };
  }

  /** Identifies the caller; refuses with 401 without a valid sign-in. */
  function caller({ token }: Pick<Call, 'token'>): Caller {
    const found = callerOf(token);
    if (!found) throw new Refusal(401, '登录已失效，请重新登录', 'UNAUTHORIZED');
    return found;
  }

  // Joins a stored membership with its account and departments. Whether the mini program is bound
  // is made up from the phone's last two digits, so that both cases occur: 03 leaves a remainder
  // of 3 and is unbound, 04 is bound.
  function toMember(member: Member): TeamMember {
    const account = accountOf(member.userId);
    return {
      ...member,
      avatarUrl: account?.avatarUrl ?? '',
      loginPhone: account?.phone ?? '',
      miniProgramBound: !!account?.phone && Number(account.phone.slice(-2)) % 4 !== 3,
      departmentNames: departments
        .filter(entry => entry.teamId === member.enterpriseId && entry.memberUserIds.includes(member.userId))
        .map(entry => entry.name),
    };
  }

  // Resolves the token again through `caller`, so a session without an active membership is
  // refused and not returned half filled.
  function sessionOf(token: string): EnterpriseSession {
    const { user, team, member } = caller({ token });
    const subjectType = team.personal ? 'personal' : 'enterprise';
    return {
      token,
      user: { id: user.id, displayName: user.displayName, avatarUrl: user.avatarUrl },
      enterpriseId: team.id,
      enterpriseName: team.name,
      member: { role: member.role },
      isPlatformAdmin: false,
      scenarioKey: subjectType,
      scenario: { subjectType, memberProfile: memberProfileConfig },
    };
  }

  // Creates the team and its owner's membership together, since a team without one couldn't be
  // entered by anybody. The account must already be in the list, or the next request would find no
  // user.
  function addTeam(owner: Account, name: string): Team {
    const team: Team = { ...blankTeam, id: `team-${randomUUID()}`, name, createdAt: new Date().toISOString() };
    teams.push(team);
    members.push(toMembership(owner, team.id, 'owner'));
    records.save();
    return team;
  }

  return {
    addTeam,
    accounts,
    teams,
    members,
    departments,
    employees,
    teamOf,
    accountOf,
    membershipsOf,
    callerOf,
    caller,
    toMember,
    sessionOf,

    /** Like `caller`, but only for the owner and administrators. */
    manager(call: Pick<Call, 'token'>): Caller {
      const found = caller(call);
      if (!found.isManager) throw new Refusal(403, '只有团队负责人和管理员可以进行此操作', 'FORBIDDEN');
      return found;
    },

    /** A new sign-in of an account in one of its teams. */
    signIn(userId: string, teamId: string): EnterpriseSession {
      // The plain token leaves the server in this answer and isn't kept, so a lost one can't be
      // looked up; the user signs in again.
      const token = randomBytes(24).toString('base64url');
      sessions.push({ digest: hashToken(token), userId, teamId });
      records.save();
      return sessionOf(token);
    },

    signOut(token: string) {
      // Ends this one session; the user's other sign-ins stay. An unknown token changes nothing.
      const index = sessions.findIndex(entry => entry.digest === hashToken(token));
      if (index >= 0) sessions.splice(index, 1);
      records.save();
    },

    checkPassword(account: Account, typed: string): boolean {
      // An account without a password of its own is checked against the development password,
      // hashed afresh with a new salt.
      const { salt, hash } = account.password ?? hashPassword(developmentPassword());
      // The typed text is hashed with the same salt and length as the stored hash. Both sides must
      // have 32 bytes, because `timingSafeEqual` throws on different lengths.
      return timingSafeEqual(scryptSync(typed, salt, 32), Buffer.from(hash, 'hex'));
    },

    /** A new account with a team of its own. */
    addAccount({ phone, displayName, password, teamName }: { phone: string; displayName: string; password?: string; teamName?: string }) {
      const account: Account = { id: `user-${randomUUID()}`, phone, displayName, avatarUrl: '' };
      // Without a password the field stays absent, and the development password applies.
      if (password) account.password = hashPassword(password);
      // Added before the team, because the save inside `addTeam` writes both.
      accounts.push(account);
      return { account, team: addTeam(account, teamName || `${displayName}的团队`) };
    },

    addInvite(teamId: string, role: TeamRole, days: number): string {
      const code = createInviteCode();
      // An invite can't make anyone an owner: that role is lowered to `member`, the others pass
      // unchanged. With 7 days, the expiry lies 604,800,000 ms ahead.
      invites.push({ code, teamId, role: role === 'owner' ? 'member' : role, expiresAt: Date.now() + days * 86_400_000 });
      records.save();
      return code;
    },

    /** The invites that can still be used, newest first. */
    validInvites: () => invites.filter(isValid).reverse(),

    /** Returns an invite that is still valid; several people may use the same one. Codes are typed by hand, so their case doesn't matter. */
    takeInvite(code: string): Invite {
      // The expiry is part of the search, so an expired code and an unknown one get the same
      // answer. Spaces around a typed code are ignored.
      const invite = invites.find(entry => isValid(entry) && entry.code.toUpperCase() === String(code).trim().toUpperCase());
      if (!invite) throw new Refusal(404, '邀请不存在或已过期', 'INVITE_EXPIRED');
      return invite;
    },

    // Adds the account to a team, or leaves an existing active membership as it is, role included:
    // accepting an invite neither raises nor lowers someone already there.
    join(account: Account, teamId: string, role: TeamRole) {
      const known = members.find(member => member.userId === account.id && member.enterpriseId === teamId);
      // Checked before anything is added, so a disabled member can't return through a new invite.
      if (known && known.status !== 'active') throw new Refusal(403, '你在该团队的账号已停用，请联系团队管理员', 'ACCOUNT_DISABLED');
      if (!known) members.push(toMembership(account, teamId, role));
      records.save();
    },
  };
}

const blankTeam = { logoUrl: '', industryCategoryIds: [], publicLibraryEnabled: false };

const isValid = (invite: Invite) => invite.expiresAt > Date.now();

/** People read the code to each other, so it lacks the signs that look alike: 0 and O, 1 and I. */
const codeSigns = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';
/**
 * There are 32 signs and 256 is a multiple of 32, so the remainder favours none of them. A byte of
 * 37 gives index 5, the letter F. Changing the number of signs could upset this balance.
 */
const createInviteCode = () => [...randomBytes(10)].map(byte => codeSigns[byte % codeSigns.length]).join('');

/**
 * Tokens are random and long, so a plain digest will do, and it can be searched for. Passwords
 * need the slow, salted hash below.
 */
const hashToken = (token: string) => createHash('sha256').update(token).digest('hex');

/**
 * A new salt for each call means that equal passwords get different hashes. The salt is used in
 * its hexadecimal form, here and in `checkPassword`.
 */
function hashPassword(password: string) {
  const salt = randomBytes(12).toString('hex');
  return { salt, hash: scryptSync(password, salt, 32).toString('hex') };
}

/**
 * The id combines team and user, so it is unique as long as a person has one membership per team,
 * which `join` sees to. The quotas start at null.
 */
function toMembership(account: Pick<Account, 'id' | 'displayName'>, enterpriseId: string, role: TeamRole): Member {
  return {
    id: `${enterpriseId}-${account.id}`,
    userId: account.id,
    enterpriseId,
    displayName: account.displayName,
    role,
    status: 'active',
    source: 'manual',
    dailyCreditQuota: null,
    dailyVideoCreditQuota: null,
    consumedCredits: 0,
  };
}

const userId = (number: number) => `user-${number}`;
/**
 * Number 7 gives 13800000007. Two digits keep the phone at eleven, so this works for numbers up to
 * 99.
 */
const phone = (number: number) => `138000000${String(number).padStart(2, '0')}`;

/**
 * Staff come before the personal account. The first of them is the user of the development token,
 * so the order matters.
 */
function seedAccounts(): Account[] {
  const staff = staffSeeds
    .filter(person => person.account)
    .map(person => ({ id: userId(person.number), phone: phone(person.number), displayName: person.name, avatarUrl: '' }));
  return [...staff, { id: personalSeed.userId, phone: personalSeed.phone, displayName: personalSeed.name, avatarUrl: '' }];
}

/**
 * The first team is dated 420 days back and the second 220. The company has to stay first, as the
 * departments, the employees and the development token refer to that position.
 */
function seedTeams(): Team[] {
  const profile = { logoUrl: '', industryCategoryIds: ['food-tea'], publicLibraryEnabled: true };
  return [
    ...teamSeeds.map((team, index) => ({ ...team, ...profile, createdAt: officeTime(420 - index * 200) })),
    { ...blankTeam, id: personalSeed.teamId, name: personalSeed.name, createdAt: officeTime(3), personal: true },
  ];
}

/**
 * Builds three groups: the staff of the company, a few of them again as members of the studio, and
 * the owner of the personal team. The second group gives some accounts a choice of teams at
 * sign-in.
 */
function seedMembers(): Member[] {
  const [company, studio] = teamSeeds;
  const staff = staffSeeds.flatMap(({ account, number, name }): Member[] => {
    if (!account) return [];
    // Marks other than owner and administrator, such as `disabled`, don't name a role, so these
    // people become plain members.
    const role = account.mark === 'owner' || account.mark === 'admin' ? account.mark : 'member';
    const member = toMembership({ id: userId(number), displayName: name }, company.id, role);
    // Made-up usage that varies by person yet stays the same on each start: number 12 gives 444 %
    // 400 = 44. It stays below 400 and so within a member's quota of 500.
    const quota = { dailyCreditQuota: role === 'member' ? 500 : null, consumedCredits: (number * 37) % 400 };
    return [{ ...member, ...quota, ...(account.mark === 'disabled' && { status: 'disabled' as const }) }];
  });
  const guests = staffSeeds.filter(({ name }) => ['林晓', '叶知秋', '宋雨桐'].includes(name));
  const second = guests.map(({ number, name }) =>
    toMembership({ id: userId(number), displayName: name }, studio.id, name === '叶知秋' ? 'owner' : 'member'),
  );
  const personal = toMembership({ id: personalSeed.userId, displayName: personalSeed.name }, personalSeed.teamId, 'owner');
  return [...staff, ...second, personal];
}

function seedDepartments(): TeamDepartment[] {
  return departmentSeeds.map(({ id, name, parent, duty }) => {
    // Members are kept as user ids, so staff without an account can't be listed, and those who
    // have resigned are left out.
    const people = staffSeeds.filter(person => person.department === name && person.account && person.employmentStatus !== 'resigned');
    return {
      id,
      teamId: teamSeeds[0].id,
      name,
      duty,
      parentId: departmentSeeds.find(entry => entry.name === parent)?.id ?? null,
      memberUserIds: people.map(person => userId(person.number)),
      managerUserIds: people.slice(0, 1).map(person => userId(person.number)),
    };
  });
}

/**
 * Unlike the accounts, the archive includes staff who can't sign in and those who have resigned.
 * Numbers that leave 4 when divided by 9, such as 4, 13 and 22, get an alias made from the last
 * character of their name.
 */
function seedEmployees(): Employee[] {
  return staffSeeds.map(({ number, name, position, department, level, employmentStatus, hiredAt, account }) => ({
    id: `employee-${number}`,
    teamId: teamSeeds[0].id,
    realName: name,
    aliasName: number % 9 === 4 ? `小${name.slice(-1)}` : '',
    employeeNo: `QL${String(number).padStart(4, '0')}`,
    positionName: position,
    departmentId: departmentSeeds.find(entry => entry.name === department)?.id ?? null,
    jobLevel: level,
    avatarUrl: '',
    employmentStatus: employmentStatus as EmploymentStatus,
    userId: account && userId(number),
    phone: phone(number),
    hiredAt,
  }));
}
