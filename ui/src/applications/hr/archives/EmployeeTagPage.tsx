/*
 * Manages the employee categories: a searchable table, a dialog that creates or edits one, and
 * deletion after a question. The page keeps one piece of state, which says whether the dialog is
 * closed, open for a new category or open for an existing one. The dialog works on its own form
 * type, and two converters translate between that form and the stored category. Saving and
 * deleting use the same key as the list. Without the right to manage, the same table appears
 * without any way to change it.
 */
import { type ReactNode, useState } from 'react';
import type { HrEmployeeTag, HrEmployeeTagFields } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  AddIcon,
  Box,
  Button,
  type Column,
  type Command,
  DataTable,
  type FieldDefinition,
  FormDialog,
  findInList,
  formatBeijingMinute,
  ModulePage,
  SearchField,
  ToneChip,
  useLedger,
  useSave,
} from '../../../kit';

const columns: Column<HrEmployeeTag>[] = [
  { title: '分类名称', cell: tag => <ToneChip label={tag.name} title={tag.name} tone="attention" sx={{ maxWidth: 200 }} /> },
  { title: '备注说明', cell: tag => tag.description || <Box sx={{ color: 'text.disabled' }}>未填写</Box> },
  { title: '关联员工数', dataIndex: 'employeeCount' },
  { title: '排序值', dataIndex: 'sortOrder' },
  { title: '更新时间', cell: tag => formatBeijingMinute(tag.updatedAt) },
];
/**
 * Takes the place of the command column for those who may not manage. The marker equals
 * commandsMarker below, so the action cells are found under one name in both cases.
 */
const readOnlyColumns: Column<HrEmployeeTag>[] = [...columns, { title: '操作', marker: 'data-tags-action-cell', cell: () => '只读' }];

export function EmployeeTagPage({ canManage, navigation }: { canManage: boolean; navigation: ReactNode }) {
  const ledger = useLedger(
    'hr-tags',
    query => enterpriseApi.listHrEmployeeTags(query),
    { keyword: '' },
    { failureText: '加载员工分类失败' },
  );
  const remove = useSave('hr-tags', (id: string) => enterpriseApi.deleteHrEmployeeTag(id), {
    success: '分类已删除，并已从所有员工档案中移除',
    failure: '删除分类失败',
  });
  // Undefined means closed, 'new' an empty form, and a category the form for editing it. The
  // dialog itself knows only a category or none, so 'new' is turned into undefined when it is
  // passed on.
  const [editing, setEditing] = useState<HrEmployeeTag | 'new'>();
  const commands = (tag: HrEmployeeTag): Command[] => [
    { label: '编辑', onClick: () => setEditing(tag) },
    {
      label: '删除',
      danger: true,
      ask: { title: '删除员工分类', message: `确定删除“${tag.name}”吗？删除后将从所有员工档案中移除该分类。`, confirmText: '确认删除' },
      onClick: () => remove.run(tag.id),
    },
  ];
  return (
    <ModulePage
      data-personnel-tags-page=""
      title="员工分类"
      description="管理员工分类与固定分类"
      actions={
        <>
          {navigation}
          {canManage && (
            <Button variant="contained" startIcon={<AddIcon />} onClick={() => setEditing('new')}>
              新增分类
            </Button>
          )}
        </>
      }
    >
      <DataTable
        label="员工分类"
        ledger={ledger}
        pager="pages"
        pagerLook={{ fixedSize: true }}
        columns={canManage ? columns : readOnlyColumns}
        commands={canManage ? commands : undefined}
        commandsMarker="data-tags-action-cell"
        toolbar={
          <div data-personnel-tags-search-toolbar="">
            <SearchField
              label="搜索员工分类"
              placeholder="搜索分类名称或备注"
              buttonText="搜索"
              value={ledger.filters.keyword}
              onSearch={keyword => ledger.search({ keyword })}
            />
          </div>
        }
        empty={{
          title: '暂无员工分类',
          description: '创建固定分类后，即可在员工档案的任职信息中选择。',
          ...(canManage && { actionLabel: '新增分类', onAction: () => setEditing('new') }),
        }}
      />
      {editing && <TagDialog tag={editing === 'new' ? undefined : editing} onClose={() => setEditing(undefined)} />}
    </ModulePage>
  );
}

/**
 * The sort value may be null while the number field is empty; toTagPayload turns that into 0.
 */
type TagForm = { name: string; sortOrder: number | null; description: string };

const tagFields: FieldDefinition<TagForm>[] = [
  { key: 'name', label: '分类名称', required: '请输入分类名称', maxLength: 64 },
  { key: 'sortOrder', label: '排序值', type: 'number' },
  { key: 'description', label: '备注说明', type: 'long', maxLength: 255 },
];

/**
 * Trims the texts and forces the sort value into whole numbers from 0 to 999999: 12.7 becomes 12,
 * -3 becomes 0, 1000000 becomes 999999, and an empty field becomes 0. A description of spaces only
 * is sent as undefined.
 */
const toTagPayload = (form: TagForm): HrEmployeeTagFields => ({
  name: form.name.trim(),
  description: form.description.trim() || undefined,
  sortOrder: Math.min(999_999, Math.max(0, Math.trunc(form.sortOrder || 0))),
});

/**
 * Also used without a category, which gives the empty form with sort value 0.
 */
const toTagForm = (tag?: HrEmployeeTag): TagForm => ({
  name: tag?.name ?? '',
  sortOrder: tag?.sortOrder ?? 0,
  description: tag?.description ?? '',
});
/**
 * Reads the current state of a category through the list, in pages of 100. The name serves as the
 * keyword to narrow the search, while the id decides which entry is meant.
 */
const readTag = ({ id, name }: HrEmployeeTag) =>
  findInList(id, (page, keyword) => enterpriseApi.listHrEmployeeTags({ page, pageSize: 100, keyword }), name);

function TagDialog({ tag, onClose }: { tag?: HrEmployeeTag; onClose(): void }) {
  // Without a category the first argument is undefined and the form goes to the create call with
  // its key. A known category is wrapped as { tag } because the update callback reads the id from
  // stored.tag.
  const save = useSave(
    'hr-tags',
    (form: TagForm, call) =>
      call.store(
        tag && { tag },
        key => enterpriseApi.createHrEmployeeTag(toTagPayload(form), key),
        stored => enterpriseApi.updateHrEmployeeTag(stored.tag.id, toTagPayload(form)),
      ),
    { success: tag ? '分类已更新' : '分类已创建', failure: '保存分类失败' },
  );
  return (
    <FormDialog<TagForm>
      title={tag ? '编辑分类' : '新增分类'}
      width="small"
      start={toTagForm(tag)}
      stored={tag && { read: () => readTag(tag).then(toTagForm) }}
      fields={tagFields}
      problemsAs="warning"
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}
