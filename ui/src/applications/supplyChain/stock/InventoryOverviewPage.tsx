/*
 * Shows the stock balances with their quantity, value and expiry state, in a detailed view or a
 * plainer one for simple mode. A single ledger holds the filters, the rows and the summary; the
 * cards and the toolbar both read it and change its filters, so a click on a card and a choice in
 * the toolbar have the same effect. The rows can be grouped by different dimensions, which also
 * decide the columns. The data comes from the app's own inventory or from a data source, and the
 * filter options follow the same choice.
 */
import { useState } from 'react';
import {
  type ExpiryStatus,
  expiryFigures,
  type InventoryBalanceRow,
  type InventoryDimension,
  type InventorySummary,
  supplyChainApi,
} from '../../../api/supplyChain';
import {
  Button,
  type Choice,
  ChoiceFilter,
  DataTable,
  FieldGroup,
  type Ledger,
  ModulePage,
  SearchField,
  statusTones,
  ToggleButton,
  ToggleButtonGroup,
  useLedger,
} from '../../../kit';
import { useSupplyChainDataSource } from '../dataSource';
import { moneyText } from '../pieces/cellTexts';
import { supplyData, useSupplyOptions, warehouseChoice, withEmpty } from '../pieces/supplyData';
import { Blocks, FigureCards } from '../pieces/workbench';
import { dimensions, expiryStates, inventoryColumns } from './inventoryColumns';
import { inventoryQuantityText } from './inventoryTexts';

/**
 * Leaves out `dimension`, so clearing the filters with this object keeps the grouping that the
 * user chose.
 */
const noFilters = { keyword: '', warehouseId: '', brandId: '', groupId: '', expiryStatus: '' };
type Filters = typeof noFilters & { dimension: InventoryDimension };
type Inventory = Ledger<InventoryBalanceRow, Filters, InventorySummary>;
/**
 * An empty state stands for the total over all states, both for the figure shown and for the
 * filter set by a click.
 */
type Card = [state: ExpiryStatus | '', label: string, tone: keyof typeof statusTones, hint?: string];

const detailedCards: Card[] = [
  ['', '在库合计', 'positive'],
  ['NORMAL', '正常', 'success'],
  ['WARNING', '预警', 'warning'],
  ['NEAR_EXPIRY', '临期', 'attention'],
  ['EXPIRED', '过期', 'danger'],
  ['NO_EXPIRY', '无效期', 'neutral'],
];
const simpleCards: Card[] = [
  ['', '库存货值', 'positive', '仓库里所有货加起来值多少钱'],
  ['NEAR_EXPIRY', '快到期', 'attention', '再不处理就要过期了，点一下只看这些'],
  ['EXPIRED', '已过期', 'danger', '已经过期的货，点一下只看这些'],
];

/** How much stock there is, what it is worth, and how much of it is close to its expiry. */
export function InventoryOverviewPage({ simpleMode = false }: { simpleMode?: boolean }) {
  const fromSource = useSupplyChainDataSource('inventory');
  const [moreColumns, setMoreColumns] = useState(false);
  // Outside simple mode the detailed view is fixed; in simple mode the button switches to it and
  // back.
  const detailed = !simpleMode || moreColumns;
  const ledger: Inventory = useLedger(
    supplyData,
    async query => {
      // Both queries take the same filters and answer in the same form. The summary is split off
      // and handed on as `extra`, where the cards find it.
      const { summary, ...page } = await (fromSource
        ? supplyChainApi.queryDataSourceInventoryBalances
        : supplyChainApi.queryInventoryBalances)(query);
      return { ...page, extra: summary };
    },
    { ...noFilters, dimension: 'item' } as Filters,
    { pageSize: 50, failure: 'notice', failureText: '库存总览加载失败', retryText: '重试' },
  );
  // The dimension has a value from the start, so if it stayed among the filters, `empty` would
  // blame the filters even when none is set.
  const { dimension, ...filters } = ledger.filters;
  // Tells a search without hits, which offers to clear the filters, from a stock that has no data
  // yet.
  const empty = Object.values(filters).some(Boolean)
    ? {
        title: '这些条件下没有库存',
        description: '换个仓库或品牌看看，也可以直接清空筛选查看全部库存',
        actionLabel: '清空筛选',
        onAction: () => ledger.filter(noFilters),
      }
    : { title: '还没有库存数据', description: '到「记出入库」传一张进货单，AI 帮你填好，库存就有数了' };

  return (
    <ModulePage
      title="库存与效期"
      description={
        detailed
          ? '一张表看清各品牌、各商品、各编码、各批次的库存数量、货值与效期分布。'
          : '这里能看到你现在有多少货、值多少钱、有没有快过期的。'
      }
      actions={
        simpleMode && (
          <Button variant="outlined" onClick={() => setMoreColumns(!moreColumns)}>
            {moreColumns ? '回到简单视图' : '显示更多列'}
          </Button>
        )
      }
    >
      <Blocks>
        {detailed ? (
          <FieldGroup title="库存货值">
            <SummaryCards cards={detailedCards} ledger={ledger} />
          </FieldGroup>
        ) : (
          <SummaryCards cards={simpleCards} ledger={ledger} />
        )}
        <DataTable
          dense
          label="库存"
          rowKey="rowKey"
          ledger={ledger}
          columns={inventoryColumns(dimension, detailed)}
          toolbar={<Toolbar ledger={ledger} detailed={detailed} fromSource={fromSource} />}
          whileLoading="replace"
          pager="always"
          empty={empty}
        />
      </Blocks>
    </ModulePage>
  );
}

