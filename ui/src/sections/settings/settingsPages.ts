/*
 * Defines which settings pages exist, in what order, and who sees them. Each entry joins a
 * navigation item with the component to render and an optional rule on the viewer's rights. The
 * rules are plain functions of the viewer, so they can be evaluated again whenever the rights
 * change.
 */
import type { ComponentType } from 'react';
import type { Rights } from '../../host/root';
import { ApplicationsIcon, type CenterNavEntry, InfoIcon, ListIcon, ReceiptIcon } from '../../kit';
import { AboutSection } from './AboutSection';
import { AiApplicationManagementSection } from './applications/AiApplicationManagementSection';
import { CodeManagementSection, mayManageCode } from './code/CodeManagementSection';
import { RemoteDevicesPage } from './devices/RemoteDevicesPage';
import { EnterpriseInfoSection } from './EnterpriseInfoSection';
import { CodeIcon, ComputerIcon, TeamIcon } from './icons';
import { DesktopMenuSettings } from './menu/DesktopMenuSettings';
import { UsageLedgerSection } from './UsageLedgerSection';

interface SettingsPage extends CenterNavEntry {
  /**
   * One props type for all pages lets them be rendered alike. A component that needs no props,
   * such as `DesktopMenuSettings`, fits it too.
   */
  Page: ComponentType<{ autoCheckUpdateRequest: number }>;
  /** Absent: everybody sees the page. */
  isVisibleTo?(viewer: Rights & { desktop: boolean }): boolean;
}

/** The settings pages in navigation order. Links refer to a page by its `value`. */
export const settingsPages: SettingsPage[] = [
  {
    value: 'enterprise',
    label: '企业信息',
    icon: TeamIcon,
    Page: EnterpriseInfoSection,
    // Both conditions count: an administrator with `personal` set does not see this page.
    isVisibleTo: ({ admin, personal }) => admin && !personal,
  },
  { value: 'ledger', label: '算力明细', icon: ReceiptIcon, Page: UsageLedgerSection, isVisibleTo: ({ admin }) => admin },
  { value: 'remote', label: '设备管理', icon: ComputerIcon, Page: RemoteDevicesPage, isVisibleTo: ({ desktop }) => desktop },
  {
    value: 'code',
    label: '编程管理',
    icon: CodeIcon,
    Page: CodeManagementSection,
    // There are two ways in. Those who may manage code see the page with or without the desktop
    // app; others need the desktop app and an effective mode other than 'disabled'. Missing access
    // data counts as 'disabled', so a viewer whose rights lack `codeAccess` is not let in by the
    // second way.
    isVisibleTo: viewer => mayManageCode(viewer) || (viewer.desktop && (viewer.codeAccess?.effectiveMode ?? 'disabled') !== 'disabled'),
  },
  { value: 'desktop-menu', label: '菜单管理', icon: ListIcon, Page: DesktopMenuSettings, isVisibleTo: ({ admin }) => admin },
  {
    value: 'enterprise-ai-applications',
    label: 'AI 应用管理',
    icon: ApplicationsIcon,
    Page: AiApplicationManagementSection,
    isVisibleTo: ({ admin }) => admin,
  },
  { value: 'about', label: '关于栖梧AI', icon: InfoIcon, Page: AboutSection },
];
