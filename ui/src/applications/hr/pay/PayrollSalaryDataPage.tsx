/*
 * Shows the payroll results of one month, formula by formula, and exports the selected run.
 * Formulas and runs are loaded separately and joined here: each formula gets its newest run of the
 * month, which feeds both its card on the left and the detail on the right. The detail then loads
 * the chosen run's full results by id and builds the table columns from the fields of that run.
 * Changing the month reloads the runs but keeps the selected formula.
 */
import { type ReactNode, useMemo, useState } from 'react';
import {
  type HrPayrollCalculationRun,
  type HrPayrollFormula,
  type PayrollCalculationDetail,
  type PayrollResult,
  shownPayrollFields,
} from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  BeijingDateTimePicker,
  Box,
  Button,
  ButtonBase,
  brandColor,
  type Column,
  cleanTokens,
  codeTable,
  currentBeijingValue,
  DataTable,
  DownloadIcon,
  EmptyState,
  formatBeijingMinute,
  formatDecimal,
  formatExact,
  ListIcon,
  ModulePage,
  RecordBody,
  Spinner,
  saveContentAsFile,
  ToneChip,
  Typography,
  uiColors,
  useRecord,
  useSave,
} from '../../../kit';
import { payrollFormulas } from './formulaForm';
import { costColumnTone, pinnedNetPay } from './labourCosts';
import { newestRun, payrollRuns } from './payrollRuns';

const runStatuses = codeTable({ succeeded: ['已核算'], running: ['核算中'], failed: ['核算失败'] });
const spread = { display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 1 };

export function PayrollSalaryDataPage({ tabs }: { tabs: ReactNode }) {
  const [month, setMonth] = useState(() => currentBeijingValue('month'));
  // Holds an id and not the formula itself, so the selection survives a reload of the list.
  const [selectedId, select] = useState('');
  const list = useRecord(payrollFormulas, 'all', () => enterpriseApi.listHrPayrollFormulas(), { failureText: '薪资公式加载失败' });
  const runs = useRecord(payrollRuns, month, of => enterpriseApi.listHrPayrollCalculations({ month: of }), {
    failureText: '薪资数据加载失败',
  });
  const formulas = list.value?.formulas ?? [];
  // Looked up again on each render. Before the first click, or once the selected formula is gone
  // from the list, the first formula takes over; an empty list gives undefined.
  const selected = formulas.find(({ id }) => id === selectedId) ?? formulas.at(0);
  const runOf = (formula?: HrPayrollFormula) => newestRun(runs.value?.runs, formula?.id);

  // Clearing the month picker keeps the previous month, because `next || month` ignores an empty
  // value. The two columns have their own `RecordBody`, so the formula list can be shown while the
  // runs are still loading or have failed.
  return (
    <ModulePage title="薪资数据" description="按月份查看各薪资公式的核算结果，并导出当前公式的完整薪资明细" actions={tabs}>
      <BeijingDateTimePicker
        mode="month"
        label="薪资月份"
        alwaysShrinkLabel
        value={month}
        onChange={next => setMonth(next || month)}
        style={{ width: { xs: '100%', sm: 190 } }}
      />
      <Box
        sx={{
          display: 'grid',
          alignItems: 'start',
          gap: 2,
          minHeight: 440,
          mt: 2,
          gridTemplateColumns: { xs: 'minmax(0, 1fr)', lg: '220px minmax(0, 1fr)', xl: '320px minmax(0, 1fr)' },
        }}
      >
        <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1 }}>
          <Typography variant="subtitle2" component="h3" sx={{ display: 'flex', alignItems: 'center', gap: 1, minHeight: 44 }}>
            <ListIcon fontSize="small" />
            公式列表
          </Typography>
          <RecordBody record={list}>
            {() =>
              formulas.length === 0 ? (
                <EmptyState compact title="暂无薪资公式" description="请先在公式管理中创建公式" />
              ) : (
                formulas.map(formula => (
                  <FormulaCard
                    key={formula.id}
                    formula={formula}
                    run={runOf(formula)}
                    known={runs.value !== undefined}
                    selected={formula === selected}
                    onSelect={() => select(formula.id)}
                  />
                ))
              )
            }
          </RecordBody>
        </Box>
        <div>
          <RecordBody record={runs}>{() => <RunDetail formula={selected} run={runOf(selected)} month={month} />}</RecordBody>
        </div>
      </Box>
    </ModulePage>
  );
}

interface FormulaCardProps {
  formula: HrPayrollFormula;
  run?: HrPayrollCalculationRun;
  /** The month's runs have been loaded. */
  known: boolean;
  selected: boolean;
  onSelect(): void;
}

/**
 * `known` separates "no run this month" from "runs not loaded yet". Without it, each card would
 * claim to be uncalculated until the runs arrive.
 */
