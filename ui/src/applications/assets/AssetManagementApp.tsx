/*
 * Builds the asset application from a menu frame, one page per menu entry, a detail page and an
 * edit dialog. The open asset and the asset being edited are both held here, so the ledger and the
 * detail page can start an edit through the same setter. A saved edit flows back into the detail
 * view if one is open.
 */
import { type ReactNode, useState } from 'react';
import type { Asset } from '../../../../common/api/assets';
import { assetApi } from '../../api';
import { AppFrame, confirm, failingWith, NoAccessState, useSave } from '../../kit';
import { AssetDetailPage } from './AssetDetailPage';
import { AssetEditDialog } from './AssetEditDialog';
import { AssetIntakePage } from './AssetIntakePage';
import { AssetLedgerPage } from './AssetLedgerPage';
import { AssetRequestsPage } from './AssetRequestsPage';
import { AssetSettingsPage } from './AssetSettingsPage';
import { assetMenuEntries } from './assetMenus';

const readAccess = () => assetApi.getAssetAccess().catch(failingWith('资产管理权限加载失败'));

/** The team's fixed and virtual assets: entered, kept in a ledger, handed out and taken back. */
export function AssetManagementApp({ appName }: { appName: string }) {
  const [selected, select] = useState('intake');
  const [viewed, view] = useState<Asset>();
  const [editing, edit] = useState<Asset>();
  // Counts saves and forms part of the detail page's key. After a save the key goes from "a1 0" to
  // "a1 1", so the page mounts afresh and drops the state it held.
  const [edits, setEdits] = useState(0);
  const remove = useSave('assets', (asset: Asset, call) => assetApi.deleteAsset(asset.id, call.requestKey), {
    success: '资产已删除',
    failure: '资产删除失败',
  });
  const askRemoval = (asset: Asset) =>
    confirm(
      { title: '确认删除', message: `确定删除资产“${asset.name}”吗？删除后不会在台账中显示。`, confirmText: '删除', danger: true },
      () => remove.run(asset),
    );

  const pages: Record<(typeof assetMenuEntries)[number]['key'], () => ReactNode> = {
    intake: () => <AssetIntakePage />,
    ledger: () => <AssetLedgerPage onView={view} onEdit={edit} onDelete={askRemoval} />,
    requests: () => <AssetRequestsPage />,
    settings: () => <AssetSettingsPage />,
  };
  return (
    <>
      <AppFrame
        data-asset-workspace-shell=""
        name={appName}
        subtitle="统一管理固定资产与虚拟资产"
        failureTitle="资产管理加载失败"
        loadingText="正在加载资产管理…"
        access={readAccess}
        modules={assetMenuEntries.map(entry => ({ ...entry, page: pages[entry.key] }))}
        selected={selected}
        onSelect={key => {
          // Clears the open asset first, because the detail page is passed to the frame for as
          // long as one is set, whichever module is selected.
          view(undefined);
          select(key);
        }}
        refusal={<NoAccessState title="当前暂无资产管理权限" description="请联系团队管理员开通录资产、资产台账或资产申请权限。" />}
      >
        {viewed && <AssetDetailPage key={`${viewed.id} ${edits}`} asset={viewed} onBack={() => view(undefined)} onEdit={edit} />}
      </AppFrame>
      {editing && (
        <AssetEditDialog
          key={editing.id}
          asset={editing}
          onClose={() => edit(undefined)}
          onSaved={saved => {
            // An edit can also start in the ledger with no detail open; saving it must not open
            // one.
            if (viewed) view(saved);
            setEdits(edits + 1);
          }}
        />
      )}
    </>
  );
}
