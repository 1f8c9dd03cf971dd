/*
 * Shows a tree of departments beside a paged table of members. Selecting a tree row or searching
 * changes the filters of one ledger, which loads its rows through `loadPage`; the table, the pager
 * and the highlighted tree row all read from that ledger. Which branches are open is separate
 * local state and has no part in the requests. The row menus and the dialogs come from the same
 * `useMemberActions` call and are rendered in different places.
 */
import { useEffect, useRef, useState } from 'react';
import type { DirectoryDepartment, DirectoryMember, DirectoryQuery } from '../../../api/library';
import {
  Box,
  type Column,
  DataTable,
  EmptyBlock,
  fontSizes,
  ListPanel,
  LoadFailure,
  LoadingBlock,
  PrevNextPager,
  SearchField,
  ToneChip,
  toggled,
  uiColors,
  useLedger,
} from '../../../kit';
import { listVelinDirectoryMembers, stripDepartmentTag } from '../../../shared/directory';
import { StarIcon } from '../icons';
import { MemberName } from '../members/MemberName';
import { memberRoleLabels, quotaText } from '../members/memberRules';
import { InviteMemberButton } from '../members/miniProgramCodes';
import { useMemberActions } from '../members/useMemberActions';
import { TreeBeside, TreeColumn, TreeRow } from '../TreeColumn';
import { teamData, type Viewer } from '../viewer';
import { flattenDirectoryTree } from './flattenDirectoryTree';

/**
 * Used both for the requests and for the number of pages, and the two must agree: a total of 41
 * gives ceil(41 / 20) = 3 pages.
 */
const DIRECTORY_PAGE_SIZE = 20;

/** A search runs across all departments. When the response has no pagination, a full page is assumed to have a next one. */
async function loadPage({ departmentId, search, page, pageSize }: DirectoryQuery) {
  // Either the search text or the department is sent, never both, even while the filters hold a
  // department.
  const { members = [], pagination } = await listVelinDirectoryMembers({ ...(search ? { search } : { departmentId }), page, pageSize });
  // Without pagination, 20 rows on a page of 20 mean that more may follow, and 19 mean the end.
  const hasMore = pagination?.hasMore ?? members.length === pageSize;
  // The ledger gets undefined for a total that is 0 or unknown, while `extra` always carries a
  // number, because the pager divides it by the page size.
  return { items: members, total: pagination?.total || undefined, hasMore, extra: { hasMore, total: pagination?.total ?? 0 } };
}

