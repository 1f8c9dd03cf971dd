/*
 * Lets the user choose departments in a dialog, with a searchable tree on one side and the current
 * selection on the other. The selection is a list of ids in the state of `usePickerState`, which
 * loads the departments and derives the starting selection and open branches from the preset.
 * `Picker` computes the tree, the filtered tree and the chosen nodes from that state, and both
 * sides change it through the same setter. Nothing reaches the caller before the confirm button
 * hands over ids and departments.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import { useEffect, useMemo, useState } from 'react';
import { enterpriseApi } from '../../api';
import { sentenceOf } from '../data/errorTexts';
import { DepartmentIcon, FolderIcon } from '../icons';
import { cleanTokens, LoadFailure, RegionalLoading, toast, uiColors } from '../layout';
import { DialogButtons } from '../overlay/DialogButtons';
import { OverlayFrame } from '../overlay/OverlayFrame';
import { ChosenRow } from './ChosenRow';
import { DepartmentPickerTreeRow } from './DepartmentPickerTreeRow';
import {
  ancestorIds,
  buildDepartmentTree,
  filterDepartmentTree,
  flattenDepartmentTree,
  type HrDepartment,
  toggled,
} from './departmentTree';
import { PickerSearch } from './PickerSearch';
import { useConfirmation } from './useConfirmation';

interface DepartmentPickerDialogProps {
  open: boolean;
  title?: string;
  multiple?: boolean;
  /**
   * The selection to start with. Ids that the loaded list doesn't contain are dropped.
   */
  idList?: string[];
  disabledIdList?: string[];
  /**
   * Keep the same function between renders: a new one counts as a change, so the list is loaded
   * again and the user's selection goes back to the preset.
   */
  departmentLoader?(): Promise<HrDepartment[]>;
  selectionHint?: string;
  /** The last one of those in `idList` can be taken out too. */
  mayBeEmpty?: boolean;
  onClose(): void;
  /** The dialog awaits this; the caller closes the dialog. */
  onConfirm(ids: string[], departments: HrDepartment[]): unknown;
}

/**
 * Declared outside the component to have one identity. A default created during rendering would
 * restart the loading effect after each state change.
 */
const listDepartments = async (): Promise<HrDepartment[]> => (await enterpriseApi.listHrDepartments()).departments;

/** Picks one or several departments of the organisation; parents and children are chosen independently. */
export function DepartmentPickerDialog({ open, ...props }: DepartmentPickerDialogProps) {
  // Unmounting the picker on close discards its state, so the next opening loads again and starts
  // from the preset.
  return open && <Picker {...props} />;
}

