import type { ComponentType } from 'react';
import { type NavIconType, navIconForKey } from '../host/menu/navIcons';
import { onDemand } from '../host/onDemand';
import type { AppRootValue } from '../host/root';
import { AmbassadorIcon, ApplicationsIcon, ChatIcon, DeveloperIcon, MembersIcon, ScheduleIcon, SettingsIcon } from '../kit';

export interface SectionProps {
  /** The section that is meant: two of them can share a page. */
  section: string;
  /** Pages that stay alive are also there while another section is shown. */
  shown: boolean;
}

export interface Section {
  id: string;
  label: string;
  icon: NavIconType;
  /** Not among the entries that every team has in its menu. */
  unlisted?: boolean;
  page?: ComponentType<SectionProps>;
  /** Stands in the section until it has a page: what will be there. */
  coming?: string;
  /** The page stays alive once opened, in the container of this name. */
  keptAs?: 'wubao' | 'code' | 'browser';
  /** Who may enter; without it, everybody. */
  opens?(root: Pick<AppRootValue, 'admin' | 'manager' | 'personal' | 'codeAccess' | 'ambassadorActive'>): boolean;
}

const browserPage = onDemand<SectionProps>(() => import('../sections/browser/BrowserPage'), '正在加载浏览器');

/** Everything that the window can show. A page that is written later gets its line here, and nothing else changes. */
export const sections: readonly Section[] = [
  { id: 'wubao', label: '梧宝', icon: ChatIcon, keptAs: 'wubao', coming: '你将在这里和梧宝对话，把工作交给它去做。' },
  {
    id: 'code',
    label: 'AI编程',
    icon: navIconForKey('code')!,
    keptAs: 'code',
    opens: ({ codeAccess }) => codeAccess !== undefined && codeAccess.effectiveMode !== 'disabled',
    coming: '你将在这里用一句话创建应用，边看预览边修改。',
  },
  { id: 'browser', label: 'AI浏览器', icon: navIconForKey('public')!, keptAs: 'browser', page: browserPage },
  { id: 'automation', label: '自动化', icon: navIconForKey('bolt')!, keptAs: 'browser', page: browserPage, unlisted: true },
  {
    id: 'apps',
    label: 'AI应用',
    icon: ApplicationsIcon,
    page: onDemand(() => import('../sections/apps/ApplicationsPage'), '正在加载应用'),
  },
  { id: 'tasks', label: '定时任务', icon: ScheduleIcon, coming: '你将在这里安排梧宝按时完成的任务，并查看每次结果。' },
  { id: 'library', label: '资料库', icon: navIconForKey('folder')!, coming: '你将在这里整理梧宝可以引用的文件和资料。' },
  {
    id: 'members',
    label: '团队成员',
    icon: MembersIcon,
    opens: ({ admin, personal }) => admin && !personal,
    coming: '你将在这里邀请成员，管理部门、角色和额度。',
  },
  { id: 'settings', label: '设置', icon: SettingsIcon, page: onDemand(() => import('../sections/settings/SettingsPage'), '正在加载设置') },
  {
    id: 'developer',
    label: '开发者中心',
    icon: DeveloperIcon,
    unlisted: true,
    opens: ({ manager, codeAccess }) => manager && codeAccess?.saasSharingEnabled === true,
    coming: '你将在这里发布应用，查看审核进度和使用情况。',
  },
  {
    id: 'ambassador',
    label: '代理中心',
    icon: AmbassadorIcon,
    unlisted: true,
    opens: ({ ambassadorActive }) => ambassadorActive,
    coming: '你将在这里查看推广进展和收益。',
  },
];

/** The entries that every team has in its menu, in their first order. */
export const builtinSections = sections.filter(section => !section.unlisted);
export const findSection = (id: string): Section | undefined => sections.find(section => section.id === id);
