/*
 * Lets someone choose members or departments from lists passed in as props, and hands over the
 * chosen ids only on confirmation. One hook holds the draft choice, the search text, the
 * department filter and the expanded branches, and its result goes as `picker` to the parts below.
 * In member mode the department tree merely filters the list beside it; in department mode the
 * same tree rows are the choice itself. Confirming calls onConfirm with the draft and then
 * onClose, while cancelling calls only onClose and the draft is dropped once `open` turns false.
 */
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Checkbox from '@mui/material/Checkbox';
import Chip from '@mui/material/Chip';
import FormControlLabel from '@mui/material/FormControlLabel';
import Typography from '@mui/material/Typography';
import { type ReactNode, useMemo, useState } from 'react';
import { CheckIcon, DepartmentIcon, MembersIcon } from '../icons';
import { isComposing } from '../input/keys';
import { listEntry } from '../input/listFocus';
import { oneLine, ResizableSplit } from '../layout';
import { DialogButtons } from '../overlay/DialogButtons';
import { OverlayFrame } from '../overlay/OverlayFrame';
import { ancestorIds, toggled } from './departmentTree';
import { ExpandButton } from './ExpandButton';
import { MemberAvatar } from './MemberAvatar';
import { createMembership, type PickerDepartment, type PickerMember, toggleAll, toggleChoice } from './memberPicking';
import { PickerSearch } from './PickerSearch';
import { PickMark } from './PickMark';
import { plainList, rowLook } from './rowLook';
import { VirtualRows } from './VirtualRows';

export interface MemberDepartmentPickerProps {
  open: boolean;
  /**
   * Decides what selectedIds, lockedIds and the confirmed ids refer to: members or departments.
   */
  mode: 'member' | 'department';
  title: string;
  /**
   * In department mode these only feed the counts beside the names; an empty list hides the
   * counts.
   */
  members: PickerMember[];
  departments: PickerDepartment[];
  /**
   * Read when the picker opens; a change while it is open doesn't reach the draft.
   */
  selectedIds: string[];
  /** Already added elsewhere: neither added nor removed here. */
  lockedIds?: string[];
  /**
   * True by default. False also hides the select-all checkbox.
   */
  multiple?: boolean;
  /**
   * Takes effect only in member mode and together with `multiple`.
   */
  allowSelectAll?: boolean;
  /**
   * Shown in place of the tree when `departments` is empty.
   */
  emptyDepartmentsText?: string;
  onClose(): void;
  /**
   * Gets the whole draft rather than the changes, so the receiver can replace its old selection
   * with it.
   */
  onConfirm(ids: string[]): void;
}

/** Picks members or departments out of given lists. */
export function MemberDepartmentPicker({ open, ...props }: MemberDepartmentPickerProps) {
  // The picker is mounted only while open, so each opening starts again from selectedIds with no
  // search or filter. The key remounts it when the mode changes; otherwise member ids would linger
  // as a choice of departments.
  return open && <Picker key={props.mode} {...props} />;
}

type PickerProps = Omit<MemberDepartmentPickerProps, 'open'>;

/** The current selection, search and expanded branches, with the lists that they refer to. */
function usePicker({ mode, members, departments, selectedIds, lockedIds = [], multiple = true }: PickerProps) {
  // A copy made at mount. Ids from selectedIds that match no list entry stay in it, count in the
  // subtitle and are passed to onConfirm, although no row or chip shows them.
  const [chosen, setChosen] = useState(() => [...selectedIds]);
  const [search, setSearch] = useState('');
  // Undefined stands for all members; otherwise it is the id of the department that limits the
  // member list.
  const [filter, setFilter] = useState<string>();
  // The initialiser runs once, so the starting branches follow the initial selection. After that
  // they change only through toggleBranch, and picking something doesn't open or close any.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(() => ancestorIds(departments, selectedIds));
  // Memoised on the identity of both arrays: typing or picking reuses the result, while a parent
  // render that passes a newly built array computes it again.
  const membership = useMemo(() => createMembership(members, departments), [members, departments]);
  // Rows and chips test against this set, while the array stays the form that onConfirm receives.
  const chosenIds = useMemo(() => new Set(chosen), [chosen]);
  const isLocked = (id: string) => lockedIds.includes(id);
  // Trimmed, so that blanks alone count as no search, and lower-cased once here because `contains`
  // lower-cases only the text it looks in.
  const wanted = search.trim().toLowerCase();
  return {
    forMembers: mode === 'member',
    members,
    departments,
    membership,
    multiple,
    chosen,
    chosenIds,
    isLocked,
    // Locked ids are dropped here, so rows, chips and key presses may call this without a check of
    // their own. The updater form works on the latest choice even if several toggles fall between
    // two renders.
    toggle: (id: string) => !isLocked(id) && setChosen(old => toggleChoice(old, id, multiple)),
    // Makes no check for locks: the caller must leave locked ids out, as MemberList does with
    // `results`.
    toggleMany: (ids: string[]) => setChosen(old => toggleAll(old, ids)),
    search,
    setSearch,
    wanted,
    // Missing text, such as the subtitle of a member who has none, never matches.
    contains: (text?: string) => !!text?.toLowerCase().includes(wanted),
    filter,
    setFilter,
    expanded,
    toggleBranch: (id: string) => setExpanded(old => toggled(old, id)),
  };
}
interface PartProps {
  /**
   * Derived from the hook, so a field added to its result is available to the parts without
   * another declaration.
   */
  picker: ReturnType<typeof usePicker>;
}

