/*
 * Shows the chosen departments in a text field and opens a popover with the tree to change them.
 * The value belongs to the caller: a click goes through `choice` to `reportChoice`, which calls
 * `onChange`, and the new selection appears when it comes back in the props. The component itself
 * keeps whether the popover is open and which branches are expanded, while `useDepartments` holds
 * the list and loads it at each opening. Before the first load the field has no names to show and
 * relies on `valueLabel`.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Popover from '@mui/material/Popover';
import type { SxProps, Theme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { enterpriseApi } from '../../api';
import { sentenceOf } from '../data/errorTexts';
import { PickerTextField } from '../form/PickerTextField';
import { ExpandMoreIcon } from '../icons';
import { LoadFailure, RegionalLoading, toast, uiColors } from '../layout';
import { DepartmentEntry, DepartmentRows, type TreeChoice } from './DepartmentRows';
import {
  ancestorIds,
  buildDepartmentTree,
  departmentPath,
  flattenDepartmentTree,
  type HrDepartment,
  type HrDepartmentNode,
  toggled,
} from './departmentTree';
import { plainList, rowLook } from './rowLook';

interface Shared {
  /** Shown for chosen departments that are not (yet) in the list. */
  valueLabel?: string;
  label?: string;
  placeholder?: string;
  /**
   * Without this list every department can be chosen; with an empty one, none can.
   */
  selectableDepartmentIds?: string[];
  selectableDepartmentHint?: string;
  /**
   * Resolves to an object that contains the list, unlike the loader of `DepartmentPickerDialog`,
   * which resolves to the list itself.
   */
  departmentLoader?(): Promise<{ departments: HrDepartment[] }>;
  name?: string;
  required?: boolean;
  disabled?: boolean;
  error?: boolean;
  helperText?: string;
  size?: 'small' | 'medium';
  fullWidth?: boolean;
  sx?: SxProps<Theme>;
}
type DepartmentTreeSelectProps = Shared &
  (
    | { multiple?: false; value: string; onChange(id: string, department?: HrDepartment): void; allowAll?: boolean; allLabel?: string }
    | {
        multiple: true;
        value: string[];
        /**
         * `ids` is the complete new selection. `departments` and `paths` leave out ids that the
         * loaded list doesn't contain, so their positions need not match those in `ids`.
         */
        onChange(ids: string[], departments: HrDepartment[], paths: HrDepartment[][]): void;
        allowAll?: false;
        allLabel?: string;
      }
  );

/** One or several departments, chosen from the organisation's tree; the list is reloaded on every opening. */
export function DepartmentTreeSelect(props: DepartmentTreeSelectProps) {
  const { multiple = false, label, allowAll = false, allLabel = '全部部门', selectableDepartmentIds, selectableDepartmentHint } = props;
  const placeholder = props.placeholder ?? (multiple ? '请选择部门' : '所属部门');
  const { departments, tree, loading, failed, load } = useDepartments(props.departmentLoader ?? enterpriseApi.listHrDepartments);
  const [open, setOpen] = useState(false);
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const anchor = useRef<HTMLDivElement>(null);
  // Brings both forms of `value` to one list: `'a'` becomes `['a']`, an array stays flat, and an
  // empty string gives an empty list.
  const chosen = [props.value].flat().filter(Boolean);
  // An effect event reads the latest selection without being a dependency, so ticking a department
  // doesn't reopen branches that the user has closed. Branches that are already open stay so.
  const openBranches = useEffectEvent(() => setExpanded(old => new Set([...old, ...ancestorIds(departments, chosen)])));
  // Runs at opening and again when the list arrives, because at the first opening there are no
  // departments yet to find the branches in.
  useEffect(() => {
    // Whoever doesn't see the chosen department ticks another one besides it.
    if (open) openBranches();
  }, [open, departments]);

  function show() {
    setOpen(true);
    void load();
  }

  const choice: TreeChoice = {
    multiple,
    chosen,
    expanded,
    // Read at each call, so the rows, the entries and the check in `onChoose` follow the same
    // rule.
    isSelectable: id => !selectableDepartmentIds || selectableDepartmentIds.includes(id),
    onToggle: id => setExpanded(old => toggled(old, id)),
    onChoose(id) {
      if (!choice.isSelectable(id)) return;
      reportChoice(props, departments, id);
      // A single choice is finished with one click; with several, the popover stays open for more.
      if (!multiple) setOpen(false);
    },
  };

  return (
    <>
      <PickerTextField
        ref={anchor}
        name={props.name}
        label={label}
        text={chosen.length ? chosenText(props, tree, chosen) : allowAll ? allLabel : ''}
        placeholder={placeholder}
        inputName={label || placeholder}
        popup="tree"
        open={open}
        onOpen={show}
        icon={<ExpandMoreIcon fontSize="small" />}
        required={props.required}
        disabled={props.disabled}
        error={props.error}
        helperText={props.helperText}
        size={props.size}
        fullWidth={props.fullWidth}
        sx={props.sx}
      />
      <Popover
        open={open}
        anchorEl={anchor.current}
        onClose={() => setOpen(false)}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
        slotProps={{ paper: { sx: { ...popoverLook, width: Math.max(280, anchor.current?.offsetWidth ?? 0) } } }}
      >
        {allowAll && (
          <Box sx={{ ...rowLook(!chosen.length), minHeight: 36 }}>
            <DepartmentEntry id="" name={allLabel} selected={!chosen.length} choice={choice} />
          </Box>
        )}
        <Box sx={{ flex: 1, minHeight: 0, overflowY: 'auto' }}>
          {loading ? (
            <RegionalLoading minHeight={120} />
          ) : failed && tree.length === 0 ? (
            <LoadFailure compact onReload={load} />
          ) : (
            <Tree label={label || '部门'} nodes={tree} choice={choice} />
          )}
        </Box>
        {selectableDepartmentHint && (
          <Typography variant="caption" color="textSecondary" sx={{ px: 1, pt: 1 }}>
            {selectableDepartmentHint}
          </Typography>
        )}
        {props.multiple && (
          <Box sx={{ display: 'flex', justifyContent: 'space-between', pt: 1, mt: 1, borderTop: `1px solid ${uiColors.border}` }}>
            <Button variant="text" color="inherit" disabled={!chosen.length} onClick={() => props.onChange([], [], [])}>
              清空
            </Button>
            <Button variant="contained" onClick={() => setOpen(false)}>
              完成
            </Button>
          </Box>
        )}
      </Popover>
    </>
  );
}

