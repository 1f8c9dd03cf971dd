/*
 * Shows one asset with a paged, filterable table of its units, and lets the user edit, hand over
 * or delete them. One ledger loads the asset and the current page of units together, and Units
 * derives from it the ticked units and those still idle in an open hand-over. Handing over and
 * deleting are offered for idle units alone; editing and history are open to all. The dialogs are
 * driven by state in Units: a unit or list that is set opens one, undefined closes it.
 */
import { useState } from 'react';
import type { Asset, AssetUnit, AssetUnitStatus } from '../../../../common/api/assets';
import { unlessAll } from '../../../../common/api/contract';
import { assetApi } from '../../api';
import {
  BackIcon,
  Box,
  Button,
  Checkbox,
  ChoiceFilter,
  type Column,
  confirm,
  DataTable,
  EditIcon,
  fontSizes,
  formatMoney,
  MemberAccountPicker,
  ModulePage,
  PersonnelPanel,
  PersonnelSectionHeader,
  SectionCard,
  ToneChip,
  uiColors,
  useLedger,
  useSave,
} from '../../kit';
import { AssetCoverThumb, AssetImageStrip } from './AssetImages';
import { AssetUnitEditDialog, AssetUnitHistoryDialog } from './AssetUnitDialogs';
import { assetTypes, categoryOf } from './assetForm';
import { assetUnitStatusView, isIdle } from './assetUnits';

type StatusFilter = 'all' | AssetUnitStatus;
/**
 * The values are sent to the server as the status, except for all, which loadDetail takes out with
 * unlessAll.
 */
const statusFilters = [
  { value: 'all', label: '全部状态' },
  { value: 'assigned', label: '使用中' },
  { value: 'idle', label: '空闲在库' },
  { value: 'damaged', label: '已损坏' },
];

/**
 * Loads a page for the ledger. The asset travels along as extra, so its summary and its units come
 * from the same load; if either request fails, the whole load fails.
 */
async function loadDetail({ assetId, status, page, pageSize }: { assetId: string; status: StatusFilter; page: number; pageSize: number }) {
  const [asset, units] = await Promise.all([
    assetApi.getAsset(assetId),
    assetApi.listAssetUnits(assetId, { page, pageSize, status: unlessAll(status) as AssetUnitStatus | undefined }),
  ]);
  return { items: units.items ?? [], total: units.total ?? 0, extra: asset };
}

/** One asset with its units: their holders, values and history. */
export function AssetDetailPage({ asset: given, onBack, onEdit }: { asset: Asset; onBack(): void; onEdit(asset: Asset): void }) {
  // The asset id is part of the filters, which is how loadDetail and later the edit dialog get it.
  const start: { assetId: string; status: StatusFilter } = { assetId: given.id, status: 'all' };
  const ledger = useLedger('assets', loadDetail, start, { failureText: '资产详情加载失败' });
  // The asset handed in fills the summary until the first load has brought the current one.
  const asset = ledger.extra ?? given;
  return (
    <ModulePage
      data-asset-detail-page=""
      title="资产详情"
      description="查看资产主档、库存单件及每件的生命周期操作记录。"
      actions={
        <Button variant="outlined" color="inherit" startIcon={<BackIcon />} onClick={onBack}>
          返回台账
        </Button>
      }
    >
      <Box data-asset-detail-content="" sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2 }}>
        <Summary asset={asset} onEdit={() => onEdit(asset)} />
        <Units ledger={ledger} />
      </Box>
    </ModulePage>
  );
}

function Summary({ asset, onEdit }: { asset: Asset; onEdit(): void }) {
  const { name, assetType, code, quantity, images } = asset;
  return (
    <PersonnelPanel data-asset-detail-summary="">
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 2 }}>
        <AssetCoverThumb asset={asset} size={72} />
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <ToneChip table={assetTypes} code={assetType} />
          <Box sx={{ my: 0.5, fontSize: fontSizes.subtitle, fontWeight: 600, overflowWrap: 'anywhere' }}>{name}</Box>
          <Box sx={{ display: 'flex', flexWrap: 'wrap', columnGap: 2, fontSize: fontSizes.caption, color: uiColors.muted }}>
            <span>{code ? `编码 ${code}` : '未填编码'}</span>
            <span>类别：{categoryOf(asset)}</span>
            <span>x{quantity}</span>
          </Box>
        </Box>
        <Button variant="outlined" startIcon={<EditIcon />} onClick={onEdit}>
          编辑
        </Button>
      </Box>
      {images?.length > 0 ? (
        <SectionCard data-asset-detail-photo-card="" title="资产照片" sx={{ mt: 2 }}>
          <AssetImageStrip images={images} title={`${name}照片`} />
        </SectionCard>
      ) : (
        <Box sx={{ mt: 1.5, fontSize: fontSizes.caption, color: uiColors.subtle }}>暂未上传资产照片</Box>
      )}
    </PersonnelPanel>
  );
}