/**
 * Builds the tree once and places it by mode: beside the member list as a filter, or under the
 * search box as the choice itself.
 */
function Picker(props: PickerProps) {
  const {
    title,
    allowSelectAll = false,
    emptyDepartmentsText = '暂无部门，可先在团队管理的团队成员中创建部门。',
    onClose,
    onConfirm,
  } = props;
  const picker = usePicker(props);
  const { forMembers, multiple, chosen } = picker;
  // The tree starts with the departments that childrenOf gives for undefined. Passing depth 0
  // matters, since a list without a depth is drawn as flat search results.
  const tree = picker.departments.length ? (
    <DepartmentList picker={picker} departments={picker.membership.childrenOf(undefined)} depth={0} />
  ) : (
    <Hint>{emptyDepartmentsText}</Hint>
  );

  const Icon = forMembers ? MembersIcon : DepartmentIcon;
  const hint = !multiple ? '请选择一项' : forMembers ? '按部门筛选，可多选成员' : '点击部门即可多选';
  return (
    <OverlayFrame
      title={title}
      subtitle={`${hint} · 已选择 ${chosen.length} 项`}
      icon={<Icon />}
      closeLabel="关闭选择器"
      width={forMembers ? 'large' : 'medium'}
      height={640}
      sheet
      flush
      onClose={onClose}
      footer={
        <>
          <ChosenChips picker={picker} />
          <DialogButtons
            onCancel={onClose}
            onConfirm={() => {
              // The ids are handed over before the close request, and the result of onConfirm
              // isn't awaited.
              onConfirm(chosen);
              onClose();
            }}
          >
            确定{chosen.length > 0 && `（${chosen.length}）`}
          </DialogButtons>
        </>
      }
    >
      {forMembers ? (
        <ResizableSplit
          label="调整部门和成员列表宽度"
          initialLeftWidth={300}
          left={<DepartmentFilter picker={picker} tree={tree} />}
          right={<MemberList picker={picker} allowSelectAll={allowSelectAll} />}
        />
      ) : (
        <DepartmentSearch picker={picker} tree={tree} />
      )}
    </OverlayFrame>
  );
}

/**
 * Chips follow the order of the given list, not the order of picking, and at most three carry
 * names: with five found, three names and "+2" appear. A locked entry has no delete button.
 */
function ChosenChips({ picker }: PartProps) {
  const { chosenIds, isLocked, toggle } = picker;
  const items: { id: string; name: string }[] = picker.forMembers ? picker.members : picker.departments;
  const pending = items.filter(item => chosenIds.has(item.id));
  return (
    <Box sx={{ flex: '1 1 200px', minWidth: 0, display: 'flex', flexWrap: 'wrap', gap: 0.5 }}>
      {pending.slice(0, 3).map(item => (
        <Chip key={item.id} label={item.name} onDelete={isLocked(item.id) ? undefined : () => toggle(item.id)} sx={{ maxWidth: 160 }} />
      ))}
      {pending.length > 3 && <Chip label={`+${pending.length - 3}`} />}
    </Box>
  );
}

