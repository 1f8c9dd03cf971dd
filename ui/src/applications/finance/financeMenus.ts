/*
 * Defines the finance navigation, the pages under settings and the rule for who may open which
 * page. The menu keys and settings keys come from the common API module, which ties the entries
 * here to the keys used for permissions. `settingsPages` is both the source of the tab labels and
 * the test for whether a key is a settings page.
 */
import { type FinanceMenuKey, financeSettingsKeys } from '../../../../common/api/finance';
import { EditIcon, ListIcon, PrepaidIcon, ReceiptIcon, ReportIcon, SettingsIcon, WalletIcon } from '../../kit';
import { AdvancePaymentIcon, AdvanceReceiptIcon, PayableIcon, ReceivableIcon } from './icons';

interface FinanceMenuItem {
  key: FinanceMenuKey;
  label: string;
  hint: string;
  icon: typeof EditIcon;
}

/** The pages that the application's navigation offers and a manager can grant, in their order. */
export const financeMenuGroups: { title: string; items: FinanceMenuItem[] }[] = [
  {
    title: '日常记账',
    items: [
      { key: 'quickentry', label: '记一笔', hint: '键盘连续录入，凭证可由 AI 识别', icon: EditIcon },
      { key: 'journal', label: '记账记录', hint: '全部账目的查询与凭证', icon: ListIcon },
    ],
  },
  {
    title: '资金报表',
    items: [
      { key: 'dashboard', label: '账户余额', hint: '各银行账户的收支与结余', icon: WalletIcon },
      { key: 'report', label: '月度收支', hint: '按月汇总收入与支出', icon: ReportIcon },
    ],
  },
  {
    title: '往来款项',
    items: [
      { key: 'receivablepayable', label: '应收应付', hint: '未结清的应收与应付款', icon: ReceiptIcon },
      { key: 'receivable', label: '应收账款', hint: '别人欠我们的钱', icon: ReceivableIcon },
      { key: 'payable', label: '应付账款', hint: '我们欠别人的钱', icon: PayableIcon },
      { key: 'advancepayment', label: '预收预付款', hint: '提前收付的款项与核销', icon: PrepaidIcon },
      { key: 'advancereceipt', label: '预收款', hint: '先收了钱，还没交付', icon: AdvanceReceiptIcon },
      { key: 'advancepaymentout', label: '预付款', hint: '先付了钱，还没收到货', icon: AdvancePaymentIcon },
    ],
  },
  { title: '档案', items: [{ key: 'settings', label: '基础设置', hint: '公司、账户、科目、往来企业与权限', icon: SettingsIcon }] },
];

/**
 * The union follows `financeSettingsKeys`, so a key added there fails type checking until
 * `settingsPages` has an entry for it.
 */
export type SettingsKey = (typeof financeSettingsKeys)[number];

/** The pages under 基础设置. */
export const settingsPages: Record<SettingsKey, { title: string; description: string }> = {
  company: { title: '公司主体', description: '管理公司主体档案，支持上下级公司关系' },
  account: { title: '银行账户', description: '管理银行账户、现金、支付宝、微信等账户档案' },
  accountsubject: { title: '会计科目', description: '管理会计科目档案与上下级关系' },
  partner: { title: '往来企业', description: '管理客户、供应商等往来企业信息' },
  permission: { title: '账号权限', description: '添加可以使用财务应用的成员，并设置他们能看到哪些菜单' },
};
/**
 * The tab order is that of `financeSettingsKeys`, not the order of the entries in `settingsPages`.
 */
export const financeSettingsTabs = financeSettingsKeys.map(key => ({ key, label: settingsPages[key].title }));

/**
 * A manager may open everything, and anyone else needs the key itself or, for a settings page, the
 * `settings` menu. With `['settings']`, `partner` opens but `journal` does not; with
 * `['partner']`, `partner` opens but `account` does not.
 */
export function mayOpenFinanceKey(key: string, menuKeys: string[], manageable: boolean): boolean {
  // `Object.hasOwn` ignores inherited names, so a key such as `toString` does not count as a
  // settings page.
  return manageable || menuKeys.includes(key) || (Object.hasOwn(settingsPages, key) && menuKeys.includes('settings'));
}
