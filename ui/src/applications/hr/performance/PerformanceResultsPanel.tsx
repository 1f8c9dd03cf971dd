/*
 * Shows the finished performance results in a table that can be filtered, with a drawer for the
 * details of one result and a reset that clears an assessment. The filter form edits its own copy
 * of the query, and the ledger gets it only on a search or a reset of the filter. A click on a
 * row's view command keeps that row as the drawer's subject, and the drawer loads the full
 * assessment by its id. The table and the drawer share one reset path with one confirmation.
 */
import { type FormEvent, useMemo, useState } from 'react';
import type { HrPerformanceResult, PerformanceResultsQuery } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  BeijingDateTimePicker,
  Box,
  Button,
  type Column,
  confirm,
  DataTable,
  DepartmentTreeSelect,
  FilterBar,
  formatBeijingMinute,
  isHrFeatureEnabled,
  MemberAvatar,
  OverlayFrame,
  PersonnelPanel,
  RecordBody,
  RefreshIcon,
  SearchIcon,
  TextField,
  ToneChip,
  Typography,
  useLedger,
  useRecord,
  useSave,
} from '../../../kit';
import { CutText } from '../CutText';
import { NameCell } from '../NameCell';

/**
 * Used for the first load, the initial form and the reset of the filter, so the three agree.
 */
const noFilter: PerformanceResultsQuery = { cycleMonth: '', departmentId: '', query: '' };
const resetQuestion = {
  title: '确认重置考核',
  message: '此员工本月的考核数据将被清空，员工与直属上级需要重新完成绩效考核。',
  confirmText: '确认重置',
  busyText: '重置中…',
  danger: true,
};

/**
 * Missing texts fall back with `||`, which also replaces an empty string. The score uses `??`
 * instead, so that a real 0 is shown and not a dash.
 */
const columns: Column<HrPerformanceResult>[] = [
  {
    title: '员工信息',
    cell: ({ employee }) => (
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <MemberAvatar name={employee.realName || '?'} />
        <div>
          <NameCell name={employee.realName || '未命名员工'} notes={[`工号：${employee.employeeNo || '—'}`]} />
        </div>
      </Box>
    ),
  },
  { title: '部门', key: 'department', cell: result => result.employee.departmentName || '—' },
  { title: '考核月份', cell: result => result.cycle.cycleMonth },
  { title: '加权得分', cell: result => <b>{result.weightedScore ?? '—'}</b> },
  { title: '最终等级', cell: result => <ToneChip label={result.finalGrade || '—'} tone="attention" /> },
  { title: '直属上级', cell: result => result.supervisor?.realName || '—' },
  { title: '考核评语', cell: result => <CutText text={result.managerComment || '—'} maxWidth={260} /> },
  { title: '完成时间', cell: result => formatBeijingMinute(result.approvedAt) },
];

export function PerformanceResultsPanel() {
  const departments = isHrFeatureEnabled('department');
  // The `key` of the department column serves to leave it out when departments are switched off.
  // The memo keeps the same array while the user types in the filter, which renders this panel
  // again on every keystroke.
  const shownColumns = useMemo(() => columns.filter(column => departments || column.key !== 'department'), [departments]);
  // What the form shows, not what the table shows: typing alone doesn't start a search.
  const [edited, setEdited] = useState(noFilter);
  // The row whose details are open; undefined means that no drawer is mounted.
  const [shown, show] = useState<HrPerformanceResult>();
  const ledger = useLedger('hr-performance-results', query => enterpriseApi.listHrPerformanceResults(query), noFilter, {
    failureText: '用户评定结果加载失败',
  });
  // Uses the ledger's cache name, which ties the reset to the list that it changes.
  const reset = useSave('hr-performance-results', (id: string) => enterpriseApi.resetHrPerformanceAssessment(id), {
    success: '已重置，员工与直属上级需要重新完成考核',
    failure: '重置失败',
  });

  // The request runs inside the confirmation, which can therefore show its busy text meanwhile.
  // The drawer closes only if the confirmation reports success; after a refusal or a failure it
  // stays open. Called from the table, there is no drawer to close.
  async function askReset({ id }: HrPerformanceResult) {
    if (await confirm(resetQuestion, () => reset.run(id))) show(undefined);
  }

  return (
    <>
      <PerformanceResultsFilter
        value={edited}
        onChange={setEdited}
        onSubmit={() => ledger.search({ ...edited, query: edited.query.trim() })}
        onReset={() => {
          // Two steps, because the form and the table hold the query separately. The search gets
          // the constant itself, as `edited` still has its old value until the next render.
          setEdited(noFilter);
          ledger.search(noFilter);
        }}
      />
      <DataTable
        data-performance-final-results-table=""
        ledger={ledger}
        dense
        columns={shownColumns}
        commands={result => [
          { label: '查看', onClick: () => show(result) },
          { label: '重置', danger: true, onClick: () => askReset(result) },
        ]}
        scroll={{ x: departments ? 1420 : 1280 }}
        pager="pages"
        pagerLook={{ fixedSize: true }}
        whileLoading="replace"
        hideHeaderWhenEmpty
        empty={{
          title: '暂无已完成的用户评定结果',
          description: '直属上级提交最终评定后，结果会立即展示在这里。',
          'data-performance-final-results-empty': '',
        }}
      />
      {shown && <PerformanceResultDrawer result={shown} onReset={() => askReset(shown)} onClose={() => show(undefined)} />}
    </>
  );
}