/** The department filter next to the member list. */
function DepartmentFilter({ picker: { members, filter, setFilter }, tree }: PartProps & { tree: ReactNode }) {
  // The first row clears the filter and appears pressed while none is set. Its number is the full
  // member count, whatever the search says.
  return (
    <Box sx={{ height: '100%', overflowY: 'auto', p: 2 }}>
      <Box sx={{ ...markedRow(filter === undefined), minHeight: 42 }}>
        <ButtonBase aria-pressed={filter === undefined} onClick={() => setFilter(undefined)} sx={rowButton}>
          <Box component="span" sx={rowName}>
            全部成员
          </Box>
          <Typography component="span" variant="caption" color="textSecondary">
            {members.length}
          </Typography>
        </ButtonBase>
      </Box>
      {tree}
    </Box>
  );
}

/** The tree, or while something is typed the departments that match. */
function DepartmentSearch({ picker, tree }: PartProps & { tree: ReactNode }) {
  const { departments, search, setSearch, wanted, contains } = picker;
  // Searches the flat list, so a match appears even if the branches above it are collapsed. With
  // no departments at all `tree` is still shown, because it then holds the hint for an empty list.
  const found = departments.filter(department => contains(department.name));
  return (
    <Box sx={{ flex: 1, minWidth: 0, display: 'flex', flexDirection: 'column', px: { xs: 2, sm: 3 }, pt: 2 }}>
      <PickerSearch autoFocus placeholder="搜索部门名称" value={search} onChange={setSearch} />
      <Box sx={{ flex: 1, minHeight: 0, overflowY: 'auto', mt: 1, pb: 1 }}>
        {wanted && departments.length ? <DepartmentList picker={picker} departments={found} /> : tree}
      </Box>
    </Box>
  );
}

/** Without a depth the rows are search results, which have no branches. */
function DepartmentList({ picker, departments, depth }: PartProps & { departments: PickerDepartment[]; depth?: number }) {
  // Recurses through DepartmentRow, which renders this list again for the children of an open
  // branch, one depth further in.
  return (
    <Box component="ul" sx={plainList}>
      {departments.map(department => (
        <DepartmentRow key={department.id} picker={picker} department={department} depth={depth} />
      ))}
    </Box>
  );
}

/**
 * One row serves both modes: a click sets the filter in member mode and toggles the choice in
 * department mode. A locked department is marked by aria-disabled alone, so it stays focusable,
 * and `toggle` ignores the click.
 */
function DepartmentRow({ picker, department, depth }: PartProps & { department: PickerDepartment; depth?: number }) {
  const { forMembers, membership, expanded, chosenIds, filter, setFilter, isLocked, toggle } = picker;
  // A search result gets no children, so it nests no list even when its id is in `expanded`. That
  // is also why `depth!` below can't be undefined.
  const children = depth === undefined ? [] : membership.childrenOf(department.id);
  const isOpen = expanded.has(department.id);
  const picked = chosenIds.has(department.id);
  const active = forMembers ? filter === department.id : picked;
  // A tree row counts the same set that MemberList filters by, so the number fits what a click on
  // the department lists before any search. A search result counts direct members only.
  const count = depth === undefined ? membership.directMembers(department.id).size : membership.membersBelow(department.id).size;
  return (
    <Box component="li">
      <Box sx={{ ...markedRow(active), minHeight: forMembers ? 42 : 48, pl: (depth ?? 0) * 2 }}>
        {depth !== undefined && (
          <ExpandButton
            name={department.name}
            open={isOpen}
            hidden={!children.length}
            onToggle={() => picker.toggleBranch(department.id)}
          />
        )}
        <ButtonBase
          aria-pressed={active}
          aria-disabled={!forMembers && isLocked(department.id)}
          onClick={() => (forMembers ? setFilter(department.id) : toggle(department.id))}
          sx={rowButton}
        >
          <Box component="span" title={department.name} sx={rowName}>
            {department.name}
          </Box>
          {picker.members.length > 0 && (
            <Typography component="span" variant="caption" color="textSecondary">
              {count}
            </Typography>
          )}
          {!forMembers && isLocked(department.id) ? (
            <Chip variant="outlined" label="已添加" />
          ) : (
            !forMembers && picked && <CheckIcon color="primary" fontSize="small" />
          )}
        </ButtonBase>
      </Box>
      {isOpen && children.length > 0 && <DepartmentList picker={picker} departments={children} depth={depth! + 1} />}
    </Box>
  );
}

