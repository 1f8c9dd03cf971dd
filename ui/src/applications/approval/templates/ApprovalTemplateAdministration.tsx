/*
 * Lists the team's approval templates with their status, published version and draft, and lets
 * managers edit, copy, switch on or off and delete them. The table reads from one ledger, and the
 * three saves behind the row commands are filed under the same name as that ledger. The built-in
 * library opens either from the empty table or from a parent that calls `openLibrary` through the
 * ref.
 */
import { type Ref, useImperativeHandle, useState } from 'react';
import type { ApprovalTemplateSummary } from '../../../../../common/api/approval';
import { enterpriseApi } from '../../../api';
import { type Column, type Command, DataTable, ownId, Spinner, ToneChip, useLedger, useSave } from '../../../kit';
import { Named } from '../texts';
import { ApprovalBuiltinLibraryDialog } from './ApprovalBuiltinLibraryDialog';
import { groupLabelOf } from './templateGroups';

type Template = ApprovalTemplateSummary;
const isActive = (template: Template) => template.templateStatus === 'active';

const columns: Column<Template>[] = [
  {
    title: '模板名称',
    // The wrapper carries the template's id as a data attribute, so that a row can be found in the
    // page by its template.
    cell: ({ id, name, groupKey, visibilityMode }) => (
      <div data-approval-template-card={id}>
        <Named name={name} caption={`${groupLabelOf(groupKey)} · ${visibilityMode === 'selected' ? '指定范围可见' : '全团队可见'}`} />
      </div>
    ),
  },
  { title: '状态', cell: template => (isActive(template) ? <ToneChip label="已启用" /> : <ToneChip label="已停用" />) },
  { title: '发布', cell: ({ publishedVersionNo }) => (publishedVersionNo ? `已发布 V${publishedVersionNo}` : '尚未发布') },
  { title: '草稿', cell: ({ draftVersionNo, draftRevision }) => `草稿 V${draftVersionNo} · 修订 ${draftRevision}` },
];

/** The list has no paging. */
const everything = { pageSize: Number.MAX_SAFE_INTEGER, failureText: '加载审批模板失败' };
/**
 * Renames `templates` to the `items` that the ledger reads. It takes no query, as there are no
 * filters and the whole list arrives at once.
 */
const loadTemplates = async () => ({ items: (await enterpriseApi.listApprovalTemplates()).templates });

export function ApprovalTemplateAdministration({
  canManage,
  onEdit,
  ref,
}: {
  canManage: boolean;
  onEdit(templateId: string): void;
  ref?: Ref<{ openLibrary(): void }>;
}) {
  const ledger = useLedger('approval-templates', loadTemplates, {}, everything);
  const [libraryOpen, setLibraryOpen] = useState(false);
  const openLibrary = () => setLibraryOpen(true);
  useImperativeHandle(ref, () => ({ openLibrary }));
  // Created even for users who may not manage, because hooks must run on every render; `canManage`
  // only decides whether the table gets the commands.
  const commands = useTemplateCommands(onEdit);

  return (
    <>
      <DataTable
        label="审批模板"
        ledger={ledger}
        columns={columns}
        pager="pages"
        whileLoading="replace"
        hideHeaderWhenEmpty
        scroll={{ x: 860 }}
        commands={canManage ? commands : undefined}
        empty={{
          title: '尚未配置审批模板',
          description: '从内置模板库添加请假、加班、报销或通用审批模板',
          ...(canManage && { actionLabel: '添加模板', onAction: openLibrary }),
        }}
      />
      {libraryOpen && <ApprovalBuiltinLibraryDialog onClose={() => setLibraryOpen(false)} />}
    </>
  );
}

/**
 * Holds one save for each kind of change and returns a function that builds the commands of a row
 * from their current state.
 */
function useTemplateCommands(onEdit: (templateId: string) => void): (template: Template) => Command[] {
  const copy = useSave('approval-templates', ({ id }: Template, call) => enterpriseApi.copyApprovalTemplate(id, call.requestKey), {
    idOf: ownId,
    success: (_, { name }) => `已复制“${name}”`,
    failure: '复制模板失败',
  });
  // The new status is the opposite of the one in the row as drawn. The success text tests that
  // same old template, so an active one reports that it was disabled.
  const toggle = useSave(
    'approval-templates',
    (template: Template) => enterpriseApi.setApprovalTemplateStatus(template.id, isActive(template) ? 'inactive' : 'active'),
    { idOf: ownId, success: (_, template) => (isActive(template) ? '模板已停用' : '模板已启用'), failure: '更新模板状态失败' },
  );
  const remove = useSave('approval-templates', ({ id }: Template) => enterpriseApi.deleteApprovalTemplate(id), {
    idOf: ownId,
    success: (_, { name }) => `已删除“${name}”`,
    failure: '删除审批模板失败',
  });

  return template => {
    // Any running save on this template blocks all four commands of its row, so a copy and a
    // deletion cannot overlap. Other rows stay usable.
    const disabled = [copy, toggle, remove].some(save => save.busyIds.has(template.id));
    const message = `确认删除“${template.name}”吗？删除后将不再出现在模板列表和申请入口，历史审批记录仍会保留。`;
    return [
      { label: '编辑', disabled, icon: disabled && <Spinner placement="inline" />, onClick: () => onEdit(template.id) },
      { label: '复制', disabled, onClick: () => copy.run(template) },
      { label: isActive(template) ? '停用' : '启用', disabled, onClick: () => toggle.run(template) },
      {
        label: '删除',
        danger: true,
        disabled: disabled || isActive(template),
        ask: { title: '删除审批模板', message, confirmText: '确认删除' },
        // Reached after the confirmation described by `ask`. An active template has this command
        // disabled and must be switched off first.
        onClick: () => remove.run(template),
      },
    ];
  };
}
