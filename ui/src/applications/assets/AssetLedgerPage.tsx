/*
 * Shows the assets as a filtered, paged grid of cards and exports the same selection to a
 * spreadsheet. `useLedger` holds the filters and the page and calls `loadAssets`, which fetches
 * the list together with two counts for the heading. List and export both go through `toQuery`, so
 * they ask for the same assets. Viewing, editing and deleting are left to the caller through the
 * three callbacks.
 */
import type { ReactNode } from 'react';
import type { Asset, AssetFilters, AssetType } from '../../../../common/api/assets';
import { trimmed, unlessAll } from '../../../../common/api/contract';
import { assetApi } from '../../api';
import {
  Box,
  Button,
  ButtonBase,
  ChoiceFilter,
  currentBeijingValue,
  FilterBar,
  fontSizes,
  LedgerBody,
  ModulePage,
  oneLine,
  panelRadius,
  RowActions,
  SearchField,
  saveContentAsFile,
  ToneChip,
  toBeijingValue,
  uiColors,
  useLedger,
  useSave,
} from '../../kit';
import { AssetCoverThumb } from './AssetImages';
import { assetTypes, categoryOf } from './assetForm';

/**
 * The filter is optional in the request but has a value at all times on this page, so undefined is
 * taken out.
 */
type ReturnStatus = NonNullable<AssetFilters['returnStatus']>;
interface Filters {
  keyword: string;
  /**
   * 'all' exists only for the choice on the page; `toQuery` takes it out of the request.
   */
  assetType: AssetType | 'all';
  /**
   * Here 'all' is a value of the request itself and is sent as it is.
   */
  returnStatus: ReturnStatus;
}

const noFilters: Filters = { keyword: '', assetType: 'all', returnStatus: 'all' };
export const typeFilters = [{ value: 'all', label: '全部类型' }, ...assetTypes.options];
const statusFilters = [
  { value: 'all', label: '全部资产' },
  { value: 'pending_return', label: '待归还资产' },
];

/**
 * The one place where filters become a request. The untouched filters leave `assetType` undefined
 * and send 'all' as `returnStatus`. A new filter added here reaches both the list and the export.
 */
const toQuery = ({ keyword, assetType, returnStatus }: Filters): AssetFilters => ({
  keyword: trimmed(keyword),
  assetType: unlessAll(assetType) as AssetType | undefined,
  returnStatus,
});

/** A failed count doesn't keep the ledger from showing. */
const countOf = (assetType: AssetType) =>
  assetApi.listAssets({ assetType, page: 1, pageSize: 1 }).then(
    answer => answer.total ?? 0,
    () => 0,
  );

/**
 * The rest pattern parts the page from the filters, so that `toQuery` gets nothing but filters.
 */
async function loadAssets({ page, pageSize, ...filters }: Filters & { page: number; pageSize: number }) {
  // The three requests run at the same time, and only a failure of the list rejects, since
  // `countOf` turns its own into 0. The counts leave the filters out: the heading names all fixed
  // and all virtual assets, while `total` follows the search. They need just the total, hence a
  // page with a single asset.
  const [{ items, total }, fixed, virtual] = await Promise.all([
    assetApi.listAssets({ ...toQuery(filters), page, pageSize }),
    countOf('fixed'),
    countOf('virtual'),
  ]);
  // `extra` travels with the list through `useLedger` and comes back out for the heading.
  return { items: items ?? [], total: total ?? 0, extra: { fixed, virtual } };
}

/**
 * The order matters. The return status is asked first, so its text also appears when a keyword
 * narrows the list further; the general text is left for a ledger without any filter.
 */
function emptyTexts({ returnStatus }: Filters, narrowed: boolean) {
  const markers = { 'data-asset-ledger-empty-region': '', 'data-asset-empty': '' };
  if (returnStatus === 'pending_return')
    return { ...markers, title: '暂无待归还资产', description: '当前没有仍在外借或归还审批中的资产。' };
  if (narrowed) return { ...markers, title: '没有找到匹配资产', description: '可以调整关键词、类型或资产状态后重新查找。' };
  return { ...markers, title: '暂无资产', description: '录入资产后，将在这里展示固定资产与虚拟资产台账。' };
}

/**
 * Passed through the page to each card unchanged.
 */
interface AssetActions {
  onView(asset: Asset): void;
  onEdit(asset: Asset): void;
  onDelete(asset: Asset): void;
}

