import { AmbassadorIcon, ApplicationsIcon, ChatIcon, DeveloperIcon, MembersIcon, ScheduleIcon, SettingsIcon, WalletIcon } from '../kit';
import { type NavIconType, navIconForKey } from './menu/navIcons';
import type { SectionId } from './places';
import type { Rights } from './root';

/** The props of a section's page, which is the default export of `sections/<folder>/<id>.section.tsx`. */
export interface SectionProps {
  /** The section being shown; two sections can share a page. */
  section: SectionId;
  /** False for a kept-alive page while another section is shown. */
  shown: boolean;
}

export interface Section {
  id: SectionId;
  label: string;
  icon: NavIconType;
  /** Not in the team's menu: at the foot of the sidebar, or reached only by links. */
  unlisted?: 'foot' | 'linked';
  /** The section whose page renders this one; that page stays mounted once opened. */
  keptAs?: SectionId;
  /** Shown while its code loads. */
  loading?: string;
  /** Who may open it; everybody by default. */
  opens?(rights: Rights): boolean;
}

/** Whether the user can give themselves and others the Code right, which the platform allows the team. */
export const canAssignCode = ({ manager, codeAccess }: Rights) => manager && (codeAccess?.enterpriseMaxMode ?? 'disabled') !== 'disabled';

/** Everything that the window can show, in the sidebar's default order. */
export const sections: readonly Section[] = [
  { id: 'wubao', label: '梧宝', icon: ChatIcon, keptAs: 'wubao' },
  {
    id: 'code',
    label: 'AI编程',
    icon: navIconForKey('code')!,
    keptAs: 'code',
    loading: '正在加载 Code',
    opens: rights => (rights.codeAccess?.effectiveMode ?? 'disabled') !== 'disabled' || canAssignCode(rights),
  },
  { id: 'browser', label: 'AI浏览器', icon: navIconForKey('public')!, keptAs: 'browser', loading: '正在加载浏览器' },
  { id: 'automation', label: '自动化', icon: navIconForKey('bolt')!, keptAs: 'browser', unlisted: 'linked' },
  { id: 'apps', label: 'AI应用', icon: ApplicationsIcon, keptAs: 'apps', loading: '正在加载应用' },
  { id: 'tasks', label: '定时任务', icon: ScheduleIcon },
  { id: 'library', label: '资料库', icon: navIconForKey('folder')! },
  { id: 'members', label: '团队成员', icon: MembersIcon, opens: ({ admin, personal }) => admin && !personal },
  { id: 'settings', label: '设置', icon: SettingsIcon, loading: '正在加载设置' },
  {
    id: 'developer',
    label: '开发者中心',
    icon: DeveloperIcon,
    unlisted: 'foot',
    loading: '正在加载开发者中心',
    opens: ({ manager, codeAccess }) => manager && codeAccess?.saasSharingEnabled === true,
  },
  {
    id: 'ambassador',
    label: '代理中心',
    icon: AmbassadorIcon,
    unlisted: 'linked',
    loading: '正在加载代理中心',
    opens: ({ ambassadorActive }) => ambassadorActive,
  },
  { id: 'wallet', label: '我的钱包', icon: WalletIcon, unlisted: 'linked', loading: '正在加载我的钱包' },
];

/** The entries in every team's menu, in their default order. */
export const builtinSections = sections.filter(section => !section.unlisted);
export const findSection = (id: string): Section | undefined => sections.find(section => section.id === id);
export const isSectionOpen = (section: Section, rights: Rights): boolean => section.opens?.(rights) ?? true;
