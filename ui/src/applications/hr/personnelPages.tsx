/*
 * Maps each personnel route to a function that builds its page from one context object. The
 * workspace fills the context with rights, tab choices and callbacks, and an entry picks from it
 * what its page takes. Archive entry, records, tags and payroll ask manages() for the right to
 * their own menu, whereas recruitment, attendance and performance need the right to the whole
 * application. An unknown route gives undefined, which the caller has to handle before calling.
 */
import type { ReactNode } from 'react';
import type { HrMenuKey } from '../../../../common/api/hr';
import { EmployeeTagPage } from './archives/EmployeeTagPage';
import { ArchiveEntryPage, PersonnelRecordsPage } from './archives/PersonnelRecordsPage';
import { AttendanceManagementPage } from './attendance/AttendanceManagementPage';
import { PersonnelSettingsPage } from './PersonnelSettingsPage';
import { LabourCostReportPage } from './pay/LabourCostReportPage';
import { PayrollPage } from './pay/PayrollPage';
import { PerformancePage } from './performance/PerformancePage';
import type { AttendanceTab, PerformanceTab } from './personnelModules';
import { RecruitmentJobsPage } from './recruitment/jobs/RecruitmentJobsPage';
import { RecruitmentProgressPage } from './recruitment/progress/RecruitmentProgressPage';
import { RecruitmentEmailResumesPage } from './recruitment/resumes/RecruitmentEmailResumesPage';
import { RecruitmentResumesPage } from './recruitment/resumes/RecruitmentResumesPage';
import { RecruitmentSettingsPage } from './recruitment/settings/RecruitmentSettingsPage';

/**
 * The choice of a tab is held outside the page, so a page shows activeTab and reports a wish to
 * change through onTabChange.
 */
interface TabChoice<Tab> {
  activeTab: Tab;
  onTabChange(tab: Tab): void;
}

/** What the workspace passes to a page. Pages don't load the member's rights themselves. */
export interface PersonnelPageContext {
  enterpriseId: string;
  /** The member manages the whole application. */
  manageable: boolean;
  /** The member manages the application, or was granted this menu. */
  manages(menu: HrMenuKey): boolean;
  /**
   * The map hands the attendance page activeTab alone, so switching its tab is up to whoever fills
   * the context. The same holds for performance.
   */
  attendance: TabChoice<AttendanceTab>;
  performance: TabChoice<PerformanceTab>;
  /**
   * Spread whole into the payroll page, which thus gets onTabChange as well; a property added to
   * TabChoice would reach it too. Its tabs are plain strings, so the compiler doesn't check their
   * names here.
   */
  payroll: TabChoice<string>;
  /** The tabs 员工档案 and 员工分类, which the records page shows in its own header. */
  recordsNavigation: ReactNode;
  /**
   * Goes to the archive entry page, which has no other way in this map to tell the workspace that
   * the member leaves it.
   */
  onExitEntry(): void;
}

/** The page of each route, one line each. */
export const personnelPages: Record<string, ((frame: PersonnelPageContext) => ReactNode) | undefined> = {
  'personnel/archive-entry': frame => <ArchiveEntryPage canManage={frame.manages('archive-entry')} onExitEntry={frame.onExitEntry} />,
  'personnel/records': frame => <PersonnelRecordsPage canManage={frame.manages('records')} navigation={frame.recordsNavigation} />,
  'personnel/tags': frame => <EmployeeTagPage canManage={frame.manages('records')} navigation={frame.recordsNavigation} />,
  'personnel/recruitment/jobs': frame => <RecruitmentJobsPage canManage={frame.manageable} />,
  'personnel/recruitment/resumes': frame => <RecruitmentResumesPage canManage={frame.manageable} />,
  'personnel/recruitment/email-resumes': frame => <RecruitmentEmailResumesPage canManage={frame.manageable} />,
  'personnel/recruitment/progress': frame => <RecruitmentProgressPage canManage={frame.manageable} />,
  'personnel/recruitment/settings': frame => <RecruitmentSettingsPage canManage={frame.manageable} />,
  'personnel/attendance': frame => <AttendanceManagementPage canManage={frame.manageable} activeTab={frame.attendance.activeTab} />,
  'personnel/performance': frame => <PerformancePage canManage={frame.manageable} activeTab={frame.performance.activeTab} />,
  'personnel/payroll': frame => <PayrollPage canManage={frame.manages('payroll')} {...frame.payroll} />,
  'personnel/costs': () => <LabourCostReportPage />,
  'personnel/settings': () => <PersonnelSettingsPage />,
};
