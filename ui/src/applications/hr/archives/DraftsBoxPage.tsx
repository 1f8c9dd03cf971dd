/*
 * Lists the archive drafts that haven't been submitted, and lets members with the right to manage
 * continue or delete them. All drafts are loaded in one request, and the search then works on the
 * loaded list while the user types. Continuing and going back are left to the caller; deletion
 * happens here, with the confirmation shared with the archive list.
 */
import type { HrEmployeeArchiveDraft } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  Button,
  type Column,
  type Command,
  DataTable,
  formatLocalDateTime,
  MemberAvatar,
  ModulePage,
  SearchField,
  SearchIcon,
  useLedger,
  useSave,
} from '../../../kit';
import { DraftIcon } from '../icons';
import { deleteCommand } from './ArchiveListPage';
import { draftStepToEditorStep, editorStepTitles } from './model/editorSteps';

/**
 * Drafts may be incomplete, so the name, the number and the avatar each have a substitute. The
 * step is translated from the draft into the editor's own steps before its title is looked up.
 */
const columns: Column<HrEmployeeArchiveDraft>[] = [
  { title: '员工头像', cell: draft => <MemberAvatar name={draft.realNameSnapshot || '草'} url={draft.avatarUrlSnapshot} /> },
  { title: '真实姓名', cell: draft => draft.realNameSnapshot || '未填写姓名' },
  { title: '工号', cell: draft => draft.employeeNoSnapshot || '—' },
  { title: '当前步骤', cell: draft => editorStepTitles[draftStepToEditorStep(draft)] },
  { title: '最后修改人', dataIndex: 'updatedByUserId' },
  { title: '更新时间', cell: draft => formatLocalDateTime(draft.updatedAt) },
];

/**
 * The name comes from the snapshot, or from the form if the snapshot is empty; the mobile number
 * is only in the form.
 */
function matchesDraft({ realNameSnapshot, formPayload: { base } }: HrEmployeeArchiveDraft, { keyword }: { keyword: string }) {
  // Missing texts count as empty, and case is ignored. The keyword may stand anywhere, so "138"
  // finds each mobile number containing it, and an empty keyword matches every draft.
  return [realNameSnapshot || base?.realName, base?.mobile].some(text => (text ?? '').toLowerCase().includes(keyword.toLowerCase()));
}

export function DraftsBoxPage({
  canManage,
  onContinue,
  onBack,
}: {
  canManage: boolean;
  onContinue(draftId: string): void;
  onBack(): void;
}) {
  // The request takes no query, so filtering is done by the local matcher. The huge page size
  // keeps all matches on a single page.
  const ledger = useLedger(
    'hr-archive-drafts',
    async () => ({ items: (await enterpriseApi.listHrEmployeeArchiveDrafts()).drafts }),
    { keyword: '' },
    { local: matchesDraft, pageSize: Number.MAX_SAFE_INTEGER, failureText: '加载员工档案失败' },
  );
  // Uses the name of the ledger above, which ties the deletion to this list; the two have to stay
  // equal.
  const remove = useSave('hr-archive-drafts', (id: string) => enterpriseApi.deleteHrEmployeeArchiveDraft(id), { failure: '删除失败' });
  // Handed to the table only if the member may manage drafts. Otherwise a column of dashes takes
  // the place of the commands.
  const commands = ({ id, realNameSnapshot }: HrEmployeeArchiveDraft): Command[] => [
    { label: '继续填写', onClick: () => onContinue(id) },
    deleteCommand(realNameSnapshot || '未命名草稿', () => remove.run(id)),
  ];
  return (
    <ModulePage
      data-personnel-records-page=""
      title="档案草稿箱"
      description="查看并继续补全尚未提交的员工档案"
      actions={
        <Button data-records-header-actions="" variant="outlined" onClick={onBack}>
          返回录档案
        </Button>
      }
    >
      <DataTable
        data-records-table-card=""
        label="档案草稿"
        ledger={ledger}
        pager="pages"
        columns={canManage ? columns : [...columns, { title: '操作', cell: () => '—' }]}
        commands={canManage ? commands : undefined}
        toolbar={
          <div data-draft-search-bar="">
            <SearchField
              apply="typing"
              placeholder="搜索姓名或手机号"
              value={ledger.filters.keyword}
              onSearch={keyword => ledger.filter({ keyword })}
            />
          </div>
        }
        empty={narrowed => ({
          'data-records-empty-state': '',
          ...(narrowed
            ? {
                icon: <SearchIcon />,
                title: '没有找到匹配草稿',
                description: '可以调整姓名或手机号，再重新查找草稿。',
                actionLabel: '清空搜索',
                onAction: ledger.clearFilters,
              }
            : { icon: <DraftIcon />, title: '草稿箱还是空的', description: '保存草稿后，团队内有权限的成员可以在这里继续补全。' }),
        })}
      />
    </ModulePage>
  );
}