function MemberList({ picker, allowSelectAll }: PartProps & { allowSelectAll: boolean }) {
  const { members, membership, multiple, chosenIds, filter, search, setSearch, wanted, contains, isLocked, toggle } = picker;
  // Undefined means no filter and differs from an empty set: a department without members lists
  // nobody.
  const inFilter = useMemo(() => (filter === undefined ? undefined : membership.membersBelow(filter)), [filter, membership]);
  // A member must pass both the department filter and the search, where a match in either name or
  // subtitle is enough. Picked members that drop out of the list stay chosen.
  const listed = members.filter(
    member => (!inFilter || inFilter.has(member.id)) && (!wanted || contains(member.name) || contains(member.subtitle)),
  );
  // Select-all acts on these ids only: listed now and not locked.
  const results = listed.filter(member => !isLocked(member.id)).map(member => member.id);
  // Drives the select-all checkbox: with 5 results, 2 ticked show it as indeterminate and 5 as
  // checked. With no results it is disabled and unchecked, since 0 === 0 alone would tick it.
  const ticked = results.filter(id => chosenIds.has(id)).length;

  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', height: '100%', px: 2, pt: 2 }}>
      <PickerSearch autoFocus placeholder="搜索姓名、手机或岗位" value={search} onChange={setSearch} />
      {multiple && allowSelectAll && (
        <FormControlLabel
          label={filter === undefined ? '全选当前结果' : '全选该部门及子部门'}
          control={
            <Checkbox
              size="small"
              disabled={!results.length}
              checked={results.length > 0 && ticked === results.length}
              indeterminate={ticked > 0 && ticked < results.length}
              onChange={() => picker.toggleMany(results)}
            />
          }
          sx={{ mt: 0.5 }}
        />
      )}
      {listed.length ? (
        <VirtualRows
          role="listbox"
          aria-label="成员"
          aria-multiselectable={multiple}
          items={listed}
          keyOf={member => member.id}
          rowHeight={53}
          sx={{ mt: 1 }}
        >
          {(member, isFirst) => (
            <MemberRow
              member={member}
              first={isFirst}
              picked={chosenIds.has(member.id)}
              locked={isLocked(member.id)}
              onToggle={() => toggle(member.id)}
            />
          )}
        </VirtualRows>
      ) : (
        <Hint>没有找到符合条件的成员</Hint>
      )}
    </Box>
  );
}

/**
 * The row is a plain box acting as an option, so it needs its own key handling besides the click.
 * A locked row shows a faded tick without the highlight, and its toggles are ignored in usePicker.
 */
function MemberRow({
  member,
  first,
  picked,
  locked,
  onToggle,
}: {
  member: PickerMember;
  first: boolean;
  picked: boolean;
  locked: boolean;
  onToggle(): void;
}) {
  return (
    <Box
      role="option"
      aria-selected={picked}
      aria-disabled={locked}
      {...listEntry(first)}
      onClick={onToggle}
      onKeyDown={event => {
        // Keys that belong to an input method's composition must not toggle the row.
        if (isComposing(event) || (event.key !== 'Enter' && event.key !== ' ')) return;
        // Without this, Space would also scroll the list.
        event.preventDefault();
        onToggle();
      }}
      sx={{
        ...markedRow(picked && !locked),
        gap: 1.25,
        px: 0.5,
        py: 0.75,
        cursor: locked ? 'default' : 'pointer',
        '&:focus-visible': { outlineOffset: -2 },
      }}
    >
      <PickMark picked={picked || locked} disabled={locked} />
      <MemberAvatar name={member.name} url={member.avatarUrl} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ ...rowName, fontWeight: 600 }}>{member.name}</Box>
        <Typography variant="caption" color="textSecondary" component="div" noWrap>
          {member.subtitle || '团队成员'}
        </Typography>
      </Box>
      {locked ? <Chip variant="outlined" label="已添加" /> : picked && <CheckIcon color="primary" fontSize="small" />}
    </Box>
  );
}

/**
 * These constants stand below the components that use them, which works because they are read
 * during rendering, after the module has been evaluated.
 */
const rowName = { flex: 1, ...oneLine } as const;
const rowButton = { flex: 1, minWidth: 0, gap: 1, px: 1, alignSelf: 'stretch', textAlign: 'left', font: 'inherit' } as const;
/**
 * The weight comes after the spread, so it wins over one that rowLook might set.
 */
const markedRow = (active: boolean) => ({ ...rowLook(active), fontWeight: active ? 600 : 400 });

const Hint = ({ children }: { children: ReactNode }) => (
  <Typography color="textSecondary" sx={{ py: 6, px: 2, textAlign: 'center' }}>
    {children}
  </Typography>
);
