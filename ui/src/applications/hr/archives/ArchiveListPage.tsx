/*
 * Lists the employee archives with search, filters, paging and commands for each row. The ledger
 * is created by the caller with the hook exported here and passed in; the table, the filter bar
 * and the page caption all read from that one object. Opening and editing are handed to callbacks,
 * while deletion is carried out here after a confirmation. The header has two figures of its own,
 * the pending tasks and the archive overview, which load independently of the table.
 */
import { type ReactNode, useEffect } from 'react';
import type { HrEmployeeArchiveSummary } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  Box,
  Button,
  ChoiceFilter,
  type Column,
  type Command,
  CoverButton,
  DataTable,
  DepartmentTreeSelect,
  isHrFeatureEnabled,
  MemberAvatar,
  MemberIcon,
  ModulePage,
  SearchField,
  SearchIcon,
  ToneChip,
  Typography,
  toast,
  useLedger,
  useMediaQuery,
  useRecord,
  useSave,
} from '../../../kit';
import { EmployeeTagChips } from './EmployeeTagChips';
import { employmentStatusOptions } from './model/archiveFields';
import { departmentText } from './model/archiveTexts';

/**
 * The caller decides on the right to manage. It controls only the edit and delete commands;
 * viewing stays open to everyone who sees the list.
 */
export interface ArchiveActions {
  canManage: boolean;
  onOpenArchive(archiveId: string): void;
  onEditArchive(archiveId: string): void;
}

type ArchiveLedger = ReturnType<typeof useArchiveLedger>;

/**
 * Because the ledger lives with the caller, search, filters and page can outlast this page while
 * another one is shown. An empty string in a filter means no restriction.
 */
export const useArchiveLedger = () =>
  useLedger(
    'hr-archives',
    query => enterpriseApi.listHrEmployeeArchives(query),
    { keyword: '', employmentStatus: '', departmentId: '' },
    { pageSize: 12, failureText: '加载员工档案失败' },
  );

/**
 * Shared with the drafts box, so that both ask the same question before deleting. The name appears
 * in that question, so callers with unnamed records should pass a substitute.
 */
export const deleteCommand = (name: string, onClick: Command['onClick']): Command => ({
  label: '删除',
  danger: true,
  ask: { title: '确认删除', message: `确定删除“${name}”吗？删除后不会在列表中显示。`, confirmText: '删除' },
  onClick,
});

export function ArchiveListPage({
  ledger,
  navigation,
  canManage,
  onOpenArchive,
  onEditArchive,
  onOpenTasks,
}: ArchiveActions & { ledger: ArchiveLedger; navigation: ReactNode; onOpenTasks(): void }) {
  // Counts as 0 until a value is there, and at 0 the button shows no number: three tasks give
  // "员工待办 · 3", none give "员工待办".
  const pending = useRecord('hr-lifecycle-tasks', 'count', () => enterpriseApi.getHrEmployeeLifecyclePendingCount()).value?.count ?? 0;
  // The table's ledger and the header summary use this same name, which ties the deletion to both
  // of them. A different name would leave their figures unconnected to it.
  const remove = useSave('hr-archives', (id: string) => enterpriseApi.deleteHrEmployeeArchive(id), { failure: '删除失败' });
  const columns = useColumns(onOpenArchive);
  // With 25 archives and 12 per page the caption counts ceil(25 / 12) = 3 pages. An empty list
  // would give 0, so the caption uses at least 1.
  const { total, page, pageSize } = ledger;
  return (
    <ModulePage
      data-personnel-records-page=""
      title="档案管理"
      description={<RecordsHeaderSummary />}
      actions={
        <Box data-records-header-actions="" sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
          {navigation}
          <Button variant="outlined" onClick={onOpenTasks}>
            员工待办{pending > 0 && ` · ${pending}`}
          </Button>
        </Box>
      }
    >
      <DataTable
        data-records-table-card=""
        label="员工档案"
        dense
        ledger={ledger}
        columns={columns}
        toolbar={<Filters ledger={ledger} />}
        pagerLook={{
          'data-personnel-record-pagination': '',
          fixedSize: true,
          caption: `共 ${total} 份档案，第 ${page}/${Math.max(1, Math.ceil(total / pageSize))} 页，每页 ${pageSize} 条`,
        }}
        commands={({ id, realName }) => [
          { label: '查看档案', onClick: () => onOpenArchive(id) },
          { label: '编辑', hidden: !canManage, onClick: () => onEditArchive(id) },
          { ...deleteCommand(realName, () => remove.run(id)), hidden: !canManage },
        ]}
        empty={narrowed => ({
          'data-records-empty-state': '',
          ...(narrowed
            ? {
                icon: <SearchIcon />,
                title: '没有找到匹配档案',
                description: '可以调整搜索词或筛选条件，再重新查找员工档案。',
                actionLabel: '清空筛选',
                onAction: ledger.clearFilters,
              }
            : { icon: <MemberIcon />, title: '还没有员工档案', description: '新建档案后可随时保存草稿，并由有权限的成员继续补全。' }),
        })}
      />
    </ModulePage>
  );
}

