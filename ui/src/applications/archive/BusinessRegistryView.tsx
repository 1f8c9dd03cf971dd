/*
 * Shows the business registry data of one archive subject in one of three modes: the profile, the
 * relations or the licences. BusinessRegistryView loads the data and passes it down, so the
 * sections below it do not fetch anything themselves. The three editable tables share
 * useRecordActions, which holds the state of the open editor and returns the add button, the
 * action column and the editor element for its caller to place. Loading and deleting both name
 * 'archive-registry', as does the save in the editor.
 */
import { type ReactNode, useState } from 'react';
import type { BusinessRegistryData, EnterpriseLicense } from '../../../../common/api/archive';
import { enterpriseApi } from '../../api';
import {
  AddIcon,
  Box,
  Button,
  type Column,
  confirm,
  DataTable,
  DeleteIcon,
  DetailGrid,
  DownloadIcon,
  EditIcon,
  EmptyState,
  IconButton,
  NoticeAlert,
  PersonnelSectionHeader,
  PersonnelTabs,
  RegionalLoading,
  SectionCard,
  Tab,
  ToneChip,
  Tooltip,
  Typography,
  useRecord,
  useSave,
} from '../../kit';
import { BusinessRecordEditor } from './BusinessRecordEditor';
import { LicenseDownloadDialog } from './LicenseDownloadDialog';
import { type RecordKind, type RegistryRecords, recordKinds } from './recordKinds';
import { licenseColumns, personnelColumns, relationColumns, shareholderColumns } from './registryColumns';
import { registryEntries, registryRiskHints } from './registryTexts';

interface ViewProps {
  archiveSubjectId: string;
  mode: 'external-profile' | 'relations' | 'licenses';
  /**
   * Without it the add, edit and delete buttons are left out, while downloading a licence stays
   * possible.
   */
  canEdit: boolean;
}

/**
 * Loading is checked before missing data, so the notice about absent data does not flash up during
 * the first request.
 */
export function BusinessRegistryView(props: ViewProps) {
  const { value: data, loading } = useRecord('archive-registry', props.archiveSubjectId, id => enterpriseApi.getBusinessData(id), {
    failureText: '企业外部数据加载失败',
  });
  if (loading) return <RegionalLoading minHeight={360} />;
  if (!data) return <NoticeAlert severity="warning">暂无外部工商数据。</NoticeAlert>;
  if (props.mode === 'external-profile') return <RegistryProfile data={data} />;
  return props.mode === 'relations' ? <Relations {...props} data={data} /> : <Licenses {...props} data={data} />;
}

/**
 * Hints and entries are derived from the data on each render. With 12 entries the chip reads "12
 * 项"; with none it reads "未查询" and the empty state replaces the grid.
 */
function RegistryProfile({ data }: { data: BusinessRegistryData }) {
  const hints = registryRiskHints(data);
  const entries = registryEntries(data.externalProfile);
  return (
    <>
      {hints.length > 0 && (
        <NoticeAlert severity="warning" colorMode="semantic">
          {hints.map((hint, index) => (
            <div key={index}>{hint}</div>
          ))}
        </NoticeAlert>
      )}
      <SectionCard
        title="工商资料"
        extra={<ToneChip label={entries.length > 0 ? `${entries.length} 项` : '未查询'} />}
        sx={{ '& dl': { gridTemplateColumns: { xs: '1fr', sm: '1fr 1fr' } }, '& dd': { fontWeight: 600 } }}
      >
        {entries.length > 0 ? <DetailGrid values={entries} /> : <EmptyState compact title="暂无工商资料" />}
      </SectionCard>
    </>
  );
}

/**
 * Both hooks run whichever tab is open, as React requires, and each keeps its own editor state.
 * The editors stand outside the tab conditions, so they do not depend on which table is mounted.
 * The tab counts come from the same arrays as the rows; the relations table gets no action column.
 */
function Relations({ data: { shareholders, personnel, graph }, ...view }: ViewProps & { data: BusinessRegistryData }) {
  const [tab, setTab] = useState('shareholders');
  const holders = useRecordActions('shareholder', view);
  const people = useRecordActions('personnel', view);
  return (
    <>
      <PersonnelSectionHeader title="股权与关系" description="股东、主要人员与关联主体" />
      <PersonnelTabs aria-label="股权与关系" value={tab} onChange={(_, next) => setTab(next)}>
        <Tab value="shareholders" label={`股东 ${shareholders.length}`} />
        <Tab value="personnel" label={`主要人员 ${personnel.length}`} />
        <Tab value="relations" label={`关联关系 ${graph.edges.length}`} />
      </PersonnelTabs>
      {tab === 'shareholders' && (
        <TableSection
          title="股东信息"
          extra={holders.addButton('新增股东')}
          rows={shareholders}
          columns={[...shareholderColumns, holders.column()]}
          empty="暂无股东信息"
        />
      )}
      {tab === 'personnel' && (
        <TableSection
          title="主要人员"
          extra={people.addButton('新增人员')}
          rows={personnel}
          columns={[...personnelColumns, people.column()]}
          empty="暂无主要人员"
        />
      )}
      {tab === 'relations' && <TableSection title="企业关系" rows={graph.edges} columns={relationColumns(graph)} empty="暂无企业关系" />}
      {holders.editor}
      {people.editor}
    </>
  );
}

