/*
 * Lists team members with a text filter, role counts and a menu for each row. The parent owns the
 * data: this component filters what it is given and asks for a reload through `onReload` after
 * departments were changed. Binding, editing departments and restoring begin by storing the member
 * in local state, and the matching dialog is rendered for as long as that state is set.
 */
import { useState } from 'react';
import type { Department, TeamMember } from '../../../api';
import {
  Box,
  Button,
  Chip,
  type Column,
  DataTable,
  EmptyBlock,
  ListPanel,
  type Loaded,
  LoadFailure,
  oneLine,
  SearchField,
  ToneChip,
  uiColors,
} from '../../../kit';
import { maskPhone } from '../../../shared/directory';
import { MemberDepartmentsDialog } from '../departments/MemberDepartmentsDialog';
import type { Viewer } from '../viewer';
import { MemberName } from './MemberName';
import { departmentNamesOf, hasResigned, listedMembers, memberRoleLabels, quotaText, statusText } from './memberRules';
import { InviteMemberButton, MemberBindingDialog } from './miniProgramCodes';
import { TeamMembersSkeleton } from './TeamMembersSkeleton';
import { useMemberActions } from './useMemberActions';

interface TeamMemberListProps {
  viewer: Viewer;
  /**
   * Read in order: `loading` shows the skeleton, a finished load without `value` shows the
   * failure, and otherwise the members are listed.
   */
  list: Loaded & { value?: { members: TeamMember[] } };
  departments: Department[];
  /** When given, only these members are listed. */
  visibleUserIds?: ReadonlySet<string>;
  roles: { id: string; name: string; memberCount: number }[];
  /** The organisation is being reloaded after a sync or a change of departments. */
  reloading: boolean;
  /** Reloads members, roles and departments. */
  onReload(): void;
}

export function TeamMemberList({ viewer, list, departments, visibleUserIds, roles, reloading, onReload }: TeamMemberListProps) {
  const [query, setQuery] = useState('');
  const [binding, setBinding] = useState<TeamMember>();
  // One state serves both uses of the dialog. `restore` is stored together with the member, so
  // closing the dialog clears both and a later edit cannot inherit the restore mode.
  const [editingDepartments, setEditingDepartments] = useState<{ member: TeamMember; restore?: boolean }>();
  // Must stay above the early returns below, because React needs the same hooks in the same order
  // on every render. A viewer who does not manage the team gets no handlers, so neither department
  // editing nor restoring can start from this list.
  const { menuOf, dialogs } = useMemberActions<TeamMember>(
    viewer,
    viewer.managesTeam
      ? {
          onEditDepartments: member => setEditingDepartments({ member }),
          onRestore: member => setEditingDepartments({ member, restore: true }),
        }
      : {},
  );
  if (list.loading) return <TeamMembersSkeleton />;
  if (!list.value)
    return (
      <ListPanel>
        <LoadFailure onReload={onReload} />
      </ListPanel>
    );

  // Recomputed on every render, as both the typed text and the department selected by the parent
  // narrow the rows. A member must pass both.
  const rows = listedMembers(list.value.members, query, visibleUserIds);
  // Built inside the component because the cells depend on the current departments, the state
  // setter and the row menu.
  const columns: Column<TeamMember>[] = [
    ...memberColumns(departments, setBinding),
    { title: '操作', align: 'right', fixed: 'right', width: 64, cell: menuOf },
  ];
  const empty = query
    ? { text: '没有匹配的成员', hint: '换个关键词试试' }
    : { text: '还没有团队成员', hint: '点击右上角“邀请成员”，让同事扫码加入' };

  const table = (
    <>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
        <SearchField apply="typing" width={260} placeholder="搜索成员名 / 手机号" clearLabel="清除搜索" value={query} onSearch={setQuery} />
        {roles.map(({ id, name, memberCount }) => (
          <Chip key={id} variant="outlined" label={`${name} · ${memberCount}人`} />
        ))}
        <Box sx={{ flex: 1 }} />
        <InviteMemberButton />
      </Box>
      <Box sx={{ flex: 1, minHeight: 0, overflowY: 'auto', '& td': { whiteSpace: 'nowrap' } }}>
        {rows.length === 0 ? (
          <ListPanel>
            <EmptyBlock {...empty} height={260} />
          </ListPanel>
        ) : (
          <DataTable
            label="团队成员"
            rows={rows}
            rowKey={rowKey}
            columns={columns}
            dimmed={isStopped}
            scroll={{ x: 1180 }}
            empty={{ title: empty.text }}
          />
        )}
      </Box>
    </>
  );
  // `reloading` swaps only the table for the skeleton, so open dialogs stay mounted and keep their
  // input. The early return for `list.loading` above, in contrast, takes them down too.
  return (
    <>
      {reloading ? <TeamMembersSkeleton /> : table}
      {dialogs}
      {binding && <MemberBindingDialog member={binding} onClose={() => setBinding(undefined)} />}
      {editingDepartments && (
        <MemberDepartmentsDialog
          {...editingDepartments}
          departments={departments}
          onChanged={onReload}
          onClose={() => setEditingDepartments(undefined)}
        />
      )}
    </>
  );
}

