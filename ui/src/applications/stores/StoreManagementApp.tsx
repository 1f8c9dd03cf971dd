/*
 * Lists the stores page by page with a verdict on their balances, and opens a detail view or an
 * edit dialog for a chosen one. The list answer carries a `manageable` flag beside the page; it
 * travels through the ledger as `extra` and decides whether editing is offered. Two separate
 * states hold the store being shown and the one being edited, so the edit dialog can be opened
 * from the detail view without closing it.
 */
import { useState } from 'react';
import { type StoreRecord, storesApi } from '../../api/stores';
import { Box, type Column, DataTable, ModulePage, ToneChip, useLedger } from '../../kit';
import { StoreAvatar } from './StoreAvatar';
import { StoreDetail } from './StoreDetail';
import { StoreEditDialog } from './StoreEditDialog';
import { requirementStatuses, storeStatuses } from './storeTexts';

/**
 * One shortfall outweighs everything else: sufficient, insufficient, insufficient gives "2 项不足". A
 * store without requirements must not count as sufficient, hence the length check; otherwise 0 ===
 * 0 would pass.
 */
function verdictOf({ finance: { balanceRequirements } }: StoreRecord) {
  const count = (status: string) => balanceRequirements.filter(requirement => requirement.status === status).length;
  if (count('insufficient') > 0) return <ToneChip tone="danger" label={`${count('insufficient')} 项不足`} />;
  const allSufficient = balanceRequirements.length > 0 && count('sufficient') === balanceRequirements.length;
  return <ToneChip table={requirementStatuses} code={allSufficient ? 'sufficient' : ''} />;
}

const columns: Column<StoreRecord>[] = [
  {
    title: '店铺',
    cell: store => (
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
        <StoreAvatar avatarUrl={store.avatarUrl} storeName={store.storeName} />
        {store.storeName}
      </Box>
    ),
  },
  { title: '渠道', dataIndex: 'platformName' },
  { title: '余额检查', cell: verdictOf },
  { title: '状态', cell: store => <ToneChip table={storeStatuses} code={store.storeStatus} /> },
];

/** The team's shops, and whether their balances meet the requirements. */
export function StoreManagementApp({ appName }: { appName: string }) {
  const ledger = useLedger(
    'stores',
    query => storesApi.listStores(query).then(({ manageable, ...page }) => ({ ...page, extra: manageable })),
    {},
    { failure: 'notice', failureText: '店铺加载失败' },
  );
  const [shown, show] = useState<StoreRecord>();
  const [editing, edit] = useState<StoreRecord>();
  // Compared with `true` so that a flag that is absent counts as not manageable.
  const manageable = ledger.extra === true;
  return (
    <ModulePage framed title={appName} description="查看各店铺的状态，以及余额是否达到最低要求">
      <DataTable
        label="店铺"
        ledger={ledger}
        pager="pages"
        columns={columns}
        onRowClick={show}
        commands={store => [
          { label: '查看', onClick: () => show(store) },
          { label: '编辑', hidden: !manageable, onClick: () => edit(store) },
        ]}
        empty={{ title: '还没有店铺', description: '店铺接入后会自动显示在这里，可以查看状态、核对余额' }}
      />
      {shown && <StoreDetail listed={shown} onEdit={manageable ? edit : undefined} onClose={() => show(undefined)} />}
      {editing && <StoreEditDialog store={editing} onClose={() => edit(undefined)} />}
    </ModulePage>
  );
}