/** All assets of the team as cards, with search, counts and export. */
export function AssetLedgerPage(actions: AssetActions) {
  const ledger = useLedger('assets', loadAssets, noFilters, { failureText: '资产台账加载失败' });
  const { filters, extra, loading, total } = ledger;
  // The filters come in as an argument of `run`, so the export uses those shown at the click. The
  // date in the file name is read after the export has arrived, and it is the Beijing date: at
  // 17:00 UTC on 1 March it is already 2 March there.
  const exporting = useSave(
    [],
    async (shown: Filters) =>
      saveContentAsFile(await assetApi.exportAssets(toQuery(shown)), `资产台账-${currentBeijingValue('date')}.xlsx`),
    { success: '资产台账已导出', failure: '资产台账导出失败' },
  );
  // `??` shows a dash until the first answer but keeps a real 0. The ledger total gets a dash
  // during each load, as the old number would not belong to the new filters.
  const counts = [
    '集中管理固定资产与虚拟资产',
    `固定资产 ${extra?.fixed ?? '—'} 件`,
    `虚拟资产 ${extra?.virtual ?? '—'} 件`,
    `台账 ${loading ? '—' : total} 条`,
  ];
  // Export waits for loading to end, because `total` decides whether there is anything to export.
  // The grid's `min(280px, 100%)` lets a column shrink on screens narrower than 280 pixels instead
  // of sticking out.
  return (
    <ModulePage data-asset-ledger-page="" title="资产台账" description={counts.join(' · ')}>
      <FilterBar data-asset-filter-bar="" role="search" aria-label="筛选资产">
        <SearchField
          value={filters.keyword}
          onSearch={keyword => ledger.search({ keyword })}
          placeholder="搜索资产名称或编码"
          label="搜索资产"
          buttonText="搜索"
          trims
        />
        <ChoiceFilter
          label="资产类型"
          value={filters.assetType}
          options={typeFilters}
          onChange={assetType => ledger.filter({ assetType })}
        />
        <ChoiceFilter
          data-asset-return-status-filter=""
          label="资产状态"
          value={filters.returnStatus}
          options={statusFilters}
          onChange={returnStatus => ledger.filter({ returnStatus })}
        />
        <Button
          data-asset-ledger-export=""
          variant="outlined"
          color="inherit"
          disabled={loading || exporting.busy || total === 0}
          onClick={() => exporting.run(filters)}
          sx={{ ml: 'auto' }}
        >
          {exporting.busy ? '导出中…' : '导出 Excel'}
        </Button>
      </FilterBar>
      <Box data-asset-ledger-panel="">
        <LedgerBody
          ledger={ledger}
          whileLoading="replace"
          pagerLook={{ 'data-asset-ledger-pagination': '' }}
          empty={narrowed => emptyTexts(filters, narrowed)}
        >
          {assets => (
            <Box
              data-asset-ledger-grid=""
              sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(min(280px, 100%), 1fr))', gap: 1.5 }}
            >
              {assets.map(asset => (
                <AssetCard key={asset.id} asset={asset} toReturn={filters.returnStatus === 'pending_return'} {...actions} />
              ))}
            </Box>
          )}
        </LedgerBody>
      </Box>
    </ModulePage>
  );
}

/**
 * The upper part of the card is one large button for the details. The row of actions lies outside
 * it, because buttons must not be nested. `toReturn` comes from the filter and not from the asset,
 * so the chip appears only in the list of assets to be returned.
 */
function AssetCard({ asset, toReturn, onView, onEdit, onDelete }: AssetActions & { asset: Asset; toReturn: boolean }) {
  // An asset without a code shows the date of its creation in that place, or a dash if the date
  // gives no text.
  const { name, assetType, quantity, code, createdAt } = asset;
  return (
    <Box
      data-asset-ledger-card=""
      sx={{
        display: 'flex',
        flexDirection: 'column',
        overflow: 'hidden',
        border: `1px solid ${uiColors.border}`,
        borderRadius: panelRadius,
        backgroundColor: uiColors.surface,
        transition: 'border-color 160ms',
        '&:hover': { borderColor: uiColors.subtle },
      }}
    >
      <ButtonBase
        onClick={() => onView(asset)}
        sx={{ display: 'block', flex: 1, p: 1.5, textAlign: 'left', font: 'inherit', '&:focus-visible': { outlineOffset: -2 } }}
      >
        <Box sx={{ display: 'flex', gap: 1.5 }}>
          <AssetCoverThumb asset={asset} />
          <Box sx={{ flex: 1, minWidth: 0 }}>
            <Box title={name} sx={{ ...oneLine, fontWeight: 600 }}>
              {name}
            </Box>
            <Box title={categoryOf(asset)} sx={{ ...oneLine, fontSize: fontSizes.caption, color: uiColors.muted }}>
              {categoryOf(asset)}
            </Box>
            <Box sx={{ display: 'flex', gap: 0.5, mt: 0.5 }}>
              <ToneChip table={assetTypes} code={assetType} />
              {toReturn && <ToneChip label="待归还" />}
            </Box>
          </Box>
        </Box>
        <Box
          data-asset-ledger-card-meta=""
          sx={{
            display: 'grid',
            gridTemplateColumns: '2fr 3fr',
            gap: 1,
            mt: 1.5,
            px: 1.25,
            py: 1,
            borderRadius: '6px',
            backgroundColor: uiColors.canvas,
          }}
        >
          <Meta label="资产数量">{quantity} 件</Meta>
          {code ? <Meta label="资产编码">{code}</Meta> : <Meta label="建档日期">{toBeijingValue(createdAt, 'date') || '—'}</Meta>}
        </Box>
      </ButtonBase>
      <Box data-asset-ledger-card-actions="" sx={{ px: 0.5, py: 0.5, borderTop: `1px solid ${uiColors.border}` }}>
        <RowActions>
          <Button onClick={() => onView(asset)} sx={{ mr: 'auto' }}>
            查看详情
          </Button>
          <Button color="inherit" onClick={() => onEdit(asset)}>
            编辑
          </Button>
          <Button color="error" onClick={() => onDelete(asset)}>
            删除
          </Button>
        </RowActions>
      </Box>
    </Box>
  );
}

/**
 * `minWidth: 0` lets the cell become narrower than its text; a grid item would otherwise grow with
 * a long code and `oneLine` couldn't take effect.
 */
const Meta = ({ label, children }: { label: string; children: ReactNode }) => (
  <Box sx={{ minWidth: 0, fontSize: fontSizes.caption }}>
    <Box sx={{ color: uiColors.subtle }}>{label}</Box>
    <Box sx={{ ...oneLine, fontWeight: 600 }}>{children}</Box>
  </Box>
);