function Picker({
  title = '选择部门',
  multiple = false,
  idList = [],
  disabledIdList = [],
  departmentLoader = listDepartments,
  selectionHint,
  mayBeEmpty = false,
  onClose,
  onConfirm,
}: Omit<DepartmentPickerDialogProps, 'open'>) {
  const { departments, loading, failed, reload, chosen, setChosen, expanded, setExpanded, search, setSearch } = usePickerState(
    idList,
    disabledIdList,
    multiple,
    departmentLoader,
  );
  const disabled = new Set(disabledIdList);
  const { busy: confirming, confirm } = useConfirmation('提交部门选择失败');
  // An empty selection can be confirmed only if it takes something away: with `mayBeEmpty`, a
  // preset of one id and a loaded list it passes, but with an empty preset it doesn't. The check
  // of `departments` matters after a failed load, which empties both lists and would otherwise
  // look like a deliberate removal.
  const isComplete = !loading && (chosen.length > 0 || (mayBeEmpty && idList.length > 0 && departments.length > 0));
  const tree = useMemo(() => buildDepartmentTree(departments), [departments]);
  // Built from the whole tree, not the filtered one, so that chosen departments keep their entry
  // and path while a search hides them.
  const paths = useMemo(() => new Map(flattenDepartmentTree(tree).map(node => [node.department.id, node])), [tree]);
  const filtered = filterDepartmentTree(tree, search);
  // Keeps the order in which the departments were chosen; an id without a node adds nothing.
  const nodes = chosen.flatMap(id => paths.get(id) ?? []);
  const remove = (id: string) => setChosen(old => old.filter(other => other !== id));

  // Choosing a selected department again removes it, in single mode too. Otherwise `multiple`
  // decides: with `a` chosen, picking `b` gives `a, b` or just `b`. Changes are refused while a
  // confirmation runs, so the selection stays as it was submitted.
  function toggle(id: string) {
    if (disabled.has(id) || confirming) return;
    if (chosen.includes(id)) remove(id);
    else setChosen(multiple ? [...chosen, id] : [id]);
  }

  return (
    <OverlayFrame
      data-global-department-picker-dialog=""
      title={title}
      subtitle={selectionHint ?? (multiple ? '可多选，父子部门独立选择' : '单选')}
      icon={<DepartmentIcon />}
      width={720}
      height={620}
      flush
      busy={confirming}
      onClose={onClose}
      footer={close => (
        <>
          {chosen.length > 0 && (
            <Typography color="textSecondary" sx={{ display: { sm: 'none' }, flexBasis: '100%' }}>
              已选择 {chosen.length} 个部门
            </Typography>
          )}
          <DialogButtons
            busy={confirming}
            disabled={!isComplete}
            onCancel={close}
            onConfirm={() =>
              confirm(() =>
                onConfirm(
                  chosen,
                  nodes.map(node => node.department),
                ),
              )
            }
          >
            {confirming ? '确认中…' : '确认'}
          </DialogButtons>
        </>
      )}
    >
      <Box sx={{ flex: 1, minWidth: 0, maxWidth: { sm: 440 }, display: 'flex', flexDirection: 'column', px: 2, pt: 2 }}>
        <PickerSearch autoFocus placeholder="搜索部门" value={search} onChange={setSearch} />
        <Box sx={{ flex: 1, minHeight: 0, overflowY: 'auto', mt: 1, pb: 1 }}>
          {loading ? (
            <RegionalLoading minHeight={220} />
          ) : filtered.length ? (
            <Box component="ul" role="tree" aria-label="部门树" aria-multiselectable={multiple} sx={{ m: 0, p: 0, listStyle: 'none' }}>
              {filtered.map(node => (
                <DepartmentPickerTreeRow
                  key={node.department.id}
                  node={node}
                  picking={{
                    expanded,
                    filter: search,
                    selected: chosen,
                    disabled,
                    onToggleExpand: id => setExpanded(old => toggled(old, id)),
                    onToggleSelect: toggle,
                  }}
                />
              ))}
            </Box>
          ) : failed ? (
            <LoadFailure onReload={reload} />
          ) : (
            <Nothing>{departments.length ? '暂无匹配部门' : '暂无部门'}</Nothing>
          )}
        </Box>
      </Box>
      <ChosenDepartments
        nodes={nodes}
        disabled={confirming}
        onRemove={remove}
        onClear={multiple && chosen.length > 0 ? () => setChosen([]) : undefined}
      />
    </OverlayFrame>
  );
}

