import { Fragment, type ReactNode, useState } from 'react';
import { type Department, enterpriseApi } from '../../../api';
import {
  AddIcon,
  Box,
  Button,
  confirm,
  Divider,
  fontSizes,
  type Loaded,
  NoticeAlert,
  OverflowMenuButton,
  ToneChip,
  toggled,
  uiColors,
  useSave,
} from '../../../kit';
import { TreeColumn, TreeRow } from '../TreeColumn';
import { DepartmentDialog, type DepartmentDialogState } from './DepartmentDialog';
import { everyoneKey, type Organization, type OrganizationNode, resignedKey } from './organization';

interface DepartmentTreeProps {
  organization: Organization;
  /** Whether the members are loaded, and can be counted. */
  counted: boolean;
  /** The team's own departments. */
  list: Loaded & { value?: unknown };
  managesTeam: boolean;
  selectedKey: string;
  onSelect(key: string): void;
  /** A department was created, edited or deleted, or may have been. */
  onChanged(): void;
}

/** The departments of the team and of WeCom; the selected one filters the member table. */
export function DepartmentTree({ organization, counted, list, managesTeam, selectedKey, onSelect, onChanged }: DepartmentTreeProps) {
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const [editing, setEditing] = useState<DepartmentDialogState>();
  const remove = useSave('departments', ({ id }: Department) => enterpriseApi.deleteDepartment(id).finally(onChanged), {
    success: '部门已删除，成员账号不会被删除',
    failure: '删除部门失败',
  });

  function askToDelete(department: Department) {
    setEditing(undefined);
    const message = `确定删除“${department.name}”吗？部门内成员不会被删除，将回到“全部成员”中。`;
    void confirm({ title: '删除部门', message, confirmText: '删除部门', danger: true }, () => remove.run(department));
  }
  const selecting = (key: string) => ({ selected: key === selectedKey, onSelect: () => onSelect(key) });
  const menuOf = (department: Department) => (
    <OverflowMenuButton
      label={department.name}
      title="部门操作"
      actions={[
        { label: '新增下级部门', onClick: () => setEditing({ parentId: department.id }) },
        { label: '编辑部门', onClick: () => setEditing({ department }) },
      ]}
    />
  );
  const rowsOf = (nodes: OrganizationNode[], depth: number): ReactNode =>
    nodes.map(({ key, name, department, userIds, children }) => (
      <Fragment key={key}>
        <TreeRow
          {...selecting(key)}
          name={name}
          depth={depth}
          count={userIds.size}
          expanded={children.length > 0 ? expanded.has(key) : undefined}
          onToggle={() => setExpanded(toggled(expanded, key))}
          chip={!department && <ToneChip label="企微" tone="success" />}
          menu={department && managesTeam && menuOf(department)}
        />
        {expanded.has(key) && rowsOf(children, depth + 1)}
      </Fragment>
    ));

  return (
    <>
      <TreeColumn
        action={
          managesTeam && (
            <Button startIcon={<AddIcon />} onClick={() => setEditing({})}>
              新增一级部门
            </Button>
          )
        }
      >
        <TreeRow {...selecting(everyoneKey)} name="全部成员" count={counted ? organization.members.length : undefined} />
        {rowsOf(organization.roots, 0)}
        {!list.value && list.error && (
          <NoticeAlert severity="error" action={<Button onClick={list.reload}>重新加载</Button>} sx={{ my: 1 }}>
            部门加载失败
          </NoticeAlert>
        )}
        {list.value !== undefined && organization.roots.length === 0 && (
          <Box sx={{ p: 1.5, fontSize: fontSizes.caption, color: uiColors.muted }}>还没有部门。创建部门后，可把成员归入对应组织。</Box>
        )}
        <Divider sx={{ my: 1 }} />
        <TreeRow
          {...selecting(resignedKey)}
          data-testid="resigned-members-filter"
          name="已离职员工"
          count={counted ? organization.resigned.size : undefined}
        />
      </TreeColumn>
      {editing && (
        <DepartmentDialog
          {...editing}
          organization={organization}
          onChanged={onChanged}
          onDelete={askToDelete}
          onClose={() => setEditing(undefined)}
        />
      )}
    </>
  );
}
