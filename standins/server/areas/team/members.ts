/*
 * Answers requests about a team's members: the searchable list, changes to a member, counts per
 * role, and codes for invitations and WeChat binding. Records come from the shared `people` store,
 * and `toMember` gives them their API form with synchronised departments added. An update passes
 * `checkNickname` and `checkPermissions` before the record is touched, so a refused request
 * changes nothing. Codes are returned as text or as a QR picture that leads to the operator page,
 * where `drawInvites` lists the valid invites.
 */
import { toDataURL } from 'qrcode';
import { type MemberPatch, teamTable } from '../../../../common/api/team';
import { beijingDay } from '../../beijingDay';
import { type Caller, type Company, company } from '../../company';
import { html, Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { directorySync } from '../wecom/sync';
import { teamManager } from './teamManager';

/** Members with their roles and quotas, and the codes for joining the team and for binding WeChat. */
export function serveMembers(kit: ServerKit) {
  const people = company(kit);
  kit.operator.section('团队邀请码', () => drawInvites(people), { live: true });
  // The QR picture holds a link to the operator page. For an invite the anchor is `invite-` plus
  // the code, the same id that `drawInvites` gives the table row, so scanning leads to that row;
  // the two must change together.
  const codeImage = async (anchor: string) => ({
    imageDataUrl: await toDataURL(`${kit.origin()}/operator#${anchor}`, { margin: 1, width: 320 }),
  });

  // The team is part of the match, so a user of another team is answered as not found.
  function findMember(caller: Caller, userId: string) {
    const member = people.members.find(entry => entry.enterpriseId === caller.team.id && entry.userId === userId);
    if (!member) throw new Refusal(404, '成员不存在', 'NOT_FOUND');
    return member;
  }

  const wecom = directorySync(kit);
  /** Synchronised members belong to departments of WeCom, which are kept apart from the team's own. */
  function toMember(member: (typeof people.members)[number]) {
    const known = people.toMember(member);
    const { departments, members } = wecom.of({ id: member.enterpriseId });
    const places = members.filter(({ systemUserId }) => systemUserId === member.userId);
    // A department counts only if a single place matches both its connection and its id. Comparing
    // ids alone could mix up two connections that use the same number.
    const synced = departments.filter(({ connectionId, wecomDepartmentId }) =>
      places.some(place => place.connectionId === connectionId && place.departmentIds.includes(wecomDepartmentId)),
    );
    return { ...known, departmentNames: [...known.departmentNames, ...synced.map(({ name }) => name)] };
  }

  kit.serve(teamTable, {
    listMembers(call) {
      const caller = people.caller(call);
      // Converted before the search, so that the text can also match the names of synchronised
      // departments.
      const all = people.members.filter(member => member.enterpriseId === caller.team.id).map(toMember);
      const members = all.filter(member => matches(call.filters.search, member.displayName, member.loginPhone, ...member.departmentNames));
      // Without a `page` filter the whole result is returned and `pagination` is absent.
      if (!call.filters.page) return { members };
      const { items, pagination } = pageOf(members, call);
      return { members: items, pagination };
    },

    updateMember(call) {
      const caller = people.caller(call);
      const member = findMember(caller, call.params.userId);
      const { displayName, role, status, dailyCreditQuota, dailyVideoCreditQuota } = call.body ?? {};
      // The nickname has a check of its own because members may change theirs, while a quota in
      // the same request still fails the second check.
      checkNickname(caller, member, displayName);
      checkPermissions(caller, member, { role, status, dailyCreditQuota, dailyVideoCreditQuota });
      // A blank nickname turns into undefined and is filtered out below, so the stored one stays.
      // A null quota is not undefined and is written.
      const changes = { displayName: displayName?.trim() || undefined, role, status, dailyCreditQuota, dailyVideoCreditQuota };
      Object.assign(member, Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined)));
      // Either status clears the old reason, including a renewed `disabled`.
      if (status) member.disabledReason = undefined;
      kit.records.save();
      return { member: toMember(member) };
    },

    listRoles(call) {
      const { team } = people.caller(call);
      // Counts members whatever their status, so disabled ones are included.
      const count = (role: string) => people.members.filter(member => member.enterpriseId === team.id && member.role === role).length;
      const roles = [
        { id: 'owner', name: '团队负责人', memberCount: count('owner') },
        { id: 'admin', name: '团队管理员', memberCount: count('admin') },
        { id: 'member', name: '团队成员', memberCount: count('member') },
      ];
      return { roles, permissionKeys: [] };
    },

    createInvite(call) {
      const { team } = teamManager(kit, call);
      const { role = 'member', expiresInDays = 7 } = call.body ?? {};
      return { invite: { code: people.addInvite(team.id, role, expiresInDays) } };
    },
    createInviteMiniProgramCode(call) {
      teamManager(kit, call);
      return codeImage(`invite-${call.params.code}`);
    },
    createMemberBindingCode(call) {
      // The lookup comes first, so that no binding code is made for a user outside the team.
      const { userId } = findMember(teamManager(kit, call), call.params.userId);
      return { bindingCode: { code: `bind-${userId}` } };
    },
    createMemberBindingMiniProgramCode(call) {
      teamManager(kit, call);
      // A code from `createMemberBindingCode` already has its `bind-` prefix and serves as the
      // anchor unchanged, whereas invite codes get their prefix added.
      return codeImage(call.params.code);
    },
  });
}