function SummaryCards({ cards, ledger: { extra: summary, filters, filter } }: { cards: Card[]; ledger: Inventory }) {
  return (
    <FigureCards
      figures={cards.map(([state, label, tone, hint]) => {
        // Builds the field names of the summary: the empty state reads `totalQty` and
        // `totalValue`, and the others use the name that `expiryFigures` gives for the state.
        const figure = state ? expiryFigures[state] : 'total';
        // Undefined until a summary is there; the value then shows '-' and the hint drops the
        // count instead of showing a false 0.
        const count = summary && `${inventoryQuantityText(summary[`${figure}Qty`])} 件`;
        return {
          label,
          color: statusTones[tone].color,
          value: summary ? moneyText(summary[`${figure}Value`]) : '-',
          hint: [count, hint].filter(Boolean).join(' · '),
          active: filters.expiryStatus === state,
          // The card for the total sets an empty state, which removes the expiry filter.
          onClick: () => filter({ expiryStatus: state }),
        };
      })}
    />
  );
}

function Toolbar({
  ledger: { filters, filter, search },
  detailed,
  fromSource,
}: {
  ledger: Inventory;
  detailed: boolean;
  fromSource: boolean;
}) {
  const { warehouses, brands, groups } = useSupplyOptions(fromSource).options;
  // Draws one filter whose `key` is both the value read and the filter changed. It passes on that
  // filter alone, so the others stay as they are.
  const select = (key: keyof typeof noFilters, label: string, all: string, choices: Choice[]) => (
    <ChoiceFilter
      label={label}
      width={120}
      value={filters[key]}
      options={withEmpty(all, choices)}
      onChange={value => filter({ [key]: value })}
    />
  );
  const brandChoices = brands.map(brand => ({ value: brand.id, label: brand.name }));
  // A group without a name is listed by its code.
  const groupChoices = groups.map(group => ({ value: group.id, label: group.groupName || group.groupCode }));
  // Clicking the pressed dimension again yields null, which is ignored so that one dimension stays
  // chosen. In simple view the warehouse filter appears only if there is more than one warehouse
  // to choose from; brand, group and expiry state need the detailed view.
  return (
    <>
      <ToggleButtonGroup
        exclusive
        aria-label="统计维度"
        value={filters.dimension}
        onChange={(_, dimension) => dimension && filter({ dimension })}
      >
        {Object.entries(dimensions).map(([value, { label }]) => (
          <ToggleButton key={value} value={value}>
            {detailed ? label : `${label}看`}
          </ToggleButton>
        ))}
      </ToggleButtonGroup>
      <SearchField
        width={280}
        value={filters.keyword}
        onSearch={keyword => search({ keyword })}
        placeholder={detailed ? '搜索品牌、商品、编码或批次号' : '输入商品名称、编码就能找到'}
        buttonText="查询"
      />
      {(detailed || warehouses.length > 1) && select('warehouseId', '仓库', '全部仓库', warehouses.map(warehouseChoice))}
      {detailed && select('brandId', '品牌', '全部品牌', brandChoices)}
      {detailed && select('groupId', '商品分组', '全部商品', groupChoices)}
      {detailed && select('expiryStatus', '效期状态', '全部效期状态', expiryStates.options)}
    </>
  );
}