/**
 * Spells out the ledger's row, filter and extra types, so that Units and useIdleSelection can take
 * it as a parameter.
 */
type UnitLedger = ReturnType<typeof useLedger<AssetUnit, { assetId: string; status: StatusFilter }, Asset>>;

/** The idle units that are ticked. A selection belongs to one page of one filter; units that are no longer idle drop out of it. */
function useIdleSelection({ rows, filters, page, pageSize }: UnitLedger) {
  // Names the spot a selection belongs to, for example "idle 2 20" for the second page of 20 idle
  // units. Any change to filter, page or page size makes a different text.
  const place = `${filters.status} ${page} ${pageSize}`;
  const [selection, setSelection] = useState<{ place: string; ids: string[] }>({ place, ids: [] });
  // Clears the ticks during render rather than in an effect, so React starts over before the old
  // selection is shown in the new place. The new state carries the current place, so the condition
  // is false in the next pass.
  if (selection.place !== place) setSelection({ place, ids: [] });
  const idle = rows.filter(isIdle);
  // The ids are matched against the current rows, so after a reload selected holds the fresh unit
  // objects. A ticked unit that has since been assigned is missing here, though its id stays in
  // the state until the next select.
  return {
    idle,
    selected: idle.filter(unit => selection.ids.includes(unit.id)),
    select: (units: AssetUnit[]) => setSelection({ place, ids: units.map(unit => unit.id) }),
  };
}

/**
 * Builds the tick column anew for each render, since title and cells depend on the selection. The
 * header box covers the idle units of this page: with 3 of 5 ticked it is indeterminate, and a
 * click then ticks all 5; with all ticked, a click clears them.
 */
const selectionColumn = ({ idle, selected, select }: ReturnType<typeof useIdleSelection>): Column<AssetUnit> => ({
  key: 'selection',
  width: 56,
  title: (
    <Checkbox
      size="small"
      checked={idle.length > 0 && selected.length === idle.length}
      indeterminate={selected.length > 0 && selected.length < idle.length}
      disabled={idle.length === 0}
      onChange={() => select(selected.length === idle.length ? [] : idle)}
      slotProps={{ input: { 'aria-label': '全选当前页的空闲资产' } }}
    />
  ),
  // Comparing units by identity works because selected is filtered out of the same rows the table
  // shows. Adding or removing starts from selected, so units that are no longer idle are also
  // dropped from the stored ids.
  cell: unit => (
    <span data-asset-unit-selection-cell="">
      <Checkbox
        size="small"
        checked={selected.includes(unit)}
        disabled={!isIdle(unit)}
        onChange={(_, on) => select(on ? [...selected, unit] : selected.filter(other => other !== unit))}
        slotProps={{
          input: {
            'aria-label': isIdle(unit) ? `选择第 ${unit.serialNo} 件空闲资产` : `第 ${unit.serialNo} 件不是空闲资产，不能选择`,
          },
        }}
      />
    </span>
  ),
});

const unitColumns: Column<AssetUnit>[] = [
  { title: '第 x 件', cell: unit => `第 ${unit.serialNo} 件` },
  { title: '资产价值', align: 'right', cell: unit => formatMoney(unit.unitValue, '—') },
  { title: '单件编号', cell: unit => unit.unitCode || '—' },
  {
    title: '可用状态',
    cell: ({ isAvailable }) => <ToneChip label={isAvailable ? '可用' : '不可用'} tone={isAvailable ? 'success' : 'danger'} />,
  },
  { title: '状态', cell: unit => <ToneChip {...assetUnitStatusView(unit)} /> },
];

/**
 * Kept outside the component, so the picker gets the same function on each render.
 */
const listMembers = () => assetApi.listAssetAssignableMembers();

