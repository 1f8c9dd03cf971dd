/*
 * Serves promotion codes, customers, recruits and statistics to ambassadors, and the switch that
 * lets a whole team promote. Both groups of routes share one set of ambassador rows and one gate,
 * enter, which turns a call into an active ambassador with their recruits. The switch works by
 * changing the status of the recruits' rows, which the same gate tests when those recruits make
 * their own calls.
 */
import { toDataURL } from 'qrcode';
import { type AmbassadorCustomer, type AmbassadorStatistics, ambassadorTable } from '../../../../common/api/ambassador';
import { teamTable } from '../../../../common/api/team';
import { beijingDay } from '../../beijingDay';
import { company } from '../../company';
import { type Area, type Call, Refusal, type ServerKit } from '../../kit';
import { pageOf } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { type StoredAmbassador, type StoredCustomer, seedAmbassadors, seedCustomers } from './seed';

type SignedCall = Pick<Call, 'token'>;

/** Ambassadors with their promotion codes, customers, members and agents. */
export const ambassador: Area = kit => {
  const ambassadors = teamAmbassadors(kit);
  serveCenter(kit, ambassadors);
  serveMemberPermissions(kit, ambassadors);
};

function teamAmbassadors(kit: ServerKit) {
  const people = company(kit);
  // Seeds name people by display name, which is looked up within the team to get the user id.
  const rows = teamRecords<StoredAmbassador>(kit, 'ambassadors', '代理', {
    seed: team =>
      seedAmbassadors(name => people.members.find(member => member.enterpriseId === team.id && member.displayName === name)?.userId),
  });

  // Leaves me undefined for a caller without a row, so that getAmbassadorMe can answer them
  // instead of refusing.
  function ambassadorOf(call: SignedCall) {
    const { team, user } = people.caller(call);
    return { team, me: rows.all(team).find(row => row.userId === user.id) };
  }

  /** Refuses callers who are not active ambassadors. */
  function enter(call: SignedCall) {
    const { team, me } = ambassadorOf(call);
    if (me?.status !== 'active') throw new Refusal(403, '代理身份未开通或已停用', 'FORBIDDEN');
    // Direct recruits only, not the recruits of recruits. The rows are read at each call, so later
    // changes show.
    const recruits = (kind?: string) => rows.all(team).filter(row => row.parentId === me.id && (!kind || row.kind === kind));
    return { team, me, recruits };
  }

  return { rows, ambassadorOf, enter };
}
type Ambassadors = ReturnType<typeof teamAmbassadors>;

const isGold = (row: StoredAmbassador) => row.level === 'gold';

function serveCenter(kit: ServerKit, { rows, ambassadorOf, enter }: Ambassadors) {
  const customers = teamRecords<StoredCustomer>(kit, 'ambassador-customers', '客户', { seed: seedCustomers });

  // The month is compared with the start of the day's text, so an empty one matches every
  // customer.
  function customersOf(call: SignedCall, month = '') {
    const { team, me } = enter(call);
    return customers.all(team).filter(row => row.ambassadorId === me.id && beijingDay(Date.parse(row.createdAt)).startsWith(month));
  }

  kit.serve(teamTable, {
    getAmbassadorMe(call) {
      const { me } = ambassadorOf(call);
      // A disabled ambassador is still described here, with that status; only a caller without a
      // row gets undefined.
      return { ambassador: me && { level: me.level, status: me.status, canInviteCustomers: true, canInviteAgents: isGold(me) } };
    },
  });

  kit.serve(ambassadorTable, {
    async getPromotionCode(call) {
      const { me } = enter(call);
      const { kind = 'general' } = call.filters;
      if (kind === 'agent-invite' && !isGold(me)) throw new Refusal(403, '当前等级不能邀请代理', 'FORBIDDEN');
      const address = `${kit.origin()}/?${new URLSearchParams({ ambassador: me.id, kind })}`;
      return { code: { imageDataUrl: await toDataURL(address, { width: 378, margin: 2 }) } };
    },
    // Without a month in the filters, both parts cover all customers and are equal.
    getStatistics: call => ({ month: statisticsOf(customersOf(call, call.filters.month)), total: statisticsOf(customersOf(call)) }),
    listCustomers: call => toListPage(customersOf(call, call.filters.month), call),
    listMembers: call => toListPage(enter(call).recruits(call.filters.kind), call),
    updateMember(call) {
      const { team, recruits } = enter(call);
      // Searches the caller's own recruits, not the whole team, so somebody else's recruit looks
      // the same as an unknown id.
      if (!recruits().some(row => row.id === call.params.id)) throw new Refusal(404, '成员不存在', 'NOT_FOUND');
      // A remark that is left out is stored as an empty text and replaces the old one.
      const { remark, status } = call.body ?? {};
      if (status !== 'active' && status !== 'disabled') throw new Refusal(400, '状态不正确', 'INVALID');
      return { member: rows.change(team, call.params.id, { remark: String(remark ?? '').trim(), status }) };
    },
  });
}

