/*
 * Resolves what a member may do in the HR application, hands the modules to the frame and renders
 * the page for the current route. The route is owned by the caller and is changed here through
 * onNavigate, while the chosen attendance, performance and payroll tabs are state held above the
 * frame. That state goes both to the header tabs and to the page context, so the two agree. Pages
 * are looked up by route and receive what they need in one context object.
 */
import { useState } from 'react';
import { type HrMenuKey, hrMenuKeys } from '../../../../common/api/hr';
import { type EnterpriseSession, enterpriseApi } from '../../api';
import {
  type AppAccess,
  AppFrame,
  EmptyState,
  failingWith,
  isTeamAdmin,
  NoAccessState,
  TabStrip,
  useAppAccess,
  useLatest,
} from '../../kit';
import { EmployeeArchiveDrawerProvider } from './archives/detail/EmployeeArchiveDrawer';
import {
  type AttendanceTab,
  attendanceTabs,
  effectivePerformanceTab,
  moduleOfRoute,
  type PerformanceTab,
  type PersonnelModule,
  personnelModules,
  recordsTabs,
  recruitmentTabs,
  visiblePerformanceTabs,
} from './personnelModules';
import { type PersonnelPageContext, personnelPages } from './personnelPages';

export interface PersonnelWorkspaceProps {
  session: EnterpriseSession;
  route: string;
  onNavigate(route: string): void;
}

type TabChoices = Pick<PersonnelPageContext, 'attendance' | 'performance' | 'payroll'>;
type ModuleProps = PersonnelWorkspaceProps & { module: PersonnelModule; tabs: TabChoices };

/**
 * Administrators start with every menu key, so checks that look only at menuKeys pass for them
 * too.
 */
const adminAccess: AppAccess = { allowed: true, manageable: true, menuKeys: [...hrMenuKeys] };

/**
 * Without access the menu keys are emptied, whatever the answer lists, so that code checking only
 * the keys opens nothing. The error handler is the second argument of then, so it deals with a
 * failed request and not with an error in the mapping.
 */
const readAccess = () =>
  enterpriseApi
    .getHrMemberAccess()
    .then(
      ({ access }) => ({ allowed: access.allowed, manageable: !!access.manageable, menuKeys: access.allowed ? access.menuKeys : [] }),
      failingWith('人事管理权限加载失败'),
    );

/**
 * The ids passed in are keys that the frame received from this same list, which is what the
 * assertion relies on. An unknown id would give undefined and fail at its first use.
 */
const moduleById = (id: string) => personnelModules.find(module => module.id === id)!;

/** The HR application: navigation of the modules that the member may use, and the page of the current route. */
export function PersonnelWorkspace(props: PersonnelWorkspaceProps) {
  const admin = isTeamAdmin(props.session);
  const openRoute = useLatest(props.route);
  // Kept here because pages are remounted when the route changes; state inside a page would fall
  // back to its first tab.
  const tabs: TabChoices = {
    attendance: useTabChoice<AttendanceTab>('overview'),
    performance: useTabChoice<PerformanceTab>('cycles'),
    payroll: useTabChoice('formula-management'),
  };
  return (
    <AppFrame
      // The rights are read again when the member's role changes.
      key={String(admin)}
      data-personnel-workspace-shell=""
      name="人事管理"
      navigationLabel="人事功能"
      access={readAccess}
      startAccess={admin ? adminAccess : undefined}
      selected={moduleOfRoute(props.route)?.id ?? ''}
      onSelect={id => props.onNavigate(moduleById(id).route)}
      modules={personnelModules.map(module => ({
        key: module.id,
        label: module.label,
        hint: module.description,
        icon: module.Icon,
        page: () => <RoutedPage {...props} module={module} tabs={tabs} openRoute={openRoute} />,
      }))}
      headerActions={({ key }, access, leave) => headerTabs({ ...props, module: moduleById(key), tabs }, access, leave)}
      refusal={<NoAccessState title="当前暂无人事管理权限" description="请联系团队管理员开通录档案、员工档案、薪资管理或成本管理权限。" />}
    />
  );
}

function useTabChoice<Id>(start: Id) {
  const [activeTab, onTabChange] = useState(start);
  return { activeTab, onTabChange };
}