/** The product shows an invite only as a picture to scan; whoever types the code finds it here. */
function drawInvites({ validInvites, teamOf }: Company) {
  const rows = validInvites().map(
    ({ code, teamId, expiresAt }) =>
      html`<tr id="invite-${code}"><td><code>${code}</code></td><td>${teamOf(teamId)?.name}</td><td>${beijingDay(expiresAt)}</td></tr>`,
  );
  if (rows.length === 0) return html`<p class="soft">没有有效的邀请码。负责人和管理员在团队成员页按 邀请成员 就会生成一个。</p>`;
  return html`<table><tr><th>邀请码</th><th>团队</th><th>有效期至</th></tr>${rows}</table>`;
}

const onlyManagers = '只有团队负责人和管理员可以修改成员';

/** Everybody may change their own nickname; managers also that of others, except the owner's. */
function checkNickname(caller: Caller, member: Caller['member'], displayName?: string) {
  // An absent nickname needs no right, so a request for quotas alone passes here. The caller's own
  // account is let through before the role test, which is why owners can rename themselves.
  if (displayName === undefined || member.userId === caller.user.id) return;
  if (!caller.isManager) throw new Refusal(403, onlyManagers, 'FORBIDDEN');
  if (member.role === 'owner') throw new Refusal(403, '不能修改团队负责人', 'FORBIDDEN');
}

/** Managers change the role, status and quotas of others, never the owner's or their own. */
function checkPermissions(caller: Caller, member: Caller['member'], patch: Omit<MemberPatch, 'displayName'>) {
  // `updateMember` passes all four keys even if nothing was sent, so the values are tested and not
  // the keys. Null counts as a change.
  if (Object.values(patch).every(value => value === undefined)) return;
  if (!caller.isManager) throw new Refusal(403, onlyManagers, 'FORBIDDEN');
  if (member.role === 'owner') throw new Refusal(403, '不能修改团队负责人', 'FORBIDDEN');
  if (member.userId === caller.user.id) throw new Refusal(403, '不能修改自己的角色、额度或状态', 'FORBIDDEN');
  // These defaults only let absent fields pass the tests below; `updateMember` doesn't write them.
  const { role = 'member', status = 'active', dailyCreditQuota, dailyVideoCreditQuota } = patch;
  // `owner` is not among the accepted roles, so nobody can be made an owner this way.
  if (!['admin', 'member'].includes(role) || !['active', 'disabled'].includes(status))
    throw new Refusal(400, '角色或状态不正确', 'INVALID');
  // A null or absent quota is tested as 0 and passes; -1, 1.5 and 2 ** 53 are refused.
  if ([dailyCreditQuota ?? 0, dailyVideoCreditQuota ?? 0].some(quota => !Number.isSafeInteger(quota) || quota < 0))
    throw new Refusal(400, '额度数值过大或不正确', 'INVALID_QUOTA');
}
