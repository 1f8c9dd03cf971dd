/*
 * Shows past approval records as a filterable table, with a card for each record in narrow
 * windows, a detail drawer and an export dialog. The ledger is the shared state: the filter bar
 * changes its filters, the table and cards draw its rows, and the export dialog receives its
 * filters plus the form fields found in those rows. A row command opens the drawer, whereas the
 * export is opened from outside, by a parent that calls `openExport` through the ref.
 */
import { type Ref, useImperativeHandle, useState } from 'react';
import type { ApprovalHistoryFilters, ApprovalInstance } from '../../../../../common/api/approval';
import { enterpriseApi } from '../../../api';
import {
  BeijingDateTimePicker,
  Box,
  ChoiceFilter,
  type Column,
  DataTable,
  FilterBar,
  formatBeijingMinute,
  PersonnelToolbar,
  SearchField,
  ToneChip,
  useLedger,
  useRecord,
} from '../../../kit';
import { row } from '../look';
import { Named } from '../texts';
import { ApprovalDetailDrawer } from './ApprovalDetailDrawer';
import { ApprovalExportDialog } from './ApprovalExportDialog';
import { approvalInstanceStatuses } from './approvalCodes';
import { RecordCard } from './RecordCard';

type Filters = Required<ApprovalHistoryFilters>;
/**
 * An empty string means that a filter is not set. Every key is present, so the inputs can read
 * their values directly, and the export drops the unset ones: with only a status chosen it
 * receives just `status`.
 */
const noFilters: Filters = { keyword: '', status: '', templateId: '', departmentId: '', submittedFrom: '', submittedTo: '' };

/**
 * Used by both the status column and the card, so that a record looks the same in either layout.
 */
const statusChip = (record: ApprovalInstance) => <ToneChip table={approvalInstanceStatuses} code={record.instanceStatus} />;
const columns: Column<ApprovalInstance>[] = [
  { title: '审批单号', cell: record => <Named name={record.instanceNo} /> },
  { title: '审批模板', cell: record => <Named bold={false} name={record.templateName} caption={`版本 ${record.templateVersionNo}`} /> },
  { title: '申请人', dataIndex: 'initiatorName' },
  { title: '申请部门', cell: record => record.initiatorDepartmentName || '—' },
  { title: '提交时间', cell: record => formatBeijingMinute(record.submittedAt) },
  { title: '状态', cell: statusChip },
];

export function ApprovalHistoryPanel({ ref }: { ref?: Ref<{ openExport(): void }> }) {
  const ledger = useLedger('approval-records', query => enterpriseApi.listApprovalHistory(query), noFilters, {
    failureText: '加载审批记录失败',
  });
  // Doubles as the open flag: while the id is empty the drawer is not mounted, so closing it also
  // discards its local state.
  const [detailId, setDetailId] = useState('');
  const [exportOpen, setExportOpen] = useState(false);
  // Without a dependency list the handle is rebuilt on each render. The parent notices no
  // difference, because the handle only calls a state setter.
  useImperativeHandle(ref, () => ({ openExport: () => setExportOpen(true) }));
  const commands = (record: ApprovalInstance) => [{ label: '查看详情', onClick: () => setDetailId(record.id) }];
  // Covers the loaded rows only. Records of one template repeat the same field keys, so the list
  // passes through a Map before it reaches the export dialog: the last definition wins but keeps
  // the place of the first. Keys a, b, a give two fields, the later a and then b.
  const fields = ledger.rows.flatMap(record => record.templateSnapshot.form?.fields ?? []);

  return (
    <>
      <HistoryFilters filters={ledger.filters} onChange={ledger.filter} onSearch={ledger.search} />
      <DataTable
        label="审批记录"
        ledger={ledger}
        columns={columns}
        commands={commands}
        pager="always"
        card={record => (
          <RecordCard
            record={record}
            caption={`${record.instanceNo} · 版本 ${record.templateVersionNo}`}
            chip={statusChip(record)}
            noDepartment="—"
            commands={commands(record)}
          />
        )}
        empty={{ title: '暂无审批记录', description: '员工提交审批后，历史单据会展示在这里' }}
      />
      {detailId && <ApprovalDetailDrawer instanceId={detailId} onClose={() => setDetailId('')} />}
      <ApprovalExportDialog
        open={exportOpen}
        filters={Object.fromEntries(Object.entries(ledger.filters).filter(([, value]) => value))}
        formFields={[...new Map(fields.map(field => [field.key, field])).values()]}
        onClose={() => setExportOpen(false)}
      />
    </>
  );
}

interface HistoryFiltersProps {
  filters: Filters;
  onChange(change: Partial<Filters>): void;
  onSearch(change: Partial<Filters>): void;
}

/**
 * The keyword is passed to `onSearch`, the selects and dates to `onChange`. Each call carries only
 * the filter that changed.
 */
function HistoryFilters({ filters, onChange, onSearch }: HistoryFiltersProps) {
  const { value: options } = useRecord('approval-filter-options', 'all', () => enterpriseApi.listApprovalHistoryFilterOptions(), {
    failureText: '加载审批筛选项失败',
  });
  // The default applies while there are no options yet; the select then offers just its entry for
  // everything.
  const named = (entries: { id: string; name: string }[] = []) => entries.map(({ id, name }) => ({ value: id, label: name }));
  // `as const` keeps the keys as literal types, so `filters[key]` is typed as a filter value and a
  // misspelt key does not compile.
  const selects = [
    { key: 'status', label: '审批状态', all: '全部状态', choices: approvalInstanceStatuses.options },
    { key: 'templateId', label: '审批模板', all: '全部模板', choices: named(options?.templates) },
    { key: 'departmentId', label: '申请部门', all: '全部部门', choices: named(options?.departments) },
  ] as const;
  // Common to both pickers, which also limit each other: a chosen start date becomes the `min` of
  // the end date and the reverse. An empty date is turned into undefined, so it sets no limit.
  const day = { mode: 'date', alwaysShrinkLabel: true, fullWidth: false } as const;
  return (
    <FilterBar>
      <PersonnelToolbar style={{ flex: 1, rowGap: 2 }}>
        <SearchField value={filters.keyword} onSearch={keyword => onSearch({ keyword })} placeholder="搜索单号、申请人或模板" width={320} />
        {selects.map(({ key, label, all, choices }) => (
          <ChoiceFilter
            key={key}
            labelled
            label={label}
            width={140}
            value={filters[key]}
            options={[{ value: '', label: all }, ...choices]}
            onChange={value => onChange({ [key]: value })}
          />
        ))}
        <Box sx={row}>
          <BeijingDateTimePicker
            {...day}
            label="开始日期"
            value={filters.submittedFrom}
            max={filters.submittedTo || undefined}
            onChange={(submittedFrom: string) => onChange({ submittedFrom })}
          />
          <BeijingDateTimePicker
            {...day}
            label="结束日期"
            value={filters.submittedTo}
            min={filters.submittedFrom || undefined}
            onChange={(submittedTo: string) => onChange({ submittedTo })}
          />
        </Box>
      </PersonnelToolbar>
    </FilterBar>
  );
}
