import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import ButtonBase from '@mui/material/ButtonBase';
import Checkbox from '@mui/material/Checkbox';
import Popover from '@mui/material/Popover';
import type { SxProps, Theme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { useEffect, useMemo, useRef, useState } from 'react';
import { enterpriseApi } from '../../api';
import { errorMessageOf } from '../data/outcome';
import { PickerTextField } from '../form/PickerTextField';
import { ExpandMoreIcon } from '../icons';
import { cleanTokens, oneLine, RegionalLoading, radii, toast, uiColors } from '../layout';
import {
  buildDepartmentTree,
  departmentPath,
  flattenDepartmentTree,
  type HrDepartment,
  type HrDepartmentNode,
  toggled,
} from './departmentTree';
import { ExpandButton } from './ExpandButton';

interface Shared {
  /** Shown for chosen departments that are not (yet) in the list. */
  valueLabel?: string;
  label?: string;
  placeholder?: string;
  selectableDepartmentIds?: string[];
  selectableDepartmentHint?: string;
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
export type DepartmentTreeSelectProps = Shared &
  (
    | { multiple?: false; value: string; onChange(id: string, department?: HrDepartment): void; allowAll?: boolean; allLabel?: string }
    | {
        multiple: true;
        value: string[];
        onChange(ids: string[], departments: HrDepartment[], paths: HrDepartment[][]): void;
        allowAll?: false;
        allLabel?: string;
      }
  );

/** One or several departments, chosen from the organisation's tree; the list is read anew at every opening. */
export function DepartmentTreeSelect(props: DepartmentTreeSelectProps) {
  const {
    multiple = false,
    valueLabel = '',
    label,
    allowAll = false,
    allLabel = '全部部门',
    selectableDepartmentIds,
    selectableDepartmentHint,
    disabled,
  } = props;
  const { departmentLoader = enterpriseApi.listHrDepartments } = props;
  const placeholder = props.placeholder ?? (multiple ? '请选择部门' : '所属部门');
  const [open, setOpen] = useState(false);
  const [departments, setDepartments] = useState<HrDepartment[]>([]);
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const [loading, setLoading] = useState(false);
  const anchor = useRef<HTMLDivElement>(null);
  const request = useRef(0);
  const tree = useMemo(() => buildDepartmentTree(departments), [departments]);
  const chosen = (multiple ? (props.value as string[]) : [props.value as string]).filter(Boolean);
  const found = flattenDepartmentTree(tree).filter(node => chosen.includes(node.department.id));

  useEffect(
    () => () => {
      request.current++;
    },
    [],
  );

  async function show() {
    const own = ++request.current;
    setOpen(true);
    setLoading(true);
    try {
      const answer = await departmentLoader();
      if (request.current === own) setDepartments(answer.departments);
    } catch (failure) {
      if (request.current === own) toast.error(errorMessageOf(failure, '部门数据加载失败'));
    } finally {
      if (request.current === own) setLoading(false);
    }
  }

  const text =
    found.length === 1
      ? found[0].path
      : found.length > 1
        ? `已选择 ${found.length} 个部门`
        : chosen.length
          ? valueLabel || (multiple ? `已选择 ${chosen.length} 个部门` : '')
          : allowAll
            ? allLabel
            : '';

  const isSelectable = (id: string) => !selectableDepartmentIds || selectableDepartmentIds.includes(id);
  function choose(id: string) {
    if (!isSelectable(id)) return;
    if (props.multiple) {
      const ids = props.value.includes(id) ? props.value.filter(other => other !== id) : [...props.value, id];
      const paths = ids.map(other => departmentPath(departments, other)).filter(path => path.length);
      props.onChange(
        ids,
        paths.map(path => path.at(-1)!),
        paths,
      );
    } else {
      props.onChange(
        id,
        departments.find(department => department.id === id),
      );
      setOpen(false);
    }
  }

  const entry = (id: string, name: string, selected: boolean) => (
    <ButtonBase
      disabled={!isSelectable(id)}
      aria-current={selected}
      onClick={() => choose(id)}
      title={name}
      sx={{
        display: 'block',
        flex: 1,
        px: 1,
        py: 0.75,
        font: 'inherit',
        fontWeight: selected ? 600 : 400,
        textAlign: 'left',
        ...oneLine,
        '&.Mui-disabled': { opacity: 0.48 },
      }}
    >
      {name}
    </ButtonBase>
  );
  const rowLook = (selected: boolean) => ({
    display: 'flex',
    alignItems: 'center',
    minHeight: 36,
    borderRadius: `${radii.control}px`,
    backgroundColor: selected ? cleanTokens.color.brandSoft : undefined,
    '&:hover': { backgroundColor: selected ? undefined : uiColors.canvas },
  });
  const rows = (nodes: HrDepartmentNode[], depth: number): React.ReactNode =>
    nodes.map(({ department: { id, name }, children }) => {
      const selected = chosen.includes(id);
      const isOpen = expanded.has(id);
      return (
        <Box
          component="li"
          key={id}
          role="treeitem"
          aria-expanded={children.length ? isOpen : undefined}
          aria-selected={selected}
          aria-disabled={!isSelectable(id)}
        >
          <Box sx={{ ...rowLook(selected), pl: depth * 2.25 }}>
            <ExpandButton name={name} open={isOpen} hidden={!children.length} onToggle={() => setExpanded(old => toggled(old, id))} />
            {multiple && (
              <Checkbox
                size="small"
                checked={selected}
                disabled={!isSelectable(id)}
                onChange={() => choose(id)}
                slotProps={{ input: { 'aria-label': `选择${name}` } }}
                sx={{ p: 0.5 }}
              />
            )}
            {entry(id, name, selected)}
          </Box>
          {isOpen && children.length > 0 && (
            // biome-ignore lint/a11y/useSemanticElements: the group of a tree item
            <Box component="ul" role="group" sx={{ m: 0, p: 0, listStyle: 'none' }}>
              {rows(children, depth + 1)}
            </Box>
          )}
        </Box>
      );
    });

  return (
    <>
      <PickerTextField
        ref={anchor}
        name={props.name}
        label={label}
        text={text}
        placeholder={placeholder}
        inputName={label || placeholder}
        popup="tree"
        open={open}
        onOpen={() => void show()}
        icon={<ExpandMoreIcon fontSize="small" />}
        required={props.required}
        disabled={disabled}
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
        slotProps={{
          paper: {
            sx: {
              mt: 0.5,
              p: 1,
              width: Math.max(280, anchor.current?.offsetWidth ?? 0),
              maxHeight: 420,
              display: 'flex',
              flexDirection: 'column',
            },
          },
        }}
      >
        {allowAll && <Box sx={rowLook(!chosen.length)}>{entry('', allLabel, !chosen.length)}</Box>}
        <Box sx={{ flex: 1, minHeight: 0, overflowY: 'auto' }}>
          {loading ? (
            <RegionalLoading minHeight={120} />
          ) : tree.length ? (
            // biome-ignore lint/a11y/useSemanticElements: there is no element for a tree
            <Box
              component="ul"
              role="tree"
              aria-label={label || '部门'}
              aria-multiselectable={multiple}
              sx={{ m: 0, p: 0, listStyle: 'none' }}
            >
              {rows(tree, 0)}
            </Box>
          ) : (
            <Typography color="textSecondary" sx={{ py: 3, textAlign: 'center' }}>
              暂无部门
            </Typography>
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