function Units({ ledger }: { ledger: UnitLedger }) {
  const { filters, total } = ledger;
  // Recomputed from the ledger on each render, so a reload also changes what counts as idle for an
  // open hand-over dialog.
  const selection = useIdleSelection(ledger);
  const { selected } = selection;

  const [editing, edit] = useState<AssetUnit>();
  const [history, showHistory] = useState<AssetUnit>();
  // Holds the units as they were when the dialog was opened, one from a row or several from the
  // bar above the table.
  const [assigning, assign] = useState<AssetUnit[]>();
  // A colleague may take some of them while the dialog is open.
  const stillIdle = selection.idle.filter(({ id }) => assigning?.some(unit => unit.id === id));
  const remove = useSave('assets', (unit: AssetUnit, call) => assetApi.deleteAssetUnit(unit.id, call.requestKey), {
    // Compares with undefined and not for truthiness, so that deleting the last unit still reports
    // the new quantity 0.
    success: ({ quantity }) => `资产单件已删除${quantity === undefined ? '' : `，资产数量已更新为 ${quantity} 件`}`,
    failure: '资产单件删除失败',
  });
  // Nothing is deleted until the user confirms; the confirmation dialog then runs the save itself
  // and shows its busy text meanwhile.
  const askRemoval = (unit: AssetUnit) =>
    confirm(
      {
        title: '删除单件资产',
        message: `确定删除第 ${unit.serialNo} 件资产吗？`,
        note: '仅空闲在库的单件可以删除；删除后会逻辑保留记录，并将资产总数量减少 1。',
        confirmText: '确认删除',
        busyText: '删除中…',
        danger: true,
      },
      () => remove.run(unit),
    );

  return (
    <PersonnelPanel data-asset-unit-panel="">
      <PersonnelSectionHeader
        title="资产单件"
        description={`共 ${total} 件`}
        actions={
          <ChoiceFilter
            data-asset-unit-status-filter=""
            label="筛选资产单件状态"
            value={filters.status}
            options={statusFilters}
            onChange={status => ledger.filter({ status })}
          />
        }
        style={{ mb: 1.5 }}
      />
      {selected.length > 0 && (
        <Box
          sx={{
            display: 'flex',
            alignItems: 'center',
            gap: 2,
            mb: 1.5,
            px: 2,
            py: 1,
            borderRadius: '8px',
            backgroundColor: uiColors.canvas,
          }}
        >
          <Box sx={{ flex: 1 }}>已选择 {selected.length} 件空闲资产</Box>
          <Button variant="contained" onClick={() => assign(selected)}>
            转让已选资产
          </Button>
        </Box>
      )}
      <DataTable
        data-asset-unit-list=""
        label="资产单件列表"
        align="left"
        ledger={ledger}
        columns={[selectionColumn(selection), ...unitColumns]}
        scroll={{ y: 560 }}
        commandsMarker="data-asset-unit-action-cell"
        commands={unit => [
          {
            label: '转让',
            disabled: !isIdle(unit),
            hint: isIdle(unit) ? undefined : '只有空闲在库的单件可以转让',
            // Wrapped in a list, so that one unit and a ticked group go through the same dialog.
            // It doesn't touch the ticks.
            onClick: () => assign([unit]),
          },
          { label: '编辑', onClick: () => edit(unit) },
          { label: '历史', onClick: () => showHistory(unit) },
          {
            label: '删除',
            danger: true,
            disabled: !isIdle(unit),
            hint: isIdle(unit) ? undefined : '只有空闲在库的单件可以删除',
            onClick: () => void askRemoval(unit),
          },
        ]}
        pagerLook={{ label: '资产单件分页', ends: true, 'data-asset-unit-pagination': '' }}
        empty={narrowed =>
          narrowed
            ? { title: '暂无符合筛选条件的资产单件', description: '请调整状态筛选后重试。' }
            : { title: '暂无资产单件', description: '录入资产后会在这里查看每一件资产。' }
        }
      />
      {editing && <AssetUnitEditDialog assetId={ledger.filters.assetId} unit={editing} onClose={() => edit(undefined)} />}
      {history && <AssetUnitHistoryDialog unit={history} onClose={() => showHistory(undefined)} />}
      {assigning && <AssignDialog units={stillIdle.length > 0 ? stillIdle : assigning} onClose={() => assign(undefined)} />}
    </PersonnelPanel>
  );
}

/**
 * One hand-over as passed to save.run. The displayName isn't sent with the request; it is there
 * for the success message.
 */
interface Assignment {
  unitIds: string[];
  userId: string;
  displayName: string;
}

/** Hands idle units to a member of the team. */
function AssignDialog({ units, onClose }: { units: AssetUnit[]; onClose(): void }) {
  // Expects at least one unit, because the title reads units[0] when there aren't several. Units
  // ensures this by passing the original list when none of the chosen units is idle any more.
  const save = useSave('assets', ({ unitIds, userId }: Assignment, call) => assetApi.assignAssetUnits(unitIds, userId, call.requestKey), {
    success: (assigned, { displayName }) => `已将 ${assigned.length} 件资产分配给 ${displayName}`,
    failure: '资产转让失败',
    report: 'caller',
  });
  return (
    <MemberAccountPicker
      open
      multiple={false}
      title={units.length > 1 ? `转让 ${units.length} 件空闲资产` : `转让第 ${units[0].serialNo} 件资产`}
      memberLoader={listMembers}
      isMemberSelectable={member => member.status === 'active'}
      onClose={onClose}
      onConfirm={async ([member]) => {
        // Confirming without a choice is turned into an error for the picker, before anything is
        // sent.
        if (!member) throw new Error('请选择一名团队成员');
        // Read at the moment of confirming, so units that were lost to someone else while the
        // dialog was open are left out if others remain.
        const unitIds = units.map(unit => unit.id);
        const outcome = await save.run({ unitIds, userId: member.userId, displayName: member.displayName });
        // Success closes the dialog. A failure that nobody has reported yet is thrown for the
        // picker to handle; one already reported isn't raised a second time. In both failure cases
        // the dialog isn't closed from here.
        if (outcome.ok) onClose();
        else if (!outcome.reported) throw new Error(outcome.error);
      }}
    />
  );
}
