import type { AccountSubject, BookkeepingEntryType, FinanceAccount, FinanceCompany, FinancePartner } from '../../../../common/api/finance';
import { beijingDay } from '../../beijingDay';

export const companySeeds: FinanceCompany[] = [
  { id: 1, code: 'C001', parentCode: '', name: '杭州青岚茶业有限公司', type: 'company', taxNo: '91330106MA2QL0001X' },
  { id: 2, code: 'C002', parentCode: 'C001', name: '杭州青岚门店管理有限公司', type: 'department_company', taxNo: '91330108MA2QL0002Y' },
];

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

/** What every other team starts with. */
export const firstCompany = (name = '默认公司'): FinanceCompany => ({ id: 1, code: 'C001', parentCode: '', name, type: 'company' });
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

const subject = (code: string, name: string, direction = '', parentCode = '') => ({ code, name, direction, parentCode });

export const subjectSeeds: AccountSubject[] = [
  subject('6001', '主营业务收入'),
  subject('600101', '线上销售收入', '', '6001'),
  subject('600102', '门店销售收入', '', '6001'),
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

export const partnerSeeds: FinancePartner[] = [
  { id: 1, name: '天猫平台', type: 'platform_company' },
  { id: 2, name: '杭州梅家坞茶叶专业合作社', type: 'purchase_supplier' },
  { id: 3, name: '苏州锦礼包装制品有限公司', type: 'purchase_supplier' },
  { id: 4, name: '浙江顺捷冷链物流有限公司', type: 'service_supplier' },
  { id: 5, name: '杭州湖滨商业管理有限公司', type: 'service_supplier' },
  { id: 6, name: '西子大酒店', type: 'customer' },
];

/** The last weeks of business: days ago, kind, yuan, account, subject, partner, what for. */
const lines: [number, BookkeepingEntryType, number, number, string, string, string][] = [
  [1, 'income', 38260.5, 2, '600101', '天猫平台', '旗舰店周结算'],
  [1, 'expense', 126, 3, '660202', '', '门店打印纸'],
  [2, 'expense', 5200, 1, '660101', '天猫平台', '直通车充值'],
  [3, 'receivable', 46800, 1, '600102', '西子大酒店', '中秋礼盒 120 套，月底结算'],
  [5, 'expense', 3860.4, 1, '660102', '浙江顺捷冷链物流有限公司', '上半月冷链运费'],
  [6, 'payable', 26500, 1, '640102', '苏州锦礼包装制品有限公司', '礼盒包装尾款'],
  [8, 'income', 41875.2, 2, '600101', '天猫平台', '旗舰店周结算'],
  [9, 'advance_payment', 100000, 1, '640101', '杭州梅家坞茶叶专业合作社', '明前龙井预付款'],
  [12, 'income', 15320, 3, '600102', '', '西湖店现金收入'],
  [15, 'income', 36018.9, 2, '600101', '天猫平台', '旗舰店周结算'],
  [18, 'expense', 36000, 1, '660201', '杭州湖滨商业管理有限公司', '西湖店房租'],
  [21, 'advance_receipt', 20000, 1, '600102', '西子大酒店', '年会用茶定金'],
  [26, 'expense', 86000, 1, '640101', '杭州梅家坞茶叶专业合作社', '明前龙井首批货款'],
  [33, 'income', 268000, 1, '600102', '西子大酒店', '上季度茶叶采购'],
  [48, 'expense', 36000, 1, '660201', '杭州湖滨商业管理有限公司', '西湖店房租'],
];

export const entrySeeds = () =>
  lines.map(([daysAgo, entryType, amount, accountId, subjectCode, counterpartyName, summary]) => {
    const time = Date.now() - daysAgo * 86_400_000;
    return {
      entryType,
      fen: Math.round(amount * 100),
      entryDate: beijingDay(time),
      createdAt: new Date(time).toISOString(),
      companyId: accountId === 3 ? 2 : 1,
      accountId,
      subjectCode,
      counterpartyName,
      summary,
      dueDate: entryType === 'receivable' || entryType === 'payable' ? beijingDay(time + 30 * 86_400_000) : '',
    };
  });
