/*
 * Decides who may use Code and who may publish, and serves the endpoints to view and change this.
 * Grants are stored per team; `of` combines a member's role and grant into the access that clients
 * see, and the `require` checks read that same result. Managers change access through `grant`,
 * which enforces the limits before it stores anything.
 */
import { type CodeMode, type MemberCodeAccess, teamTable } from '../../../../common/api/team';
import { type Caller, company } from '../../company';
import { staffSeeds, teamSeeds } from '../../companySeed';
import { Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';

type Member = Caller['member'];
interface Grant {
  id: string;
  userId: string;
  mode: CodeMode;
  canPublish: boolean;
}

/**
 * The order matters: from least to most access, because `grant` allows the modes up to the
 * member's maximum by position.
 */
const modes: CodeMode[] = ['disabled', 'standard', 'full'];
/** In the seeded company the shop staff have no grant yet, the platform limits one of them, and some others have the standard mode. */
const notAdded = ['马小军', '黄丽娟', '梁宇', '曾晓梅'];
const grantedStandard = ['沈若溪', '韩东升', '陆建明', '邓志强', '魏晨'];
const limitedToStandard = 'user-22';

/** Taken from the seeded staff, not from the current members: people who join later get no grant. */
const seedGrants = (): Grant[] =>
  staffSeeds
    .filter(({ account, name }) => account && !notAdded.includes(name))
    .map(({ number, name, account }) => ({
      id: `grant-${number}`,
      userId: `user-${number}`,
      mode: grantedStandard.includes(name) ? 'standard' : 'full',
      canPublish: !!account && account.mark === 'admin',
    }));

/** Who may use AI programming, and in which mode. The owner always may. */
export function codeAccess(kit: ServerKit) {
  const people = company(kit);
  // Teams outside the seeds start without grants, so there just the owner has access at first.
  const grants = teamRecords<Grant>(kit, 'codeGrants', '授权', {
    start: ({ id }) => (teamSeeds.some(team => team.id === id) ? seedGrants() : []),
  });
  const grantOf = (member: Member) => grants.all({ id: member.enterpriseId }).find(({ userId }) => userId === member.userId);

  function of(member: Member): MemberCodeAccess {
    const { userId, enterpriseId, displayName, avatarUrl, role } = people.toMember(member);
    // The owner's access comes from the role, without a look at the grants. Anyone else without a
    // grant is `disabled` and can't publish.
    const { mode = 'disabled', canPublish = false } =
      role === 'owner' ? ({ mode: 'full', canPublish: true } as const) : (grantOf(member) ?? {});
    return {
      ...{ userId, enterpriseId, displayName, avatarUrl, role, canPublish },
      enterpriseGrantedMode: mode,
      effectiveMode: mode,
      platformMaxMode: userId === limitedToStandard ? 'standard' : 'full',
      enterpriseMaxMode: 'full',
      publishingEnabled: true,
      saasSharingEnabled: true,
      templatePublishingEnabled: true,
    };
  }

  return {
    of,
    // Refuses with a 403 by throwing, so a caller needs no return value to check.
    require(member: Member) {
      if (of(member).effectiveMode === 'disabled') throw new Refusal(403, '你还没有开通 Code，请联系团队管理员', 'CODE_ACCESS_DISABLED');
    },
    // Needs no look at the mode: `grant` stores no publishing right together with `disabled`, and
    // a member without a grant has none either.
    requirePublishing(member: Member) {
      if (!of(member).canPublish) throw new Refusal(403, '当前账号没有正式发布权限', 'CODE_PUBLISH_FORBIDDEN');
    },
    grant(member: Member, mode: CodeMode, canPublish: boolean) {
      // A grant for the owner would have no effect, since `of` doesn't read it.
      if (member.role === 'owner') throw new Refusal(403, '不能修改团队负责人的 Code 权限', 'FORBIDDEN');
      // With a maximum of `standard`, at index 1, the slice holds `disabled` and `standard`, so
      // `full` is refused. A missing or unknown mode isn't in the slice and is refused too.
      if (!modes.slice(0, modes.indexOf(of(member).platformMaxMode) + 1).includes(mode))
        throw new Refusal(400, '超出该成员的平台权限上限', 'MODE_NOT_ALLOWED');
      const team = { id: member.enterpriseId };
      // Turning a member's mode to `disabled` also takes away publishing, even if the request asks
      // to keep it.
      const fields = { userId: member.userId, mode, canPublish: canPublish && mode !== 'disabled' };
      // A first grant is added and then changed with the same fields, so new and existing grants
      // share one path.
      grants.change(team, (grantOf(member) ?? grants.add(team, fields)).id, fields);
    },
  };
}

export function serveCodeAccess(kit: ServerKit) {
  const people = company(kit);
  const access = codeAccess(kit);
  // Limits both the list and the update to active members of the manager's own team; the id of a
  // member elsewhere ends in a 404.
  const membersOf = ({ team }: Caller) =>
    people.members.filter(({ enterpriseId, status }) => enterpriseId === team.id && status === 'active');

  kit.serve(teamTable, {
    getCodeAccess: call => ({ access: access.of(people.caller(call).member) }),
    listMemberCodeAccess: call => ({ members: membersOf(people.manager(call)).map(access.of) }),
    updateMemberCodeAccess(call) {
      const member = membersOf(people.manager(call)).find(({ userId }) => userId === call.params.userId);
      if (!member) throw new Refusal(404, '成员不存在', 'NOT_FOUND');
      // Publishing must be asked for with a literal `true`. Leaving it out of a request withdraws
      // it, because the grant is replaced as a whole.
      access.grant(member, call.body?.mode, call.body?.canPublish === true);
      return { access: access.of(member) };
    },
  });
}
