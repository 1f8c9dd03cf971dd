import type { AmbassadorCustomer, AmbassadorMemberKind, AmbassadorMemberRow } from '../../../../common/api/ambassador';
import { officeTime } from '../../officeTime';

export interface StoredAmbassador extends AmbassadorMemberRow {
  level: string;
  /** Absent for agents, who are not in the team. */
  userId?: string;
  /** The ambassador who recruited this one; `kind` says whether as member or agent. */
  parentId?: string;
  kind?: AmbassadorMemberKind;
  membersMayPromote?: boolean;
}
export type StoredCustomer = AmbassadorCustomer & { ambassadorId: string };

const ownerId = 'ambassador-owner';

const recruits: [AmbassadorMemberKind, name: string, registered: number, paid: number, yuan: number, remark?: string][] = [
  ['members', '唐心怡', 18, 6, 23_880, '电商同行'],
  ['members', '马小军', 9, 3, 8_940],
  ['members', '黄丽娟', 2, 0, 0],
  ['agents', '赵启明', 42, 15, 86_700, '宁波渠道'],
  ['agents', '孙海燕', 17, 5, 19_900],
];

export function seedAmbassadors(userIdOf: (name: string) => string | undefined): StoredAmbassador[] {
  const owner = { id: ownerId, name: '林晓', userId: userIdOf('林晓'), level: 'gold', status: 'active', createdAt: officeTime(200) };
  // `index * 23` spaces the offsets given to `officeTime`: 40, 63, 86 and so on. Nobody paid means
  // disabled. Floor and ceil split an odd count without losing one: 15 paid gives 7 recharge and 8
  // plan customers.
  const others = recruits.map(([kind, name, registeredCount, paid, yuan, remark], index) => ({
    id: `ambassador-${index + 1}`,
    parentId: ownerId,
    kind,
    name,
    userId: userIdOf(name),
    remark,
    level: 'V1',
    status: paid ? 'active' : 'disabled',
    createdAt: officeTime(40 + index * 23),
    registeredCount,
    paidCustomerCount: paid,
    rechargeCustomerCount: Math.floor(paid / 2),
    planCustomerCount: Math.ceil(paid / 2),
    totalPaidAmountCents: yuan * 100,
  }));
  return [owner, ...others];
}

/**
 * An empty team name makes the customer `personal` below; otherwise it is an `enterprise`.
 */
const customers: [team: string, contact: string, days: number, yuan: number][] = [
  ['云栖茶舍', '沈清和', 0, 2_250],
  ['', '顾念', 3, 0],
  ['安吉白茶合作社', '钱卫东', 12, 7_400],
  ['半山咖啡', '陶然', 24, 6_000],
  ['清河坊糕点', '金桂芳', 45, 6_000],
];

export const seedCustomers = (): StoredCustomer[] =>
  customers.map(([enterpriseName, contactName, days, yuan], index) => ({
    id: `customer-${index + 1}`,
    ambassadorId: ownerId,
    enterpriseName,
    contactName,
    subjectType: enterpriseName ? 'enterprise' : 'personal',
    createdAt: officeTime(days),
    paidAmountCents: yuan * 100,
  }));
