import type { AssetMenuKey } from '../../../../common/api/assets';
import { type MenuOption, NewEntryIcon, ReturnIcon, SettingsIcon, TableIcon } from '../../kit';

/** The pages of the application in the order of its navigation. */
export const assetMenuEntries = [
  { key: 'intake', label: '录资产', hint: '逐件录入资产，照片可由 AI 识别', icon: NewEntryIcon },
  { key: 'ledger', label: '资产台账', hint: '查找、分配和导出全部资产', icon: TableIcon },
  { key: 'requests', label: '资产申请', hint: '审批成员提交的归还申请', icon: ReturnIcon },
  { key: 'settings', label: '应用设置', hint: '资产类别与使用成员', icon: SettingsIcon },
] as const satisfies { key: AssetMenuKey | 'settings'; label: string; hint: string; icon: typeof TableIcon }[];

/** The menus that a manager can grant. */
export const assetMenuOptions: MenuOption[] = assetMenuEntries
  .filter(({ key }) => key !== 'settings')
  .map(({ key, label, hint }) => ({ key, label, hint }));