/** A gold ambassador switches promotion on or off for all members of the team at once. */
function serveMemberPermissions(kit: ServerKit, { rows, enter }: Ambassadors) {
  function enterAsGold(call: SignedCall) {
    const { team, me, recruits } = enter(call);
    if (!isGold(me)) throw new Refusal(403, '仅金牌代理可以设置成员推广权限', 'FORBIDDEN');
    return { team, me, members: recruits('members') };
  }

  kit.serve(teamTable, {
    // The field is missing until the switch is first used, which counts as off.
    getMemberAmbassadorPermissionStatus: call => ({ enabled: enterAsGold(call).me.membersMayPromote === true }),
    updateMemberAmbassadorPermissions(call) {
      const { team, me, members } = enterAsGold(call);
      // Anything but a literal true switches promotion off, including a missing body.
      const enabled = call.body?.enabled === true;
      const status = enabled ? 'active' : 'disabled';
      // Rows that already have the wanted status are neither written nor counted.
      const changed = members.filter(row => row.status !== status);
      for (const row of changed) rows.change(team, row.id, { status });

      // Covers the whole team, not just the caller's recruits, so that nobody who already has a
      // row, including the caller, gets a second one.
      const known = new Set(rows.all(team).map(row => row.userId));
      // Switching off creates no rows, because enabled is part of the condition.
      const newcomers = company(kit).members.filter(
        member => enabled && member.enterpriseId === team.id && member.status === 'active' && !known.has(member.userId),
      );
      const createdAt = new Date().toISOString();
      for (const { userId, displayName } of newcomers)
        rows.add(team, { userId, name: displayName, parentId: me.id, kind: 'members', level: 'V1', status, createdAt });

      // Kept apart from the recruits' status, since updateMember can change a single recruit
      // without moving the switch.
      rows.change(team, me.id, { membersMayPromote: enabled });
      // With one recruit disabled, two active and two people without a row, switching on gives
      // createdCount 2, enabledCount 1 and disabledUpdatedCount 0.
      return {
        enabled,
        createdCount: newcomers.length,
        enabledCount: enabled ? changed.length : 0,
        disabledUpdatedCount: enabled ? 0 : changed.length,
      };
    },
  });
}

function toListPage<Item>(all: Item[], call: Pick<Call, 'query'>) {
  const { items, pagination } = pageOf(all, call);
  return { items, hasMore: pagination.hasMore };
}

/**
 * Customers who paid 0, 500 and 1500 cents give 3 registered, 2 paid and 2000 cents; an empty list
 * gives zeros.
 */
const statisticsOf = (customers: AmbassadorCustomer[]): AmbassadorStatistics => ({
  registeredCount: customers.length,
  paidCustomerCount: customers.filter(customer => customer.paidAmountCents > 0).length,
  paidAmountCents: customers.reduce((cents, customer) => cents + customer.paidAmountCents, 0),
});
