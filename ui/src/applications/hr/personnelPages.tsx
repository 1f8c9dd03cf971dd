import type { ReactNode } from 'react';
import type { HrMenuKey } from '../../../../common/api/hr';
import { PersonnelSettingsPage } from './PersonnelSettingsPage';
import type { AttendanceTab, PerformanceTab } from './personnelModules';

export interface TabChoice<Tab> {
  activeTab: Tab;
  onTabChange(tab: Tab): void;
}

/** What the workspace hands to a page. Pages never ask for the member's rights themselves. */
export interface PersonnelPageContext {
  enterpriseId: string;
  /** The member manages the whole application. */
  manageable: boolean;
  /** The member manages the application, or was granted this menu. */
  manages(menu: HrMenuKey): boolean;
  attendance: TabChoice<AttendanceTab>;
  performance: TabChoice<PerformanceTab>;
  payroll: TabChoice<string>;
  /** The tabs 员工档案 and 员工分类, which the records page shows in its own header. */
  recordsNavigation: ReactNode;
  onExitEntry(): void;
}

/** The page of each route, one line each. */
export const personnelPages: Record<string, ((frame: PersonnelPageContext) => ReactNode) | undefined> = {
  'personnel/settings': () => <PersonnelSettingsPage />,
};
