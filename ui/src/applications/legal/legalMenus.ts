/*
 * Defines the navigation entries of the legal application once, derives the grantable menus from
 * them, and decides whether a user may open a given entry.
 */
import type { LegalMenuKey } from '../../../../common/api/legal';
import { type AppAccess, CopyrightIcon, FileIcon, type MenuOption, ReviewIcon, ScalesIcon, SettingsIcon } from '../../kit';

export interface LegalMenuEntry {
  key: LegalMenuKey | 'settings';
  label: string;
  hint: string;
  icon: typeof FileIcon;
}

/** The pages of the application in the order of its navigation. */
export const legalMenuEntries: readonly LegalMenuEntry[] = [
  { key: 'contract-review', label: 'AI 审合同', hint: '识别合同双方，按我方立场审查风险', icon: ReviewIcon },
  { key: 'contracts', label: '合同台账', hint: '合同的录入、履行和到期提醒', icon: FileIcon },
  { key: 'intellectual-properties', label: '产权台账', hint: '商标、专利、软件著作权与作品', icon: CopyrightIcon },
  { key: 'litigations', label: '诉讼台账', hint: '案件进展、代理律师与回款', icon: ScalesIcon },
  { key: 'settings', label: '应用设置', hint: '使用成员与菜单权限', icon: SettingsIcon },
];

/** The menus that a manager can grant. */
export const legalMenuOptions: MenuOption[] = legalMenuEntries
  .filter(({ key }) => key !== 'settings')
  .map(({ key, label, hint }) => ({ key, label, hint }));

/**
 * A manager opens every entry. For anyone else `settings` is refused before the granted keys are
 * consulted, so it stays closed even if `menuKeys` contains it; other entries need their key in
 * that list.
 */
export const opensLegalMenu = ({ key }: { key: string }, { manageable, menuKeys }: AppAccess): boolean =>
  manageable || (key !== 'settings' && menuKeys.includes(key));