/**
 * Passing a callback to column puts the download button in front of the edit actions for every
 * user, so a reader sees it in place of the "只读" text.
 */
function Licenses({ data, ...view }: ViewProps & { data: BusinessRegistryData }) {
  // Holds the licence whose download dialog is open; undefined means that no dialog is shown.
  const [downloading, setDownloading] = useState<EnterpriseLicense>();
  const { addButton, column, editor } = useRecordActions('license', view);
  const actions = column(license => (
    <IconAction title="下载" icon={<DownloadIcon fontSize="small" />} onClick={() => setDownloading(license)} />
  ));
  return (
    <>
      <PersonnelSectionHeader title="证照" description="企业证照、有效期与水印下载" actions={addButton('新增证照')} />
      <TableSection title="证照档案" rows={data.licenses} columns={[...licenseColumns, actions]} scroll={{ x: 820 }} empty="暂无证照档案" />
      {editor}
      {downloading && (
        <LicenseDownloadDialog license={downloading} archiveSubjectId={view.archiveSubjectId} onClose={() => setDownloading(undefined)} />
      )}
    </>
  );
}

/** The card is the table's frame: no padding and no second border inside it. */
const flushTable = { '&& > :last-child': { p: 0 }, '&& [data-table-box]': { border: 0, borderRadius: 0 } };

/**
 * Takes out the card's own props and passes the rest (rows, columns, scroll) on to the table. The
 * title serves twice, as the card heading and as the table's label.
 */
function TableSection<Row>({
  title,
  extra,
  empty,
  ...table
}: {
  title: string;
  extra?: ReactNode;
  rows: Row[];
  columns: Column<Row>[];
  scroll?: { x: number };
  empty: string;
}) {
  return (
    <SectionCard title={title} extra={extra} sx={flushTable}>
      <DataTable {...table} label={title} empty={{ title: empty }} />
    </SectionCard>
  );
}

/** Adding, editing and deleting the records of one kind, for users with the edit right. */
function useRecordActions<Kind extends RecordKind>(kind: Kind, { archiveSubjectId, canEdit }: ViewProps) {
  type Row = RegistryRecords[Kind];
  const { nameOf, remove } = recordKinds[kind];
  // Has three states: undefined is closed, {} is open for a new record, and { record } is open for
  // editing that one. A bare record could not tell the first two apart.
  const [editing, setEditing] = useState<{ record?: Row }>();
  const removal = useSave('archive-registry', (id: string) => remove(id, archiveSubjectId), { success: '记录已删除', failure: '删除失败' });
  // Nothing is deleted until the dialog is confirmed, because the request sits in the callback.
  // The callback returns the promise of removal.run, which lets confirm follow its outcome.
  const askToDelete = (record: Row) =>
    confirm({ title: '删除记录', message: `确认删除“${nameOf(record)}”？`, confirmText: '删除', danger: true }, () =>
      removal.run(record.id),
    );

  // The editor is mounted while editing is set and unmounted on close, so each opening starts with
  // a new form.
  return {
    editor: editing && (
      <BusinessRecordEditor
        kind={kind}
        editing={editing.record}
        archiveSubjectId={archiveSubjectId}
        onClose={() => setEditing(undefined)}
      />
    ),
    // Yields false without the edit right, which React renders as nothing, so callers can place
    // the result unconditionally.
    addButton: (text: string) =>
      canEdit && (
        <Button variant="outlined" startIcon={<AddIcon />} onClick={() => setEditing({})}>
          {text}
        </Button>
      ),
    /** `forEverybody` renders the actions that need no edit right. */
    column: (forEverybody?: (record: Row) => ReactNode): Column<Row> => ({
      title: '操作',
      // With the edit right a row shows the shared actions, edit and delete. Without it the row
      // shows the shared actions alone, or "只读" if the column has none, so the cell is not left
      // blank.
      cell: record => (
        <Box sx={{ whiteSpace: 'nowrap' }}>
          {forEverybody?.(record)}
          {canEdit && <IconAction title="编辑" icon={<EditIcon fontSize="small" />} onClick={() => setEditing({ record })} />}
          {canEdit && <IconAction title="删除" color="error" icon={<DeleteIcon fontSize="small" />} onClick={() => askToDelete(record)} />}
          {!canEdit && !forEverybody && (
            <Typography variant="caption" color="textSecondary">
              只读
            </Typography>
          )}
        </Box>
      ),
    }),
  };
}

/**
 * Title and icon are taken out and the remaining props reach the button, so an omitted color
 * leaves the button's default in place. The tooltip carries the text that the icon lacks.
 */
function IconAction({ title, icon, ...button }: { title: string; icon: ReactNode; color?: 'error'; onClick(): void }) {
  return (
    <Tooltip title={title}>
      <IconButton size="small" {...button}>
        {icon}
      </IconButton>
    </Tooltip>
  );
}
