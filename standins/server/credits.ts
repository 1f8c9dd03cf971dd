import { type Caller, company } from './company';
import { type StoredLedgerEntry, seedLedger } from './creditsSeed';
import { Refusal, type ServerKit } from './kit';
import { teamRecords } from './teamRecords';

const firstGrant = 100_000;

/** What was paid for, as the usage ledger shows it. */
interface Usage {
  applicationName: string;
  usageItem: string;
}

/** The computing credits of each team. The balance is the sum of its ledger, and a member's quota limits what they spend. */
export function credits(kit: ServerKit) {
  const people = company(kit);
  const ledger = teamRecords<StoredLedgerEntry>(kit, 'credit-ledger', '算力记录', {
    start({ id }) {
      const createdAt = people.teamOf(id)?.createdAt ?? new Date().toISOString();
      return [{ id: 'first-grant', type: 'grant', amount: firstGrant, createdAt, displayTitle: '开通赠送' }];
    },
    seed: ({ id }) => seedLedger(people.members.filter(({ enterpriseId, status }) => enterpriseId === id && status === 'active')),
  });
  const balance = (team: { id: string }) => ledger.all(team).reduce((sum, entry) => sum + entry.amount, 0);

  /** Refuses with 402 if the team or the member can't pay this amount. */
  function check({ team, member }: Pick<Caller, 'team' | 'member'>, amount: number): void {
    if (amount > balance(team)) throw new Refusal(402, '团队算力不足，请联系管理员充值', 'INSUFFICIENT_CREDITS');
    if (member.dailyCreditQuota !== null && member.consumedCredits + amount > member.dailyCreditQuota)
      throw new Refusal(402, '今日算力额度不足，请联系管理员调整', 'INSUFFICIENT_CREDITS');
  }

  return {
    ledger,
    balance,
    check,

    /** Charges credits or refuses with 402. Returns the charge's id, for refunds. */
    charge({ team, user, member }: Caller, amount: number, usage: Usage): string {
      check({ team, member }, amount);
      member.consumedCredits += amount;
      const operator = { operatorUserId: user.id, operatorDisplayName: member.displayName };
      return ledger.add(team, { ...usage, ...operator, type: 'consume', amount: -amount, createdAt: new Date().toISOString() }).id;
    },

    /** Refunds a charge; repeated calls have no further effect. */
    refund(team: { id: string }, chargeId: string): void {
      const { id, amount, refunded, usageItem, ...charge } = ledger.find(team, chargeId);
      if (refunded) return;
      ledger.change(team, id, { refunded: true });
      const member = people.members.find(entry => entry.enterpriseId === team.id && entry.userId === charge.operatorUserId);
      if (member) member.consumedCredits = Math.max(0, member.consumedCredits + amount);
      const createdAt = new Date().toISOString();
      ledger.add(team, { ...charge, type: 'refund', amount: -amount, usageItem: `${usageItem}（失败退回）`, createdAt });
    },
  };
}
