// What the pages of the four archives have in common.
import type { ReactNode } from 'react';
import { type ArchiveQuery, type FinanceEnvelope, type RequestKey, readFinanceList } from '../../../api';
import { Button, type Command, type EmptyTexts, findInList, SearchField } from '../../../kit';
import { FormModal } from '../FormModal';
import { type FormValues, useDeletion, useFormSave } from '../financeData';

/**
 * Creating and updating both answer with at least the id of the record, which is what the dialog
 * needs for a later update.
 */
type Stored = Promise<FinanceEnvelope<{ id: number }>>;

/**
 * What the shared dialog and row commands need from an archive. Only create takes a request key;
 * update and remove address an existing record by id.
 */
export interface Archive {
  /** The query name of its lists. */
  name: string;
  create(values: FormValues, key: RequestKey): Stored;
  update(id: number, values: FormValues): Stored;
  list(query: ArchiveQuery): Promise<FinanceEnvelope<{ id: number }[]>>;
  remove(id: number): Promise<unknown>;
}

/** What a dialog starts from: a listed row, which has an `id`, or the values of a new record. */
export type Editing = { id?: number } & FormValues;

/**
 * The booking options are listed too, because QuickEntryPage reads them under that name and they
 * must not stay outdated after an archive changes.
 */
const listsOf = (archive: Archive) => [archive.name, 'bookkeeping-options'];

export function ArchiveDialog({
  archive,
  title,
  start,
  onClose,
  children,
}: {
  archive: Archive;
  title: string;
  start: Editing;
  onClose(): void;
  children: ReactNode;
}) {
  // Has the same shape as the answer to a create, so the update step reads data.id in one way for
  // both. Undefined makes the save start with a create.
  const stored = start.id === undefined ? undefined : { data: { id: start.id } };
  const save = useFormSave(
    listsOf(archive),
    (values, call) =>
      call.store(
        stored,
        key => archive.create(values, key),
        ({ data }) => archive.update(data.id, values),
      ),
    stored ? '更新成功' : '创建成功',
  );
  // Finds the current record by going through the list, searching for its name to keep the result
  // small and matching by id, as names may repeat. Pages hold 500 rows. A row without a name
  // searches with empty text.
  const read = (id: number) =>
    findInList(id, async (page, search) => readFinanceList(await archive.list({ search, page, pageSize: 500 })), String(start.name ?? ''));
  // A new record has nothing to read, so the form keeps the start values; an existing one is
  // fetched first and copied into a plain object.
  return (
    <FormModal
      open
      title={title}
      initialValues={start}
      read={start.id === undefined ? undefined : async () => ({ ...(await read(start.id!)) })}
      onOk={save}
      onCancel={onClose}
    >
      {children}
    </FormModal>
  );
}

/** 编辑 and 删除 of a row. */
export function useRowCommands(archive: Archive, edit: (row: Editing) => void) {
  // One deletion state serves all rows, so while one is being deleted the 删除 command is disabled
  // on the others as well.
  const deletion = useDeletion(listsOf(archive), archive.remove);
  return (row: { id: number }): Command[] => [
    { label: '编辑', onClick: () => edit({ ...row }) },
    {
      label: '删除',
      danger: true,
      disabled: deletion.busy,
      ask: { title: '确认', message: '确定删除？' },
      onClick: () => deletion.run(row.id),
    },
  ];
}

interface Search {
  search: string;
  onSearch(search: string): void;
}

/**
 * The type filter of a page comes in as children and sits between the search and the add button,
 * which the auto margin pushes to the right edge.
 */
export function ArchiveToolbar(props: Search & { placeholder: string; width?: number; add: string; onAdd(): void; children?: ReactNode }) {
  return (
    <>
      <SearchField apply="typing" value={props.search} onSearch={props.onSearch} placeholder={props.placeholder} width={props.width} />
      {props.children}
      <Button variant="contained" onClick={props.onAdd} sx={{ ml: 'auto' }}>
        {props.add}
      </Button>
    </>
  );
}

/** Only the search counts here, not a filter by type. */
export function emptyArchive(
  noun: string,
  hint: string,
  { search, onSearch, onAdd }: Search & { onAdd(): void },
  retry = '换个关键词再试试。',
): EmptyTexts {
  return search
    ? { title: `没有找到匹配的${noun}`, description: retry, actionLabel: '清空搜索', onAction: () => onSearch('') }
    : { title: `还没有${noun}`, description: hint, actionLabel: `新增${noun}`, onAction: onAdd };
}