/**
 * React needs a distinct key for each row, so a member with an empty `id` is identified by
 * `userId`.
 */
const rowKey = ({ id, userId }: TeamMember) => id || userId;
/**
 * Dims every disabled row, whatever the reason it was disabled for.
 */
const isStopped = ({ status }: TeamMember) => status === 'disabled';

/**
 * A function instead of a constant, since two cells need something from the component: the
 * departments to look up names, and the callback that opens the binding dialog.
 */
const memberColumns = (departments: Department[], onBind: (member: TeamMember) => void): Column<TeamMember>[] => [
  { title: '成员', fixed: 'left', cell: member => <MemberName member={member} /> },
  {
    title: '身份',
    // A role without a label is shown as its raw value.
    cell: ({ role }) => <ToneChip tone={role === 'owner' ? 'attention' : 'neutral'} label={memberRoleLabels[role] ?? role} />,
  },
  {
    title: '所属部门',
    // The joined names are both text and tooltip, because the cell is limited to 170 pixels. An
    // empty string means no department was found and gives the subdued placeholder.
    cell(member) {
      const names = departmentNamesOf(member, departments);
      return (
        <Box title={names} sx={{ ...oneLine, maxWidth: 170, color: names ? undefined : uiColors.subtle }}>
          {names || '未加入部门'}
        </Box>
      );
    },
  },
  { title: '手机号', cell: member => maskPhone(member.loginPhone) || '—' },
  {
    title: '微信绑定',
    // A member who has resigned sees only the unbound text, without the button. Every button reads
    // the same on screen, so its `aria-label` adds the member's name to tell them apart for screen
    // readers.
    cell: member =>
      member.miniProgramBound ? (
        <Box sx={{ color: 'success.main' }}>已绑定</Box>
      ) : (
        <>
          未绑定
          {!hasResigned(member) && (
            <Button
              aria-label={`绑定：${member.displayName}`}
              sx={{ minWidth: 0, minHeight: 24, ml: 0.5, py: 0, fontSize: 'inherit' }}
              onClick={() => onBind(member)}
            >
              绑定
            </Button>
          )}
        </>
      ),
  },
  {
    title: '来源',
    cell: ({ source }) => (source === 'wecom' ? <ToneChip label="企业微信同步" tone="success" /> : <ToneChip label="手动添加" />),
  },
  { title: '算力额度', cell: quotaText },
  { title: '算力消耗', align: 'right', cell: member => (member.consumedCredits ?? 0).toLocaleString('zh-CN') },
  { title: '状态', cell: member => <ToneChip label={statusText(member)} tone={member.status === 'active' ? 'success' : 'neutral'} /> },
];