/** Loads the departments and holds the picker's state; it starts again when the preset or the rules change. */
function usePickerState(idList: string[], disabledIdList: string[], multiple: boolean, departmentLoader: () => Promise<HrDepartment[]>) {
  const [departments, setDepartments] = useState<HrDepartment[]>([]);
  const [chosen, setChosen] = useState<string[]>([]);
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const [search, setSearch] = useState('');
  // Starts as true so that the first render shows the loading state instead of claiming that there
  // are no departments.
  const [loading, setLoading] = useState(true);
  const [failed, setFailed] = useState(false);
  // Its value has no meaning of its own; a change makes the loading effect run again.
  const [attempt, setAttempt] = useState(0);
  // A new list with the same ids is the same choice.
  const preset = idList.join('\n');
  // The effect doesn't read this, but depends on it. As joined text it differs only when the ids
  // or their order do, not whenever the caller passes a new array.
  const disabledIds = disabledIdList.join('\n');

  // Changed rules reset the selection.
  useEffect(() => {
    // Belongs to this run of the effect. The cleanup clears it, so an answer that arrives after a
    // restart or after closing changes nothing.
    let current = true;
    setSearch('');
    setLoading(true);
    setFailed(false);
    const load = async () => {
      try {
        const list = await departmentLoader();
        if (!current) return;
        const known = new Set(list.map(({ id }) => id));
        // Removes duplicates and unknown ids before cutting to one, so an unknown first id doesn't
        // use up the single place. With `x, b, b, c` and only `b` and `c` known, the result is `b,
        // c`, or `b` in single mode.
        const start = [...new Set(preset.split('\n'))].filter(id => known.has(id)).slice(0, multiple ? undefined : 1);
        setDepartments(list);
        setChosen(start);
        // Opens the top level and the branches that lead to the preset, so that what is already
        // chosen can be seen.
        setExpanded(new Set([...list.filter(({ parentId }) => !parentId).map(({ id }) => id), ...ancestorIds(list, start)]));
      } catch (failure) {
        // The failure of an outdated run stays silent; a newer run reports its own.
        if (!current) return;
        setDepartments([]);
        setChosen([]);
        setFailed(true);
        toast.error(sentenceOf(failure, '部门数据加载失败'));
      } finally {
        // This also runs after the early returns above, where an outdated run must not end the
        // loading state of its successor.
        if (current) setLoading(false);
      }
    };
    // `load` catches a failing loader itself, so its promise needs no handler here.
    void load();
    return () => {
      current = false;
    };
  }, [preset, disabledIds, multiple, departmentLoader, attempt]);

  return {
    departments,
    loading,
    failed,
    // Beyond fetching again, this clears the search and, once the list arrives, puts the selection
    // back to the preset.
    reload: () => setAttempt(attempt + 1),
    chosen,
    setChosen,
    expanded,
    setExpanded,
    search,
    setSearch,
  };
}

interface ChosenDepartmentsProps {
  /**
   * `path` is the text shown in the row; the department's own name goes into the label of the
   * remove button.
   */
  nodes: { department: HrDepartment; path: string }[];
  disabled: boolean;
  onRemove(id: string): void;
  /** Adds a button that clears the selection. */
  onClear?(): void;
}

/**
 * Hidden on narrow screens, where the footer of the dialog shows the number of chosen departments
 * instead.
 */
function ChosenDepartments({ nodes, disabled, onRemove, onClear }: ChosenDepartmentsProps) {
  return (
    <Box
      sx={{
        display: { xs: 'none', sm: 'flex' },
        flexDirection: 'column',
        flex: 1,
        minWidth: 220,
        p: 2,
        borderLeft: `1px solid ${uiColors.border}`,
        backgroundColor: cleanTokens.color.surfaceSubtle,
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', minHeight: 32 }}>
        <Typography sx={{ fontWeight: 600 }}>已选择部门（{nodes.length}）</Typography>
        {onClear && (
          <Button variant="text" color="inherit" disabled={disabled} onClick={onClear}>
            清空
          </Button>
        )}
      </Box>
      <Box sx={{ flex: 1, minHeight: 0, overflowY: 'auto' }}>
        {nodes.map(({ department: { id, name }, path }) => (
          <ChosenRow
            key={id}
            name={path}
            avatar={<FolderIcon sx={{ fontSize: 18, color: uiColors.subtle }} />}
            removeLabel={`移除部门 ${name}`}
            disabled={disabled}
            onRemove={() => onRemove(id)}
          />
        ))}
        {!nodes.length && <Nothing>请从左侧选择部门</Nothing>}
      </Box>
    </Box>
  );
}

/**
 * The placeholder for both sides of the dialog: an empty tree and an empty selection.
 */
function Nothing({ children }: { children: string }) {
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', alignItems: 'center', gap: 1, py: 8, color: 'text.secondary' }}>
      <FolderIcon sx={{ color: uiColors.subtle }} />
      {children}
    </Box>
  );
}
