/*
 * Builds the starting ledger from the members' consumed credits, so that the entries agree with
 * the counters on the members. Charges are negative and the top-up positive, as a balance is the
 * plain sum of amounts.
 */
import type { UserLedgerEntry } from '../../common/api/wallet';
import type { Caller } from './company';
import { officeTime } from './officeTime';

export type StoredLedgerEntry = UserLedgerEntry & { amount: number; refunded?: boolean };

const usages = [
  ['梧宝', '对话与资料检索'],
  ['AI 生图', '新品海报 2 张'],
  ['AI编程', '修改“门店巡检”'],
  ['法务合规', '合同审查'],
  ['AI浏览器', '整理竞品价格'],
  ['财务管理', '票据识别'],
  ['人事管理', '简历解析'],
];

/** The seeded company's last weeks: a top-up, and for each member two charges that add up to what they have consumed. */
export function seedLedger(members: Caller['member'][]): StoredLedgerEntry[] {
  // The second charge is the remainder, so rounding loses nothing: 101 consumed gives 61 and 40.
  const charges = members.flatMap(({ userId, displayName, consumedCredits }, index) => {
    const first = Math.round(consumedCredits * 0.6);
    return [first, consumedCredits - first].map((credits, turn): StoredLedgerEntry => {
      const [applicationName, usageItem] = usages[(index + turn * 3) % usages.length];
      return {
        id: `charge-${userId}-${turn}`,
        type: 'consume',
        amount: -credits,
        createdAt: officeTime(turn === 0 ? index % 9 : 9 + index, index),
        applicationName,
        usageItem,
        operatorUserId: userId,
        operatorDisplayName: displayName,
      };
    });
  });
  const topUp = { id: 'top-up', type: 'recharge', amount: 20_000, createdAt: officeTime(6), displayReason: '对公转账' };
  // Drops zero charges, such as both for a member who consumed nothing. With no members, only the
  // top-up remains, without an operator name.
  return [...charges.filter(({ amount }) => amount < 0), { ...topUp, operatorDisplayName: members[0]?.displayName }];
}