/**
 * Keeps no state of its own: every input passes up a full copy of the query with one field
 * replaced. As a form, it also searches when Enter is pressed in the text field.
 */
function PerformanceResultsFilter({
  value,
  onChange,
  onSubmit,
  onReset,
}: {
  value: PerformanceResultsQuery;
  onChange(value: PerformanceResultsQuery): void;
  onSubmit(): void;
  onReset(): void;
}) {
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    onSubmit();
  };
  // The field has no visible label, so the same text serves as placeholder and as its accessible
  // name.
  const search = '搜索员工姓名或工号';
  return (
    <FilterBar component="form" onSubmit={submit}>
      <BeijingDateTimePicker
        mode="month"
        label="考核月份"
        placeholder="全部月份"
        alwaysShrinkLabel
        value={value.cycleMonth}
        onChange={cycleMonth => onChange({ ...value, cycleMonth })}
      />
      {isHrFeatureEnabled('department') && (
        <DepartmentTreeSelect
          size="small"
          allowAll
          allLabel="全部部门"
          placeholder="所属部门"
          value={value.departmentId}
          onChange={departmentId => onChange({ ...value, departmentId })}
        />
      )}
      <TextField
        placeholder={search}
        value={value.query}
        onChange={event => onChange({ ...value, query: event.target.value })}
        slotProps={{ htmlInput: { 'aria-label': search } }}
      />
      <Button type="submit" variant="contained" startIcon={<SearchIcon />}>
        搜索
      </Button>
      <Button color="inherit" startIcon={<RefreshIcon />} onClick={onReset}>
        重置筛选
      </Button>
    </FilterBar>
  );
}

const spread = { display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 1 };
const Caption = ({ children }: { children: string }) => (
  <Typography component="div" variant="caption" color="textSecondary">
    {children}
  </Typography>
);

/**
 * The title line comes from the list row and is there at once, while the scores, items and comment
 * wait for the assessment to load. The reset button is part of the loaded content, so it can't be
 * used from the drawer before the details are shown.
 */
function PerformanceResultDrawer({ result, onReset, onClose }: { result: HrPerformanceResult; onReset(): void; onClose(): void }) {
  // Read by the id of the result, so a different result gets its own record.
  const record = useRecord('hr-assessment', result.id, id => enterpriseApi.getHrPerformanceAssessment(id), {
    failureText: '结果详情加载失败',
  });
  return (
    <OverlayFrame
      as="drawer"
      width={700}
      title="用户评定结果详情"
      subtitle={`${result.employee.realName || '员工'} · ${result.cycle.cycleMonth}`}
      closeLabel="关闭结果详情"
      onClose={onClose}
    >
      <RecordBody record={record} minHeight={300}>
        {({ assessment: { weightedScore, finalGrade, items, managerComment } }) => (
          <Box sx={{ display: 'grid', gap: 1.5 }}>
            <PersonnelPanel style={spread}>
              <div>
                <Caption>最终结果</Caption>
                <Typography variant="h4" component="div">
                  {weightedScore ?? '—'} 分 · {finalGrade || '—'}
                </Typography>
              </div>
              <Button variant="outlined" color="error" onClick={onReset}>
                重置考核
              </Button>
            </PersonnelPanel>
            <PersonnelPanel style={{ display: 'grid', gap: 1.5 }}>
              <Typography variant="subtitle2" component="h3">
                员工考核项
              </Typography>
              {items.map(({ id, name, score, weight, indicator, selfReview }) => (
                <div key={id}>
                  <Box sx={spread}>
                    <b>{name}</b>
                    <span>
                      {score} 分 · {weight}%
                    </span>
                  </Box>
                  <Caption>{indicator}</Caption>
                  {selfReview}
                </div>
              ))}
            </PersonnelPanel>
            <PersonnelPanel tone="soft">
              <Caption>考核评语</Caption>
              {managerComment || '—'}
            </PersonnelPanel>
          </Box>
        )}
      </RecordBody>
    </OverlayFrame>
  );
}
