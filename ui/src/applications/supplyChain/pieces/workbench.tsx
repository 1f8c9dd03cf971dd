// What the pages of purchasing, production and sales have in common.
import type { ReactNode } from 'react';
import type { ListQuery } from '../../../api/supplyChain';
import {
  Box,
  Button,
  type Choice,
  ChoiceFilter,
  type Column,
  type Command,
  DataTable,
  type EmptyTexts,
  FieldGroup,
  failingWith,
  NoticeAlert,
  type Page,
  PersonnelTabs,
  SearchField,
  StatCard,
  type StatCardProps,
  Tab,
  useLedger,
  useRecord,
} from '../../../kit';
import { supplyData, withEmpty } from './supplyData';

export function FigureCards({ figures }: { figures: StatCardProps[] }) {
  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fit, minmax(120px, 1fr))', gap: 1, '&& > *': { minWidth: 0 } }}>
      {figures.map((figure, index) => (
        <StatCard key={index} {...figure} />
      ))}
    </Box>
  );
}

/** The figures above a workbench; until they are read, each is a dash. */
export function Summary<Figures>({
  load,
  failure,
  figures,
}: {
  load(): Promise<{ summary: Figures }>;
  failure: string;
  figures: [label: string, value: (summary: Figures) => ReactNode, hint?: string][];
}) {
  const { value, error, reload } = useRecord(supplyData, 'summary', () => load().catch(failingWith(failure)));
  return (
    <>
      <FigureCards figures={figures.map(([label, of, hint]) => ({ label, hint, value: value ? of(value.summary) : '-' }))} />
      {error && (
        <NoticeAlert
          severity="error"
          sx={{ mt: 1 }}
          action={
            <Button color="inherit" onClick={reload}>
              重新加载
            </Button>
          }
        >
          {error}
        </NoticeAlert>
      )}
    </>
  );
}

export function WorkbenchTabs<Key extends string>(props: {
  label: string;
  tabs: Record<NoInfer<Key>, string>;
  value: Key;
  onChange(key: NoInfer<Key>): void;
}) {
  return (
    <PersonnelTabs aria-label={props.label} value={props.value} onChange={(_, key) => props.onChange(key)} style={{ my: 2 }}>
      {Object.entries<string>(props.tabs).map(([key, label]) => (
        <Tab key={key} value={key} label={label} />
      ))}
    </PersonnelTabs>
  );
}

interface ListProps<Row> {
  load(query: ListQuery): Promise<Page<Row>>;
  columns: Column<Row>[];
  empty: EmptyTexts;
  failureText: string;
  loadingText?: string;
  pageSize?: number;
  statuses?: Choice[];
  /** The page keeps the keyword, so that it outlives a change of the tab. */
  search?: { placeholder: string; keyword: string; onChange(keyword: string): void; apply?: 'typing' };
  onOpen?(row: Row): void;
  commands?(row: Row): Command[];
  /** Draws the dialog of a row; `current` returns the newest version of the row that it was opened with. */
  dialog?(current: (row: Row) => Row): ReactNode;
}

/** The list of one tab with its filters and its pager. */
export function WorkbenchList<Row>({ load, empty, failureText, pageSize, statuses, search, onOpen, dialog, ...table }: ListProps<Row>) {
  const ledger = useLedger(supplyData, load, { keyword: search?.keyword ?? '', status: '' }, { pageSize, failure: 'notice', failureText });
  const { keyword, status } = ledger.filters;
  const nothingFits = {
    title: '这些条件下没有记录',
    description: '换个关键词或状态试试，也可以清空条件看全部',
    actionLabel: '清空筛选条件',
    onAction() {
      search?.onChange('');
      ledger.clearFilters();
    },
  };
  return (
    <>
      <DataTable
        {...table}
        dense
        ledger={ledger}
        onRowClick={onOpen}
        empty={keyword || status ? nothingFits : empty}
        whileLoading={table.loadingText ? 'replace' : 'overlay'}
        toolbar={
          statuses && (
            <>
              {search && <SearchField value={keyword} onSearch={search.onChange} placeholder={search.placeholder} apply={search.apply} />}
              <ChoiceFilter
                label="状态"
                value={status}
                options={withEmpty('全部状态', statuses)}
                onChange={status => ledger.filter({ status })}
              />
            </>
          )
        }
      />
      {dialog?.(ledger.current)}
    </>
  );
}

/** A titled table inside an order's detail; nothing while it has no rows. */
export function DetailTable<Row>({
  title,
  hint,
  rows,
  ...table
}: { title: string; hint?: string; rows: Row[] | undefined } & Pick<ListProps<Row>, 'columns' | 'commands'>) {
  if (!rows?.length) return null;
  return (
    <FieldGroup title={title} hint={hint}>
      <DataTable {...table} dense label={title} rows={rows} empty={{ title }} />
    </FieldGroup>
  );
}

/** A vertical stack whose children can't overflow its width. */
export const Blocks = ({ children }: { children: ReactNode }) => (
  <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2.5 }}>{children}</Box>
);

/** An order's detail has a fixed size, so that its buttons don't move when rows are added. */
export const orderDetailSize = { width: 'large', height: 760 } as const;

interface OrderButton {
  label: string;
  /** The step that the order is waiting for. */
  main?: boolean;
  onClick(): unknown;
}

/** The footer of an order's detail: the close button, then the actions that its status allows. */
export function OrderButtons({ steps, busy, onDismiss }: { steps: (OrderButton | false)[]; busy: boolean; onDismiss(): void }) {
  return (
    <>
      <Button variant="text" color="inherit" onClick={onDismiss}>
        关闭
      </Button>
      {steps
        .filter(step => step !== false)
        .map(({ label, main, onClick }) => (
          <Button key={label} variant={main ? 'contained' : 'outlined'} disabled={busy} onClick={() => onClick()}>
            {label}
          </Button>
        ))}
    </>
  );
}