function RecordsHeaderSummary() {
  const { value, error } = useRecord('hr-archives', 'overview', () => enterpriseApi.getHrEmployeeArchiveOverview());
  // A failed reload doesn't count as long as earlier figures are there; they stay visible and no
  // message appears.
  const failed = error !== undefined && !value;
  // Runs when the failure begins and not on each render, so one failure gives one message.
  useEffect(() => {
    if (failed) toast.error('部分档案概览数据加载失败，请稍后刷新');
  }, [failed]);
  // The dashes stand in for missing figures only. A real 0 is displayed as 0.
  const { total = '—', employed = '—', drafts = '—' } = value?.overview ?? {};
  return (
    <span data-records-header-summary="">
      集中管理员工档案、任职资料与补全状态 · 全部档案 {total} 人 · 当前在职 {employed} 人 · 待补全草稿 {drafts} 份
    </span>
  );
}

/**
 * Each control passes on just its own field and leaves the other filters to the ledger. The
 * department choice depends on the same feature switch as the department column, so the two appear
 * and vanish together.
 */
function Filters({ ledger: { filters, filter, search, narrowed, clearFilters } }: { ledger: ArchiveLedger }) {
  return (
    <>
      <SearchField
        trims
        label="搜索员工档案"
        placeholder="搜索真实姓名、别名或工号"
        buttonText="搜索"
        value={filters.keyword}
        onSearch={keyword => search({ keyword })}
      />
      <ChoiceFilter
        label="在职状态"
        value={filters.employmentStatus}
        options={[{ value: '', label: '全部状态' }, ...employmentStatusOptions]}
        onChange={employmentStatus => filter({ employmentStatus })}
      />
      {isHrFeatureEnabled('department') && (
        <DepartmentTreeSelect allowAll value={filters.departmentId} onChange={departmentId => filter({ departmentId })} />
      )}
      {narrowed && (
        <Button color="inherit" onClick={clearFilters}>
          清空筛选
        </Button>
      )}
    </>
  );
}

function useColumns(onOpenArchive: ArchiveActions['onOpenArchive']) {
  // Both width queries are hooks and must run on every render, so they stand before the list and
  // not inside its conditions.
  const isMedium = useMediaQuery(theme => theme.breakpoints.up('md'));
  const isSmall = useMediaQuery(theme => theme.breakpoints.up('sm'));
  // Columns that don't apply are false and are filtered out at the end, which keeps the order
  // readable in one place. Below the sm width the job level, position and tags are dropped; from
  // sm the level returns, and from md all three are shown.
  const columns: (Column<HrEmployeeArchiveSummary> | false)[] = [
    { title: '员工信息', cell: row => <EmployeeArchiveIdentityCell row={row} onOpen={() => onOpenArchive(row.id)} /> },
    { title: '工号', cell: row => row.employeeNo || '—' },
    isHrFeatureEnabled('department') && { title: '部门名称', cell: row => departmentText(row) || '—' },
    isMedium && { title: '岗位', cell: row => row.positionName || '—' },
    isMedium && { title: '员工分类', cell: row => <EmployeeTagChips tags={row.tags} /> },
    isSmall && { title: '职级', cell: row => (row.jobLevel ? <ToneChip label={row.jobLevel} /> : '—') },
    { title: '手机号', cell: row => row.mobile || '—' },
  ];
  return columns.filter(column => column !== false);
}

function EmployeeArchiveIdentityCell({ row, onOpen }: { row: HrEmployeeArchiveSummary; onOpen(): void }) {
  // A name of blanks becomes empty here, so the avatar, the visible text and the button's label
  // all use their substitutes.
  const name = row.realName.trim();
  // The relative position gives the covering button this cell as its frame, and the isolation
  // keeps stacking inside the cell from affecting the rest of the table.
  return (
    <Box sx={{ position: 'relative', isolation: 'isolate', display: 'flex', alignItems: 'center', gap: 1 }}>
      <MemberAvatar name={name || '未'} url={row.avatarUrl} />
      {/* Long texts in other columns may not take the room of a name of six characters. */}
      <Box component="span" sx={{ display: 'grid', minWidth: 110, maxWidth: 180 }}>
        <Typography noWrap variant="caption" sx={{ fontWeight: 600 }}>
          姓名：{name || '未填写姓名'}
        </Typography>
        <Typography noWrap variant="caption" color="textSecondary">
          别名：{row.aliasName.trim() || '—'}
        </Typography>
      </Box>
      <CoverButton
        data-employee-archive-identity=""
        data-employee-archive-identity-trigger=""
        aria-label={`查看员工档案：${name || '未命名员工'}`}
        onClick={onOpen}
      />
    </Box>
  );
}
