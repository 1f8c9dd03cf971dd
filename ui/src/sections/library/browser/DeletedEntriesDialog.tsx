/*
 * Shows the deleted spaces, folders and items in a paged table and lets the user restore them one
 * at a time. The ledger fetches pages of ten for the chosen kind, and the restore command picks
 * its endpoint from the kind of the entry. Both the list and the save are tied to knowledgeData.
 */
import { enterpriseApi } from '../../../api';
import type { DeletedKnowledgeEntry } from '../../../api/library';
import { ChoiceFilter, type Column, codeTable, DataTable, formatShanghaiDateTime, OverlayFrame, useLedger, useSave } from '../../../kit';
import { knowledgeData } from '../knowledgeItems';

/**
 * One table feeds both the type column and the filter options, so their wording cannot drift
 * apart.
 */
const kinds = codeTable({ space: ['资料库'], folder: ['文件夹'], source: ['资料'] });
const kindOptions = [{ value: '', label: '全部类型' }, ...kinds.options];
/**
 * Maps each kind to an API method name. The const assertion keeps the names literal, which lets
 * the lookup on enterpriseApi type-check.
 */
const restorers = { space: 'restoreKnowledgeSpace', folder: 'restoreKnowledgeFolder', source: 'restoreKnowledgeSource' } as const;

const columns: Column<DeletedKnowledgeEntry>[] = [
  { title: '名称', dataIndex: 'name', ellipsis: true },
  { title: '类型', width: 90, cell: entry => kinds.label(entry.kind) },
  { title: '原位置', dataIndex: 'location', ellipsis: true },
  { title: '删除时间', width: 120, cell: entry => formatShanghaiDateTime(entry.deletedAt) },
];

export function DeletedEntriesDialog({ onClose }: { onClose(): void }) {
  const ledger = useLedger(knowledgeData, query => enterpriseApi.listDeletedKnowledgeItems(query), { kind: '' }, { pageSize: 10 });
  // An entry of kind folder, for example, resolves to restoreKnowledgeFolder and passes only its
  // id.
  const restore = useSave(knowledgeData, ({ kind, id }: DeletedKnowledgeEntry) => enterpriseApi[restorers[kind]](id), {
    success: '已恢复',
    failure: '恢复失败',
    idOf: entry => entry.id,
  });
  return (
    <OverlayFrame title="回收站" subtitle="恢复文件夹或资料库时，其中的内容会一并恢复。" width="large" onClose={onClose}>
      <DataTable
        ledger={ledger}
        columns={columns}
        pager="pages"
        toolbar={<ChoiceFilter label="类型" value={ledger.filters.kind} options={kindOptions} onChange={kind => ledger.filter({ kind })} />}
        commands={entry => [{ label: '恢复', onClick: () => restore.run(entry) }]}
        empty={narrowed => ({ title: narrowed ? '没有这一类已删除的内容' : '回收站是空的' })}
      />
    </OverlayFrame>
  );
}