/** The departments and members of a team whose organisation is managed on the collaboration platform. */
export function OrganizationDirectoryView({ viewer, departments }: { viewer: Viewer; departments: DirectoryDepartment[] }) {
  // Ids of the open departments. It starts empty, so at first only the top level is listed.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const ledger = useLedger(
    teamData,
    loadPage,
    { departmentId: '', search: '' },
    { pageSize: DIRECTORY_PAGE_SIZE, failureText: '加载部门成员失败' },
  );
  const { rows, filters, loading, extra } = ledger;
  const { menuOf, dialogs } = useMemberActions<DirectoryMember>(viewer);
  const area = useRef<HTMLDivElement>(null);
  // Runs when `loading` changes and acts only once it is false. The scrolling box stays mounted
  // between loads, so without this a new page or department could appear at the old scroll
  // position.
  useEffect(() => {
    if (!loading) area.current?.scrollTo({ top: 0 });
  }, [loading]);
  // Shared by the row for all members and the department rows. The highlight is derived from the
  // ledger's filter instead of a state of its own, so the two cannot drift apart.
  const selecting = (departmentId: string) => ({
    selected: departmentId === filters.departmentId,
    onSelect: () => ledger.filter({ departmentId }),
  });

  const tree = (
    <TreeColumn>
      <TreeRow {...selecting('')} name="全部成员" />
      {flattenDirectoryTree(departments, expanded).map(({ id, name, depth, hasChildren, memberCount }) => (
        <TreeRow
          key={id}
          {...selecting(id)}
          name={stripDepartmentTag(name)}
          depth={depth}
          count={memberCount}
          expanded={hasChildren ? expanded.has(id) : undefined}
          onToggle={() => setExpanded(toggled(expanded, id))}
        />
      ))}
    </TreeColumn>
  );

  // The order of the checks matters. Loading comes first and hides the previous rows; an error is
  // looked at only when there are no rows, so rows still held after a failure stay visible.
  function memberArea() {
    const empty = filters.search ? '没有找到相关成员' : '该部门暂无成员';
    if (loading) return <LoadingBlock height={240} />;
    if (rows.length === 0)
      return <ListPanel>{ledger.error ? <LoadFailure onReload={ledger.reload} /> : <EmptyBlock text={empty} height={240} />}</ListPanel>;
    return (
      <DataTable
        label="团队成员"
        rows={rows}
        rowKey="userId"
        columns={[...columns, { title: '操作', width: 64, cell: menuOf }]}
        scroll={{ x: 720 }}
        empty={{ title: empty }}
      />
    );
  }

  return (
    <TreeBeside tree={tree}>
      <Box sx={{ display: 'flex', justifyContent: 'space-between', gap: 1 }}>
        <SearchField
          width={300}
          placeholder="搜索成员（跨部门，回车搜索）"
          clearLabel="清除搜索"
          value={filters.search}
          onSearch={search => ledger.filter({ search })}
        />
        <InviteMemberButton onPlatform />
      </Box>
      <Box ref={area} sx={{ flex: 1, minHeight: 0, overflowY: 'auto' }}>
        {memberArea()}
      </Box>
      {rows.length > 0 && (
        <PrevNextPager
          page={ledger.page}
          hasMore={extra?.hasMore}
          totalPages={Math.ceil((extra?.total ?? 0) / DIRECTORY_PAGE_SIZE)}
          disabled={loading}
          onChange={page => ledger.goTo(page)}
        />
      )}
      {dialogs}
    </TreeBeside>
  );
}

/**
 * Only an explicit false counts as unbound. A missing `wechatBound` gets the bound chip and the
 * normal quota colour.
 */
const isUnbound = (member: DirectoryMember) => member.wechatBound === false;
/**
 * This table has no status column, so a disabled account is marked here: a disabled administrator
 * reads “团队管理员（已停用）”. A role without a label falls back to the general member text.
 */
const directoryIdentityLabel = ({ role, status }: DirectoryMember) =>
  `${memberRoleLabels[role] ?? '团队成员'}${status === 'disabled' ? '（已停用）' : ''}`;

/**
 * These columns need nothing from the component and can be shared by all renders. The action
 * column is appended in `memberArea`, since its `menuOf` comes from a hook.
 */
const columns: Column<DirectoryMember>[] = [
  {
    title: '成员',
    cell: member => (
      <MemberName member={member}>
        {member.isDepartmentManager && <StarIcon titleAccess="部门负责人" color="primary" sx={{ fontSize: 16 }} />}
      </MemberName>
    ),
  },
  {
    title: '身份',
    cell: member => <ToneChip tone={member.role === 'owner' ? 'attention' : 'neutral'} label={directoryIdentityLabel(member)} />,
  },
  {
    title: '组织 / 部门',
    cell: ({ organizationName, departmentName }) => (
      <>
        {organizationName || '栖梧协作平台'}
        {departmentName && <Box sx={{ fontSize: fontSizes.caption, color: uiColors.subtle }}>{stripDepartmentTag(departmentName)}</Box>}
      </>
    ),
  },
  {
    title: '微信绑定',
    cell: member => (isUnbound(member) ? <ToneChip label="未绑定微信" /> : <ToneChip label="已绑定微信" tone="success" />),
  },
  { title: '算力额度', cell: member => <Box sx={{ color: isUnbound(member) ? 'text.disabled' : undefined }}>{quotaText(member)}</Box> },
];
