/*
 * Lays out a ledger page for any kind of legal record and controls its dialogs. The caller
 * supplies the texts, columns and functions that draw the form, detail and recognition dialogs,
 * and passes in records, which owns the rows, search, deletion and error. This component keeps
 * only which dialogs are open, and gives each one a function that closes it. Row clicks, the name
 * link and the row commands all work by setting that state.
 */
import { type ReactNode, useState } from 'react';
import {
  Box,
  Button,
  type Column,
  fontSizes,
  Link,
  lineClamp,
  oneLine,
  PersonnelTabs,
  SearchField,
  SparkIcon,
  Tab,
  uiColors,
} from '../../kit';
import { LegalLedgerTable } from './LegalLedgerTable';
import { LegalErrorAlert, LegalPage } from './LegalPage';
import { LegalSubjectSelect } from './LegalSubjectSelect';
import type { LegalSubjectContext } from './legalSubjects';
import type { LegalLedger } from './useLegalLedger';

/**
 * Row is the record type of one ledger. The page never looks into a row itself; it reads and draws
 * it through the functions given here.
 */
interface LegalLedgerPageProps<Row> {
  title: string;
  subtitle: string;
  createText: string;
  searchHint: string;
  empty: { title: string; description: string };
  tabs: readonly { key: string; label: string }[];
  tab: string;
  onTab(key: string): void;
  subjects: LegalSubjectContext;
  /**
   * Other filters may exist, but this page needs to know only the keyword, which its search field
   * changes.
   */
  records: LegalLedger<Row, { keyword: string }>;
  /** Further filters. */
  filters?: ReactNode;
  name: { title: string; of(row: Row): string; note?(row: Row): string };
  columns: Column<Row>[];
  /** Asked before a row is deleted. */
  question(row: Row): string;
  /**
   * Called with undefined to create a record and with a row to edit it.
   */
  form(row: Row | undefined, onClose: () => void): ReactNode;
  /**
   * onEdit takes the row to edit, so a detail dialog that has loaded a fuller record can pass that
   * on instead of the listed one.
   */
  detail(row: Row, onClose: () => void, onEdit: (row: Row) => void): ReactNode;
  recognition(onClose: () => void): ReactNode;
}

/** A ledger page with its search, detail, form, AI recognition and deletion. */
export function LegalLedgerPage<Row extends object>(props: LegalLedgerPageProps<Row>) {
  const { title, subtitle, createText, searchHint, empty, tabs, tab, onTab, subjects, records, filters, name, columns } = props;
  const { ledger } = records;
  // Keeps the row object as it was when clicked; reloading the list does not replace it.
  const [shown, setShown] = useState<Row>();
  // Has three states: undefined for closed, 'new' for an empty form, and a row for editing that
  // row.
  const [editing, setEditing] = useState<Row | 'new'>();
  const [recognising, setRecognising] = useState(false);

  // Placed before the caller's columns. The name is a real button, so the detail can be opened by
  // keyboard; if its click also reaches the row, the same row is merely set again.
  const nameColumn: Column<Row> = {
    key: 'name',
    title: name.title,
    cell: row => (
      <>
        <Link
          component="button"
          type="button"
          underline="hover"
          title={name.of(row)}
          sx={{ ...lineClamp(2), textAlign: 'left', font: 'inherit' }}
          onClick={() => setShown(row)}
        >
          {name.of(row)}
        </Link>
        {name.note?.(row) && <Note>{name.note(row)}</Note>}
      </>
    ),
  };

  // The dialogs are mounted only while open, so each opening starts with fresh state. Choosing a
  // tab is passed to the caller, whose filters then change the rows.
  return (
    <LegalPage
      title={title}
      subtitle={subtitle}
      actions={
        <>
          <Button variant="outlined" startIcon={<SparkIcon />} onClick={() => setRecognising(true)}>
            AI 识别上传
          </Button>
          <Button variant="contained" onClick={() => setEditing('new')}>
            {createText}
          </Button>
        </>
      }
      tabs={
        <PersonnelTabs value={tab} onChange={(_, key) => onTab(key)} aria-label={`${title}分类`}>
          {tabs.map(({ key, label }) => (
            <Tab key={key} value={key} label={label} />
          ))}
        </PersonnelTabs>
      }
      toolbar={
        <>
          <SearchField
            value={ledger.filters.keyword}
            onSearch={keyword => ledger.search({ keyword })}
            placeholder={searchHint}
            buttonText="搜索"
            width={320}
          />
          <LegalSubjectSelect subjects={subjects} />
          {filters}
        </>
      }
    >
      <LegalErrorAlert error={records.error} onClear={() => records.setError()} />
      <LegalLedgerTable
        ledger={ledger}
        columns={[nameColumn, ...columns]}
        commands={row => [
          { label: '查看', onClick: () => setShown(row) },
          { label: '编辑', onClick: () => setEditing(row) },
          {
            label: '删除',
            danger: true,
            ask: { message: props.question(row), confirmText: '确认删除' },
            // The command carries an ask entry with the caller's question, so deletion is tied to
            // a confirmation.
            onClick: () => records.remove(row),
          },
        ]}
        onRowClick={row => setShown(row)}
        empty={empty}
      />
      {shown !== undefined &&
        props.detail(
          shown,
          () => setShown(undefined),
          row => {
            // Closes the detail as the form opens, so that the two dialogs are not stacked.
            setShown(undefined);
            setEditing(row);
          },
        )}
      {editing !== undefined && props.form(editing === 'new' ? undefined : editing, () => setEditing(undefined))}
      {recognising && props.recognition(() => setRecognising(false))}
    </LegalPage>
  );
}

/**
 * A single line under the name, which keeps long descriptions from stretching the row.
 */
function Note({ children }: { children: ReactNode }) {
  return (
    <Box
      sx={{
        maxWidth: '100%',
        ...oneLine,
        fontSize: fontSizes.caption,
        color: uiColors.subtle,
      }}
    >
      {children}
    </Box>
  );
}