/** The requested route if it belongs to the shown module; otherwise that module's default route. */
const shownRoute = ({ route, module }: ModuleProps) => (moduleOfRoute(route) === module ? route : module.route);

/** `openRoute` is also up to date while the page stays mounted behind another module. */
function RoutedPage({ openRoute, ...props }: ModuleProps & { openRoute: { readonly current: string } }) {
  const { session, onNavigate, module, tabs } = props;
  const { manageable, menuKeys } = useAppAccess();
  // While another module is open, this resolves to the default route of the page's own module, so
  // a page in the background doesn't try to show a foreign route.
  const route = shownRoute(props);
  const page = personnelPages[route];
  // A route that has no page yet gets a placeholder with the module's icon and name.
  if (!page)
    return <EmptyState icon={<module.Icon />} title={module.label} description="正在迁移现有业务数据与操作" sx={{ minHeight: 360 }} />;

  // A manager passes for every menu; anyone else needs the key itself. With only 'records'
  // granted, manages('records') is true and any other menu is false.
  const manages = (menu: HrMenuKey) => manageable || menuKeys.includes(menu);
  // The first granted module in navigation order, used as the way out for members who can't open
  // the records.
  const firstOpen = personnelModules.find(({ id }) => menuKeys.includes(id));
  // The performance entry has to follow the spread of tabs, since it replaces the stored tab with
  // one that is valid for the member's rights.
  const context: PersonnelPageContext = {
    ...tabs,
    enterpriseId: session.enterpriseId,
    manageable,
    manages,
    performance: { ...tabs.performance, activeTab: effectivePerformanceTab(tabs.performance.activeTab, manageable) },
    recordsNavigation: (
      <TabStrip
        data-personnel-workspace-header-tabs="records"
        label="档案管理功能"
        tabs={byRoute(recordsTabs)}
        value={route}
        onChange={onNavigate}
      />
    ),
    // Leads back to the records if the member may use them or has no other module, otherwise to
    // the first granted module.
    onExitEntry() {
      // A save may end after the user has opened another module, whose unsaved edits would be lost.
      if (openRoute.current === props.route) onNavigate(manages('records') || !firstOpen ? 'personnel/records' : firstOpen.route);
    },
  };
  // Each route and each team starts with a fresh page, so that no open form is carried over.
  return <EmployeeArchiveDrawerProvider key={`${session.enterpriseId} ${route}`}>{page(context)}</EmployeeArchiveDrawerProvider>;
}

/**
 * Called as a plain function and not rendered as a component, so it must not use hooks. Each
 * change is passed to leave as a callback instead of being run at once, which lets the frame
 * decide when the current page is left.
 */
function headerTabs(props: ModuleProps, { manageable }: AppAccess, leave: (go: () => void) => void) {
  const { module, tabs, onNavigate } = props;
  switch (module.id) {
    case 'recruitment':
      return (
        <TabStrip
          data-personnel-workspace-header-tabs="recruitment"
          label="招聘管理功能"
          tabs={byRoute(recruitmentTabs)}
          value={shownRoute(props)}
          onChange={route => leave(() => onNavigate(route))}
        />
      );
    case 'attendance':
      return (
        <TabStrip
          data-personnel-workspace-header-tabs="attendance"
          label="考勤管理功能"
          tabs={attendanceTabs}
          value={tabs.attendance.activeTab}
          onChange={tab => leave(() => tabs.attendance.onTabChange(tab))}
        />
      );
    // The stored tab goes through the same function as in the page context; otherwise the strip
    // could mark a different tab from the one shown.
    case 'performance':
      return (
        <TabStrip
          data-personnel-workspace-header-tabs="performance"
          label="绩效管理功能"
          tabs={visiblePerformanceTabs(manageable)}
          value={effectivePerformanceTab(tabs.performance.activeTab, manageable)}
          onChange={tab => leave(() => tabs.performance.onTabChange(tab))}
        />
      );
    // The remaining modules have no tabs in the header. Those of the records travel in the page
    // context instead.
    default:
      return undefined;
  }
}

/**
 * The route doubles as the tab id, so the value that a strip reports on a change can be navigated
 * to directly.
 */
const byRoute = (tabs: readonly { route: string; label: string }[]) => tabs.map(({ route, label }) => ({ id: route, label }));
