/*
 * Shows the labour costs of one month as cards, narrowed by an employee category chosen in the
 * tabs. Month and category together identify the report that `useRecord` loads, so changing either
 * asks for another one. The category tabs come from the report itself, and a copy is kept in state
 * to bridge the loading time. Each card separates its summary rows from the detail rows and can
 * export itself.
 */
import { useMemo, useState } from 'react';
import type { HrPayrollCostCard, HrPayrollCostRow } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  BeijingDateTimePicker,
  Box,
  Button,
  type Column,
  currentBeijingValue,
  DataTable,
  DownloadIcon,
  EmptyState,
  fontSizes,
  ModulePage,
  PersonnelPanel,
  PersonnelTabs,
  RecordBody,
  Tab,
  Typography,
  useRecord,
  useSave,
} from '../../../kit';
import { costCellText, costColumnTone, exportLabourCostCard, identityColumns, labourCostTotalsLine, pinnedNetPay } from './labourCosts';

/**
 * An extra first tab that the report doesn't supply. Its id is turned into an undefined `tagId`
 * below and so isn't sent as a category.
 */
const allCategories = { id: '__all__', name: '全部' };

export function LabourCostReportPage() {
  // The function form reads the current month once, when the page is first rendered.
  const [month, setMonth] = useState(() => currentBeijingValue('month'));
  const [category, setCategory] = useState(allCategories.id);
  const tagId = category === allCategories.id ? undefined : category;
  const report = useRecord('hr-costs', `${month} ${category}`, () => enterpriseApi.getHrPayrollCostReport({ month, tagId }), {
    failureText: '成本报表加载失败',
  });
  // The tabs stay while the next report loads, so that the chosen one keeps the focus.
  const [categories, setCategories] = useState(report.value?.categories);
  // React allows a component to set its own state while rendering and then renders it again at
  // once. The comparison ends this: on the next pass both sides are the same array. While a report
  // has no value yet, the old tabs remain.
  if (report.value && report.value.categories !== categories) setCategories(report.value.categories);

  const tabs = (
    <PersonnelTabs aria-label="员工分类" value={category} onChange={(_, id) => setCategory(id)}>
      {[allCategories, ...(categories ?? [])].map(({ id, name }) => (
        <Tab key={id} value={id} label={name} />
      ))}
    </PersonnelTabs>
  );
  // A cleared picker passes an empty text, and the present month is kept. The category goes back
  // to 全部, as the categories belong to a report and another month may not have the chosen one.
  function changeMonth(next: string) {
    setMonth(next || month);
    setCategory(allCategories.id);
  }
  return (
    <ModulePage data-personnel-module="成本管理" title="成本管理" description="人力成本归集与部门分摊" actions={tabs}>
      <BeijingDateTimePicker
        mode="month"
        label="薪资月份"
        alwaysShrinkLabel
        value={month}
        onChange={changeMonth}
        style={{ width: { xs: '100%', sm: 190 } }}
      />
      <RecordBody record={report} minHeight={320}>
        {({ cards }) =>
          cards.length > 0 ? (
            cards.map(card => <LabourCostCard key={card.cardKey} card={card} month={month} />)
          ) : (
            <EmptyState title="本月尚未核算" description="上传 Excel 数据并完成核算后,各公式的薪资明细会以卡片形式展示在这里" />
          )
        }
      </RecordBody>
    </ModulePage>
  );
}

function LabourCostCard({ card, month }: { card: HrPayrollCostCard; month: string }) {
  // Summary rows are left out here and handed to the table separately. A card with nothing but
  // summary rows therefore shows the empty state and no export button.
  const rows = useMemo(() => card.list.filter(row => !row.isSummary), [card]);
  // The identity columns come first, aligned left with the first one pinned; the card's own
  // columns follow, aligned right. `pinnedNetPay` is spread after `fixed`, so it can override the
  // pinning.
  const columns = useMemo(
    () =>
      [...identityColumns, ...card.columns].map(
        (column, index): Column<HrPayrollCostRow> => ({
          key: column.key,
          title: column.name,
          align: index < identityColumns.length ? 'left' : 'right',
          fixed: index === 0 ? 'left' : undefined,
          ...pinnedNetPay(column, card.columns),
          // The first column is bold and takes no tone; the others are styled by `costColumnTone`.
          cell: row => <span style={index === 0 ? { fontWeight: 600 } : costColumnTone(column)}>{costCellText(row, column)}</span>,
        }),
      ),
    [card],
  );
  // The export needs no input, hence `run(undefined)` on the button, which is disabled while
  // `busy` is set.
  const download = useSave([], () => exportLabourCostCard(card, month), { failure: '导出失败' });
  // The table's scroll width grows with the card's columns but doesn't go below 760: one column
  // would give 300 + 3 × 150 = 750 and is raised to 760, four give 300 + 6 × 150 = 1200.
  return (
    <PersonnelPanel data-formula-cost-card="" style={{ mt: 2 }}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 2, mb: 1.5 }}>
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Typography variant="subtitle1" component="h3">
            {card.cardName}
          </Typography>
          <Box
            sx={{
              display: 'flex',
              flexWrap: 'wrap',
              columnGap: 0.5,
              fontSize: fontSizes.caption,
              color: 'text.secondary',
              whiteSpace: 'pre',
            }}
          >
            {labourCostTotalsLine(card).map(({ plain, amount, tone }, index) => (
              <span key={index}>
                {index > 0 && '· '}
                {plain}
                <span style={tone}>{amount}</span>
              </span>
            ))}
          </Box>
        </Box>
        {rows.length > 0 && (
          <Button variant="outlined" startIcon={<DownloadIcon />} disabled={download.busy} onClick={() => download.run(undefined)}>
            导出
          </Button>
        )}
      </Box>
      {rows.length > 0 ? (
        <DataTable
          label={card.cardName}
          rows={rows}
          summaryRows={card.list.filter(row => row.isSummary)}
          rowKey="archiveId"
          columns={columns}
          scroll={{ x: Math.max(760, 300 + (card.columns.length + 2) * 150), y: 400 }}
          empty={{ title: '该分类暂无薪资明细' }}
        />
      ) : (
        <EmptyState compact title="该分类暂无薪资明细" description="当前员工分类下没有本月已核算的薪资数据" />
      )}
    </PersonnelPanel>
  );
}
