/*
 * Renders the bookkeeping application as an AppFrame with a single page, quick entry, and the rule
 * for who may open it.
 */
import { financeAccessApi } from '../api';
import { AppFrame, EditIcon } from '../kit';
import { QuickEntryPage } from './QuickEntryPage';

/** Bookkeeping. A page of the books is one entry here. */
export function FinanceApp({ appName }: { appName: string }) {
  // Without allowed nothing opens. With it, manageable is enough, and otherwise menuKeys must
  // contain the page's key, here 'quickentry'.
  return (
    <AppFrame
      name={appName}
      rememberAs="finance.menu"
      access={() => financeAccessApi.getAccess()}
      opens={({ key }, { allowed, manageable, menuKeys }) => allowed && (manageable || menuKeys.includes(key))}
      modules={[{ key: 'quickentry', label: '记一笔', icon: EditIcon, page: () => <QuickEntryPage /> }]}
    />
  );
}