/**
 * The limited height and the column layout let the tree scroll while the entries above and the
 * buttons below it stay in view.
 */
const popoverLook = { mt: 0.5, p: 1, maxHeight: 420, display: 'flex', flexDirection: 'column' } as const;

function Tree({ label, nodes, choice }: { label: string; nodes: HrDepartmentNode[]; choice: TreeChoice }) {
  if (!nodes.length)
    return (
      <Typography color="textSecondary" sx={{ py: 3, textAlign: 'center' }}>
        暂无部门
      </Typography>
    );
  return (
    <Box component="ul" role="tree" aria-label={label} aria-multiselectable={choice.multiple} sx={plainList}>
      <DepartmentRows nodes={nodes} depth={0} choice={choice} />
    </Box>
  );
}

/** The departments as last read; only the newest request counts. */
function useDepartments(departmentLoader: NonNullable<Shared['departmentLoader']>) {
  const [departments, setDepartments] = useState<HrDepartment[]>([]);
  const [loading, setLoading] = useState(false);
  const [failed, setFailed] = useState(false);
  // The number of the newest request. It is a ref because running loads must see the current
  // value, not that of their render.
  const request = useRef(0);
  const tree = useMemo(() => buildDepartmentTree(departments), [departments]);

  useEffect(
    () => () => {
      // Makes a request that is still running outdated at unmounting, so it sets no state and
      // shows no toast afterwards.
      request.current++;
    },
    [],
  );

  async function load() {
    // If the popover is opened twice quickly, the loads get 1 and 2. Should the answer to 1 come
    // last, 1 no longer equals the current 2 and the answer is ignored.
    const own = ++request.current;
    setLoading(true);
    setFailed(false);
    try {
      const answer = await departmentLoader();
      if (request.current === own) setDepartments(answer.departments);
    } catch (failure) {
      if (request.current !== own) return;
      // The list from an earlier load is kept, so a failed reload leaves the tree usable; the
      // popover shows the failure in its place only when there is no tree.
      setFailed(true);
      toast.error(sentenceOf(failure, '部门数据加载失败'));
    } finally {
      // An outdated request must not hide the loading state of the newer one.
      if (request.current === own) setLoading(false);
    }
  }

  return { departments, tree, loading, failed, load };
}

/**
 * Goes by how many of the chosen ids are in the loaded tree: one shows its path, several show
 * their number. If none is found, as before the first load, `valueLabel` is used, and without it
 * the count of ids in multiple mode.
 */
function chosenText({ multiple, valueLabel }: DepartmentTreeSelectProps, tree: HrDepartmentNode[], chosen: string[]): string {
  const found = flattenDepartmentTree(tree).filter(node => chosen.includes(node.department.id));
  if (found.length === 1) return found[0].path;
  if (found.length > 1) return `已选择 ${found.length} 个部门`;
  return valueLabel || (multiple ? `已选择 ${chosen.length} 个部门` : '');
}

/**
 * Takes the props whole, because checking `multiple` on them tells TypeScript which form `value`
 * and `onChange` have.
 */
function reportChoice(props: DepartmentTreeSelectProps, departments: HrDepartment[], id: string): void {
  if (props.multiple) {
    // Toggles without changing the caller's array: from `a, b`, choosing `b` gives `a` and
    // choosing `c` gives `a, b, c`.
    const ids = props.value.includes(id) ? props.value.filter(other => other !== id) : [...props.value, id];
    // An id that isn't in the list has an empty path and is dropped here, but it stays in `ids`,
    // so a choice isn't lost because its department wasn't loaded.
    const paths = ids.map(other => departmentPath(departments, other)).filter(path => path.length);
    const picked = paths.map(path => path.at(-1)!);
    props.onChange(ids, picked, paths);
  } else {
    // Undefined if no department has this id, as the optional parameter of `onChange` allows.
    const picked = departments.find(department => department.id === id);
    props.onChange(id, picked);
  }
}