function FormulaCard({ formula, run, known, selected, onSelect }: FormulaCardProps) {
  // Has to be spread after the `border` shorthand in the styles below, which would otherwise reset
  // `borderColor`.
  const look = selected ? { borderColor: brandColor.main, backgroundColor: cleanTokens.color.brandSoft } : {};
  // The head count comes from the run if there is one, otherwise from the current assignments:
  // with 12 assigned and a run over 10, the card says 10. `??` lets a run with 0 employees show 0.
  return (
    <ButtonBase
      aria-pressed={selected}
      onClick={onSelect}
      sx={{
        display: 'block',
        p: 1.5,
        textAlign: 'left',
        font: 'inherit',
        border: `1px solid ${uiColors.border}`,
        borderRadius: '8px',
        ...look,
      }}
    >
      <Box sx={spread}>
        <Typography variant="subtitle2" component="span" noWrap>
          {formula.name}
        </Typography>
        {known && (run ? <ToneChip table={runStatuses} code={run.status} /> : <ToneChip label="未核算" />)}
      </Box>
      <Typography component="span" variant="caption" color="textSecondary" sx={{ ...spread, mt: 0.5 }}>
        <span>{run?.totalEmployees ?? formula.assignmentCount} 人</span>
        {run && formatBeijingMinute(run.completedAt)}
      </Typography>
    </ButtonBase>
  );
}

function RunDetail({ formula, run, month }: { formula?: HrPayrollFormula; run?: HrPayrollCalculationRun; month: string }) {
  // Without a run the id is undefined and there is no detail to ask for; the empty states below
  // cover that case.
  const detail = useRecord('hr-pay-run', run?.id, id => enterpriseApi.getHrPayrollCalculation(id), { failureText: '薪资明细加载失败' });
  // The empty list names no cache, as a download changes no stored data. The file name uses the
  // formula name recorded in the run, while the heading above the table shows the formula's
  // current name.
  const download = useSave(
    [],
    async ({ id, formulaName }: HrPayrollCalculationRun) =>
      saveContentAsFile(await enterpriseApi.downloadHrPayrollCalculation(id), `${formulaName}_${month}_薪资明细.xlsx`),
    { failure: '薪资明细下载失败' },
  );
  // `run!` in the click handler holds because the button is enabled only for the status
  // `succeeded`, which a missing run cannot have. Below it there are three cases: a run shows its
  // table, a formula without a run says the month is not calculated, and no formula asks for a
  // choice.
  return (
    <>
      <Box sx={{ ...spread, minHeight: 44, mb: 1 }}>
        <div>
          <Typography variant="subtitle2" component="h3">
            {formula?.name ?? '公式明细'}
          </Typography>
          <Typography variant="caption" color="textSecondary">
            {run
              ? `${runStatuses.label(run.status)} · ${run.totalEmployees} 人 · 完成于 ${formatBeijingMinute(run.completedAt)}`
              : `${month} 尚未核算`}
          </Typography>
        </div>
        <Button
          variant="outlined"
          startIcon={download.busy ? <Spinner placement="inline" /> : <DownloadIcon />}
          disabled={run?.status !== 'succeeded' || detail.loading || download.busy}
          onClick={() => download.run(run!)}
        >
          下载当前数据
        </Button>
      </Box>
      {run ? (
        <RecordBody record={detail}>{value => <PayrollSalaryDetailTable detail={value} />}</RecordBody>
      ) : formula ? (
        <EmptyState title="本月尚未核算" description="上传该公式的 Excel 数据并完成核算后，明细会展示在这里" />
      ) : (
        <EmptyState title="请选择薪资公式" description="从左侧选择一个公式查看薪资明细" />
      )}
    </>
  );
}

function PayrollSalaryDetailTable({ detail }: { detail: PayrollCalculationDetail }) {
  // Rebuilt only when another detail arrives. The prefix in `field ${field.key}` keeps a payroll
  // field whose key is "name" or "number" apart from the two identity columns. `pinnedNetPay` is
  // spread after `title` and `align`, so it may replace those, but not `cell`.
  const columns = useMemo(
    (): Column<PayrollResult>[] => [
      { key: 'name', title: '员工姓名', fixed: 'left', cell: result => <b>{result.employeeIdentity.name}</b> },
      { key: 'number', title: '员工工号', cell: result => result.employeeIdentity.employeeNo },
      ...shownPayrollFields(detail).map(
        (field, _index, fields): Column<PayrollResult> => ({
          key: `field ${field.key}`,
          title: field.name,
          align: 'right',
          ...pinnedNetPay(field, fields),
          // Results are fixed to two decimals before formatting, so 1234.5 goes on as "1234.50";
          // inputs are passed on unrounded. The optional call covers an employee who has no value
          // for the field.
          cell: ({ values }) =>
            field.kind === 'result' ? (
              <span style={costColumnTone(field)}>{formatDecimal(values[field.key]?.toFixed(2), '—')}</span>
            ) : (
              formatExact(values[field.key], '—')
            ),
        }),
      ),
    ],
    [detail],
  );
  // The scroll width allows 150 per column but at least 760: 5 columns would need 750 and get 760,
  // while 8 columns get 1200. The two identity columns are included in the count.
  return (
    <DataTable
      label="薪资明细"
      rows={detail.results}
      columns={columns}
      scroll={{ x: Math.max(760, 150 * columns.length) }}
      empty={{ title: '本月尚未核算' }}
    />
  );
}
