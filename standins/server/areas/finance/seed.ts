/*
 * Supplies the starting archives and books of the finance area. The archive rows are constants
 * whose ids, codes and names the table of business lines refers to. seedLedger turns each line
 * into an entry in the book that its type belongs to, and a settled line also into a journal entry
 * and a settlement that joins the two. Days are counted back from today, so the data stays recent
 * whenever it is built.
 */
import type { AccountSubject, BookkeepingEntryType, FinanceAccount, FinanceCompany, FinancePartner } from '../../../../common/api/finance';
import { beijingDay, beijingMoment } from '../../beijingDay';
import { teamSeeds, tradePartners } from '../../companySeed';
import { ownProfile, shopsProfile } from '../archive/seed';
import { blankEntry, type Entry, isIncoming, type Settlement, type Source, sourceOf } from './entries';

/**
 * The partner names come from a shared seed. Entries carry a counterparty by name, so the same
 * constants serve the partner archive and the lines below.
 */
const { teaGrower, packagingMaker, carrier, landlord, hotel, supermarket } = tradePartners;
/**
 * One number fills both fields, so the credit code and the tax number cannot drift apart.
 */
const registered = ({ unifiedSocialCreditCode }: { unifiedSocialCreditCode: string }) => ({
  unifiedSocialCreditCode,
  taxNo: unifiedSocialCreditCode,
});

/**
 * The second company hangs under the first through parentCode, which holds a code and not an id.
 */
export const companySeeds: FinanceCompany[] = [
  {
    id: 1,
    code: 'C001',
    parentCode: '',
    name: teamSeeds[0].name,
    type: 'company',
    ...registered(ownProfile),
    contact: '谢慧敏',
    phone: ownProfile.contactPhone,
    address: ownProfile.registeredAddress,
  },
  {
    id: 2,
    code: 'C002',
    parentCode: 'C001',
    name: shopsProfile.name,
    type: 'department_company',
    ...registered(shopsProfile),
    contact: '马小军',
  },
];

/**
 * The lines below refer to these ids. Account 3 belongs to company 2, and seedLedger repeats that
 * link as a fixed rule, so a change here needs the same change there.
 */
export const accountSeeds: FinanceAccount[] = [
  {
    id: 1,
    name: '招行基本户',
    type: 'bank',
    bankType: 'cmb',
    bankName: '招商银行',
    accountNo: '571908866610901',
    companyId: 1,
    currency: 'CNY',
  },
  {
    id: 2,
    name: '支付宝企业账户',
    type: 'alipay',
    bankType: 'alipay',
    bankName: '支付宝',
    accountNo: '2088602199887314',
    companyId: 1,
    currency: 'CNY',
  },
  { id: 3, name: '门店备用金', type: 'cash', bankType: '', bankName: '', accountNo: '', companyId: 2, currency: 'CNY' },
];

/** The initial company of every other team. */
export const firstCompany = (name = '默认公司'): FinanceCompany => ({ id: 1, code: 'C001', parentCode: '', name, type: 'company' });
/**
 * Returns a new object on each call. Its companyId of 1 matches the id that firstCompany gives.
 */
export const firstAccount = (): FinanceAccount => ({
  id: 1,
  name: '默认账户',
  type: 'bank',
  bankType: '',
  bankName: '',
  accountNo: '',
  companyId: 1,
  currency: 'CNY',
});

/**
 * An empty parentCode marks a top-level subject. Only the receivable and payable subjects set a
 * direction.
 */
const subject = (code: string, name: string, direction = '', parentCode = '') => ({ code, name, direction, parentCode });

/**
 * Ids follow the position in the list, so a row inserted in the middle renumbers those after it.
 * The seeded entries are not affected, as they refer to subjects by code.
 */
export const subjectSeeds: AccountSubject[] = [
  subject('6001', '主营业务收入'),
  subject('600101', '线上销售收入', '', '6001'),
  subject('600102', '门店销售收入', '', '6001'),
  subject('600103', '渠道销售收入', '', '6001'),
  subject('6401', '主营业务成本'),
  subject('640101', '茶叶采购成本', '', '6401'),
  subject('640102', '包材成本', '', '6401'),
  subject('6601', '销售费用'),
  subject('660101', '推广费', '', '6601'),
  subject('660102', '快递物流费', '', '6601'),
  subject('6602', '管理费用'),
  subject('660201', '房租物业费', '', '6602'),
  subject('660202', '办公费', '', '6602'),
  subject('1122', '应收账款', 'receivable'),
  subject('2202', '应付账款', 'payable'),
].map((entry, index) => ({ id: index + 1, ...entry }));

/**
 * The names must equal those in the lines below, including the platform's, which is written out in
 * both places. Suppliers also get bank details through payee, while the two customers have only a
 * tax number.
 */
export const partnerSeeds: FinancePartner[] = [
  { id: 1, name: '天猫平台', type: 'platform_company' },
  { id: 2, name: teaGrower, type: 'purchase_supplier', ...payee(teaGrower, '93330106MA2MJ0301K', '201000100000301') },
  { id: 3, name: packagingMaker, type: 'purchase_supplier', ...payee(packagingMaker, '91320506MA2JL0302P', '512900100000302') },
  { id: 4, name: carrier, type: 'service_supplier', ...payee(carrier, '91330110MA2SJ0303R', '571900100000303') },
  { id: 5, name: landlord, type: 'service_supplier', ...payee(landlord, '91330102MA2HB0304T', '571900100000304') },
  { id: 6, name: hotel, type: 'customer', taxNo: '91330102MA2XZ0311W' },
  { id: 7, name: supermarket, type: 'customer', taxNo: '91330105MA2WJ0312C' },
];

