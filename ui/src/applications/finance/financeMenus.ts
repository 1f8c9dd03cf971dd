import type { FinanceMenuKey } from '../../../../common/api/finance';
import { EditIcon, ListIcon, PrepaidIcon, ReceiptIcon, ReportIcon, SettingsIcon, WalletIcon } from '../../kit';

export interface FinanceMenuItem {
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
      { key: 'advancepayment', label: '预收预付款', hint: '提前收付的款项与核销', icon: PrepaidIcon },
    ],
  },
  { title: '应用配置', items: [{ key: 'settings', label: '基础设置', hint: '公司、账户、科目、往来企业与权限', icon: SettingsIcon }] },
];
