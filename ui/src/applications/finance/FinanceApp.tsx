import type { ReactNode } from 'react';
import type { FinanceMenuKey } from '../../../../common/api/finance';
import { financeAccessApi } from '../../api';
import { AppFrame } from '../../kit';
import { financeMenuGroups } from './financeMenus';
import { QuickEntryPage } from './QuickEntryPage';

/** The pages of the books by their menu key; a menu without one is not offered. */
const pages: Partial<Record<FinanceMenuKey, () => ReactNode>> = {
  quickentry: () => <QuickEntryPage />,
};

const modules = financeMenuGroups.flatMap(({ title, items }) =>
  items.flatMap(({ key, ...item }) => {
    const page = pages[key];
    return page ? { ...item, key, page, group: title } : [];
  }),
);

/** Bookkeeping. */
export function FinanceApp({ appName }: { appName: string }) {
  return (
    <AppFrame
      name={appName}
      rememberAs="finance.menu"
      access={() => financeAccessApi.getAccess()}
      accessFreshMs={60_000}
      opens={({ key }, { allowed, manageable, menuKeys = [] }) => allowed && (manageable || menuKeys.includes(key))}
      modules={modules}
    />
  );
}
