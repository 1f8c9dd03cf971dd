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
  Page: ComponentType<{ autoCheckUpdateRequest: number }>;
  /** Who sees it; without it, everybody. */
  opens?(viewer: Rights & { desktop: boolean }): boolean;
}

/** The pages of the settings in their order: one file and one line each. `value` is what links name. */
export const settingsPages: SettingsPage[] = [
  {
    value: 'enterprise',
    label: '企业信息',
    icon: TeamIcon,
    Page: EnterpriseInfoSection,
    opens: ({ admin, personal }) => admin && !personal,
  },
  { value: 'ledger', label: '算力明细', icon: ReceiptIcon, Page: UsageLedgerSection, opens: ({ admin }) => admin },
  { value: 'remote', label: '设备管理', icon: ComputerIcon, Page: RemoteDevicesPage, opens: ({ desktop }) => desktop },
  {
    value: 'code',
    label: '编程管理',
    icon: CodeIcon,
    Page: CodeManagementSection,
    opens: viewer => mayManageCode(viewer) || (viewer.desktop && (viewer.codeAccess?.effectiveMode ?? 'disabled') !== 'disabled'),
  },
  { value: 'desktop-menu', label: '菜单管理', icon: ListIcon, Page: DesktopMenuSettings, opens: ({ admin }) => admin },
  {
    value: 'enterprise-ai-applications',
    label: 'AI 应用管理',
    icon: ApplicationsIcon,
    Page: AiApplicationManagementSection,
    opens: ({ admin }) => admin,
  },
  { value: 'about', label: '关于栖梧AI', icon: InfoIcon, Page: AboutSection },
];
