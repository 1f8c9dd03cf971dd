/*
 * Keeps the current path of the finance application in state and gives AppFrame one module for
 * each menu item and settings tab. A click in the menu or a page's own navigate call changes the
 * path; its first part selects the module, and its query is passed on through the route. AppFrame
 * loads the member's access and asks mayOpenFinanceKey which modules may be opened. Each page is
 * wrapped in an ErrorBoundary, so a crash leaves the menu usable.
 */
import { lazy, type ReactNode, useState } from 'react';
import type { FinanceMenuKey } from '../../../../common/api/finance';
import { financeAccessApi } from '../../api';
import { AppFrame, type AppModule, NoPermissionNotice, SettingsIcon } from '../../kit';
import { ErrorBoundary } from './ErrorBoundary';
import { financeMenuGroups, financeSettingsTabs, mayOpenFinanceKey } from './financeMenus';
import { QuickEntryPage } from './QuickEntryPage';

/**
 * React's lazy expects a module with a default export, so each import is wrapped to present its
 * named component as one. The code of such a page is loaded when it is first rendered.
 */
const DashboardPage = lazy(async () => ({ default: (await import('./reports/DashboardPage')).DashboardPage }));
const FundJournalPage = lazy(async () => ({ default: (await import('./reports/FundJournalPage')).FundJournalPage }));
const ReportPage = lazy(async () => ({ default: (await import('./reports/ReportPage')).ReportPage }));
const AccrualRecordPage = lazy(async () => ({ default: (await import('./documents/AccrualRecordPage')).AccrualRecordPage }));
const AdvancePaymentPage = lazy(async () => ({ default: (await import('./documents/AdvancePaymentPage')).AdvancePaymentPage }));
const SettingsPage = lazy(async () => ({ default: (await import('./archives/SettingsPage')).SettingsPage }));
const ArchivePage = lazy(async () => ({ default: (await import('./archives/SettingsPage')).ArchivePage }));

interface Route {
  query: URLSearchParams;
  /** Takes a path such as `/journal?startDate=…`. */
  navigate(path: string): void;
}

/**
 * The Record type demands a page for each FinanceMenuKey, so a key added to the shared API type
 * does not compile until it has one here.
 */
const pages: Record<FinanceMenuKey, (route: Route) => ReactNode> = {
  quickentry: () => <QuickEntryPage />,
  dashboard: ({ navigate }) => <DashboardPage onNavigate={navigate} />,
  journal: ({ query }) => <FundJournalPage query={query} />,
  report: ({ navigate }) => <ReportPage onNavigate={navigate} />,
  receivablepayable: () => <AccrualRecordPage mode="all" />,
  receivable: () => <AccrualRecordPage mode="receivable" />,
  payable: () => <AccrualRecordPage mode="payable" />,
  advancepayment: () => <AdvancePaymentPage />,
  advancereceipt: () => <AdvancePaymentPage mode="receipt" />,
  advancepaymentout: () => <AdvancePaymentPage mode="payment" />,
  partner: () => <ArchivePage name="partner" />,
  company: () => <ArchivePage name="company" />,
  account: () => <ArchivePage name="account" />,
  accountsubject: () => <ArchivePage name="accountsubject" />,
  permission: () => <ArchivePage name="permission" />,
  settings: () => <SettingsPage />,
};

/**
 * Settings tabs are modules of their own, reachable by path, but marked unlisted because they are
 * no items of the menu.
 */
const entries: (Omit<AppModule, 'page'> & { key: FinanceMenuKey })[] = [
  ...financeMenuGroups.flatMap(({ title, items }) => items.map(item => ({ ...item, group: title }))),
  ...financeSettingsTabs.map(tab => ({ ...tab, icon: SettingsIcon, unlisted: true })),
];

/** The finance application. It opens on the first page that the member may use, and falls back to it from a forbidden one. */
export function FinanceApp({ appName = '财务管理' }: { appName?: string }) {
  const [path, navigate] = useState('/');
  // For `/journal?startDate=2025-03-01` the key is `journal` and the query `startDate=2025-03-01`.
  // The initial `/` gives an empty key, which matches no entry, and an undefined query, which
  // becomes empty search parameters.
  const [key, query] = path.slice(1).split('?');
  const route = { query: new URLSearchParams(query), navigate };
  return (
    <AppFrame
      data-application-workspace=""
      name={appName}
      access={() => financeAccessApi.getAccess()}
      accessFreshMs={60_000}
      modules={entries.map(entry => ({ ...entry, page: () => <ErrorBoundary>{pages[entry.key](route)}</ErrorBoundary> }))}
      opens={({ key }, { allowed, manageable, menuKeys = [] }) => allowed && mayOpenFinanceKey(key, menuKeys, manageable)}
      selected={key}
      onSelect={key => navigate(`/${key}`)}
      refusal={<NoPermissionNotice text="你还没有财务管理的使用权限，请联系团队管理员在「设置 - 账号权限」中添加你为使用成员。" />}
    />
  );
}