/**
 * This has to stay a function declaration. partnerSeeds calls it while the module loads, before
 * this point, and a const arrow function would throw there.
 */
function payee(bankName: string, taxNo: string, bankAccount: string) {
  return { bankName, taxNo, bankAccount };
}

/**
 * Amounts are in yuan and become fen only in seedLedger. The optional last part gives the day and
 * amount of one settlement, which may cover less than the whole line.
 */
type Line = [
  daysAgo: number,
  type: BookkeepingEntryType,
  yuan: number,
  accountId: number,
  subjectCode: string,
  partner: string,
  summary: string,
  settled?: [daysAgo: number, yuan: number],
];

/**
 * The last weeks of business, oldest first. The amounts owed for goods match the supply chain's seeded orders, and the cash matches the
 * stores' floats.
 */
const lines: Line[] = [
  [62, 'receivable', 268000, 1, '600103', hotel, '上季度茶叶货款', [33, 268000]],
  [48, 'expense', 36000, 1, '660201', landlord, '西湖店房租'],
  [34, 'payable', 27468, 1, '640101', teaGrower, '龙井毛茶 60 千克', [30, 15000]],
  [25, 'payable', 4981.04, 1, '640102', packagingMaker, '马口铁茶罐到货 1160 个'],
  [21, 'advance_receipt', 20000, 1, '600103', hotel, '年会用茶定金'],
  [18, 'expense', 36000, 1, '660201', landlord, '西湖店房租'],
  [15, 'income', 36018.9, 2, '600101', '天猫平台', '旗舰店周结算'],
  [13, 'income', 3200, 3, '600102', '', '滨江店现金收入'],
  [12, 'income', 12120, 3, '600102', '', '西湖店现金收入'],
  [9, 'advance_payment', 100000, 1, '640101', teaGrower, '明前龙井预付款'],
  [8, 'income', 41875.2, 2, '600101', '天猫平台', '旗舰店周结算'],
  [6, 'receivable', 9984, 1, '600103', hotel, '明前龙井 78 罐'],
  [5, 'expense', 3860.4, 1, '660102', carrier, '冷链运费'],
  [3, 'receivable', 4740, 1, '600103', supermarket, '九曲红梅 60 罐'],
  [2, 'expense', 5200, 1, '660101', '天猫平台', '推广账户充值'],
  [1, 'payable', 2408.9, 1, '640101', teaGrower, '金桂干花 8.5 千克'],
  [1, 'expense', 126, 3, '660202', '', '西湖店打印纸'],
  [1, 'income', 38260.5, 2, '600101', '天猫平台', '旗舰店周结算'],
];

/** The seeded entries by source, and the settlements that link documents to the journal. */
export function seedLedger() {
  // The collections are created on each call, so two ledgers never share entries. Each book counts
  // its own ids from 1, which means an id is unique only together with its book.
  const entries: Record<Source, Entry[]> = { journal: [], accrual: [], advance: [] };
  const settlements: Settlement[] = [];

  // Stores one line and returns the stored object itself, not a copy. The loop below relies on
  // this when it adds the settlement fields afterwards.
  function add([daysAgo, entryType, yuan, accountId, subjectCode, counterpartyName, summary]: Line, minute: number): Entry {
    const rows = entries[sourceOf(entryType)];
    // The line's index becomes the minute, so lines of the same day get distinct times in table
    // order. The 18 lines run from 10:10 to 10:27, and the scheme holds up to 50 lines, the last
    // at 10:59.
    const createdAt = beijingMoment(-daysAgo, `10:${10 + minute}`);
    // Accruals fall due 45 days after booking. The line from 62 days ago was due 17 days ago, and
    // the one from 6 days ago is due in 39 days. Other entries get an empty due date.
    const dueDate = sourceOf(entryType) === 'accrual' ? beijingDay(beijingMoment(45 - daysAgo, '10:00')) : '';
    const fields = { entryType, accountId, subjectCode, counterpartyName, summary, createdAt, dueDate };
    // The id is worked out before the row is inserted, so the first entry gets 1. Rounding is
    // needed because a decimal such as 4981.04 has no exact binary form. Entries on account 3
    // belong to company 2, and all others to company 1.
    rows.unshift({
      ...blankEntry,
      ...fields,
      id: rows.length + 1,
      fen: Math.round(yuan * 100),
      entryDate: beijingDay(createdAt),
      companyId: accountId === 3 ? 2 : 1,
    });
    return rows[0];
  }

  for (const [index, line] of lines.entries()) {
    const document = add(line, index);
    const [, type, , accountId, subjectCode, partner, summary, settled] = line;
    if (!settled) continue;
    // The settlement's money is an ordinary journal entry, coming in or going out according to the
    // document's type. It shares the line's index, and so its minute, but falls on the settlement
    // day.
    const cash = add(
      [settled[0], isIncoming(type) ? 'income' : 'expense', settled[1], accountId, subjectCode, partner, `核销：${summary}`],
      index,
    );
    const id = settlements.length + 1;
    // The ids tie both sides together: the cash entry names the settlement, and the settlement
    // names the cash entry as journalId.
    Object.assign(cash, { settlementId: id, entrySource: 'settlement' });
    // The tea delivery of 27468 yuan with 15000 paid gets a settledFen of 1,500,000, which leaves
    // 12468 yuan owed.
    document.settledFen = cash.fen;
    // The source type is fixed, so only receivable and payable lines may carry a settlement in the
    // table.
    settlements.push({
      id,
      sourceType: 'accrual',
      sourceId: document.id,
      journalId: cash.id,
      fen: cash.fen,
      settleDate: cash.entryDate,
      accountId,
      remark: '',
    });
  }
  return { entries, settlements };
}
