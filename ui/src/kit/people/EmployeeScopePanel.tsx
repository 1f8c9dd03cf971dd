/*
 * Loads the departments with their head counts and lets the user pick the scope in which employees
 * are searched. `useEmployeeScopes` owns the loaded data and the open branches, while the chosen
 * scope belongs to the caller and comes back through `onChange`. The panel turns the flat
 * department list into a tree, narrows it by its own filter text and draws it recursively. The
 * same content serves as a fixed column on wide windows and as a foldable block on small ones.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import ButtonBase from '@mui/material/ButtonBase';
import Typography from '@mui/material/Typography';
import useMediaQuery from '@mui/material/useMediaQuery';
import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react';
import type { EmployeeCounts } from '../../api';
import { sentenceOf } from '../data/errorTexts';
import { ExpandMoreIcon } from '../icons';
import { cleanTokens, oneLine, radii, Spinner, toast, uiColors } from '../layout';
import { buildDepartmentTree, filterDepartmentTree, type HrDepartment, type HrDepartmentNode, toggled } from './departmentTree';
import { ExpandButton } from './ExpandButton';
import { PickerSearch } from './PickerSearch';
import type { EmployeeScope, EmployeeSource } from './useEmployeeList';

/**
 * The keys double as the scope kinds that need no department id; `common` accepts these and looks
 * up its count under the same key.
 */
const titles = { recent: '最近选择', all: '全部员工', unassigned: '未分配部门的员工', resigned: '离职员工' };
const noCounts: EmployeeCounts = { all: 0, unassigned: 0, resigned: 0, recent: 0 };

/**
 * The fallback covers a department that isn't in the list, for instance before loading has
 * finished.
 */
export const scopeTitle = ({ kind, departmentId }: EmployeeScope, departments: HrDepartment[]): string =>
  kind === 'department' ? (departments.find(({ id }) => id === departmentId)?.name ?? '部门员工') : titles[kind];

interface EmployeeScopes {
  departments: HrDepartment[];
  counts: EmployeeCounts;
  loading: boolean;
  /**
   * Ids of the departments whose branches are open.
   */
  expanded: ReadonlySet<string>;
  toggle(id: string): void;
  reload(): Promise<void>;
}

/** The departments with their numbers of employees. */
export function useEmployeeScopes(source: EmployeeSource): EmployeeScopes {
  // Departments and counts are set together, so the numbers shown come from the same answer. A
  // failed reload leaves the former ones in place.
  const [state, setState] = useState<{ departments: HrDepartment[]; counts: EmployeeCounts }>({ departments: [], counts: noCounts });
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const [loading, setLoading] = useState(true);
  // Tied to `source`, so the effect below runs on mounting and when the source changes, not on
  // each render.
  const reload = useCallback(async () => {
    setLoading(true);
    try {
      const { departments, counts } = await source.listEmployeePickerDepartments();
      setState({ departments, counts });
      // Opens the top level, meaning departments without a parent. This happens on each successful
      // reload, so branches the user opened further down close again.
      setExpanded(new Set(departments.filter(({ parentId }) => !parentId).map(({ id }) => id)));
    } catch (failure) {
      // The failure ends here: `reload` doesn't reject, and callers may leave its promise
      // unhandled.
      toast.error(sentenceOf(failure, '部门架构加载失败'));
    } finally {
      setLoading(false);
    }
  }, [source]);
  // `void` keeps the promise from being returned, as React expects an effect to return a cleanup
  // function or nothing.
  useEffect(() => void reload(), [reload]);
  return { ...state, loading, expanded, toggle: id => setExpanded(old => toggled(old, id)), reload };
}

/** The scope to search employees in: a column next to the list, or a collapsible panel on small windows. */
export function EmployeeScopePanel({
  scopes,
  scope,
  offersResigned,
  onChange,
  onClearRecents,
}: {
  scopes: EmployeeScopes;
  scope: EmployeeScope;
  /**
   * Off when the allowed statuses rule out resigned employees, whose scope would then offer
   * nothing to choose.
   */
  offersResigned: boolean;
  onChange(scope: EmployeeScope): void;
  onClearRecents(): void;
}) {
  const wide = useMediaQuery(theme => theme.breakpoints.up('md'));
  // Matters on small windows; the wide layout shows the panel regardless.
  const [unfolded, setUnfolded] = useState(false);
  const [filter, setFilter] = useState('');
  const { departments, counts, expanded } = scopes;
  const tree = useMemo(() => buildDepartmentTree(departments), [departments]);
  const filtered = filterDepartmentTree(tree, filter);
  // Folds the panel after a choice, which on small windows gives the space back to the employee
  // list.
  const choose = (next: EmployeeScope) => {
    onChange(next);
    setUnfolded(false);
  };

  const common = (kind: keyof typeof titles) => (
    <Entry key={kind} active={scope.kind === kind} count={counts[kind]} onClick={() => choose({ kind })}>
      {titles[kind]}
    </Entry>
  );
  // Calls itself for the children with `depth + 1`, which sets the indentation. Closed branches
  // aren't rendered at all.
  const rows = (nodes: HrDepartmentNode[], depth: number): ReactNode =>
    nodes.map(({ department: { id, name, employeeCount }, children }) => {
      const active = scope.kind === 'department' && scope.departmentId === id;
      // While a filter is typed, all branches count as open, so a match deep in the tree is
      // visible. `expanded` isn't touched by that, and the former state returns once the filter is
      // cleared.
      const open = expanded.has(id) || !!filter.trim();
      return (
        <Box component="li" key={id} role="treeitem" aria-selected={active} aria-expanded={children.length ? open : undefined}>
          <Entry
            active={active}
            count={employeeCount}
            indent={depth}
            before={<ExpandButton name={name} open={open} hidden={!children.length} onToggle={() => scopes.toggle(id)} />}
            onClick={() => choose({ kind: 'department', departmentId: id })}
          >
            {name}
          </Entry>
          {open && children.length > 0 && (
            <Box component="ul" role="group" sx={plainList}>
              {rows(children, depth + 1)}
            </Box>
          )}
        </Box>
      );
    });

  // Clearing is offered only while the recent scope is selected and has entries. The spinner
  // appears only as long as there is no tree, so a reload keeps the present departments on screen.
  const panel = (
    <Box sx={{ p: 2, overflowY: 'auto', flexShrink: 0, ...(wide ? { width: 290 } : { height: 'min(440px, 54vh)' }) }}>
      <PickerSearch placeholder="筛选部门…" value={filter} onChange={setFilter} />
      <Caption>常用范围</Caption>
      {common('recent')}
      {scope.kind === 'recent' && counts.recent > 0 && (
        <Button variant="text" color="inherit" onClick={onClearRecents}>
          清空最近选择
        </Button>
      )}
      {(['all', 'unassigned', ...(offersResigned ? (['resigned'] as const) : [])] as const).map(common)}
      <Caption>部门架构</Caption>
      {scopes.loading && !tree.length ? (
        <Spinner placement="inline" />
      ) : filtered.length ? (
        <Box component="ul" role="tree" aria-label="部门架构" sx={plainList}>
          {rows(filtered, 0)}
        </Box>
      ) : (
        <Typography color="textSecondary">暂无匹配部门</Typography>
      )}
    </Box>
  );
  if (wide)
    return (
      <Box sx={{ display: 'flex', borderRight: `1px solid ${uiColors.border}`, backgroundColor: cleanTokens.color.surfaceSubtle }}>
        {panel}
      </Box>
    );
  return (
    <Box sx={{ flexShrink: 0, borderBottom: `1px solid ${uiColors.border}` }}>
      <Button
        fullWidth
        variant="text"
        color="inherit"
        aria-expanded={unfolded}
        endIcon={<ExpandMoreIcon sx={{ transform: unfolded ? 'rotate(180deg)' : undefined }} />}
        onClick={() => setUnfolded(!unfolded)}
        sx={{ height: 44 }}
      >
        当前范围：{scopeTitle(scope, departments)}
      </Button>
      {unfolded && panel}
    </Box>
  );
}

const plainList = { m: 0, p: 0, listStyle: 'none' } as const;

const Caption = ({ children }: { children: string }) => (
  <Typography variant="caption" component="div" color="textSecondary" sx={{ mt: 2, mb: 0.5, px: 1, fontWeight: 600 }}>
    {children}
  </Typography>
);

/**
 * `before` stands outside the `ButtonBase`, because it holds a button of its own and HTML doesn't
 * allow one button inside another. `indent` is multiplied into theme spacing: depth 2 gives 3.5
 * units, 28px at MUI's default of 8px.
 */
function Entry({
  active,
  count,
  indent = 0,
  before,
  onClick,
  children,
}: {
  active: boolean;
  count?: number;
  indent?: number;
  before?: ReactNode;
  onClick(): void;
  /**
   * Plain text rather than any node, since it also becomes the `title` that shows a shortened name
   * in full.
   */
  children: string;
}) {
  return (
    <Box
      sx={{
        display: 'flex',
        alignItems: 'center',
        pl: indent * 1.75,
        borderRadius: `${radii.control}px`,
        backgroundColor: active ? cleanTokens.color.brandSoft : undefined,
        '&:hover': { backgroundColor: active ? undefined : uiColors.canvas },
      }}
    >
      {before}
      <ButtonBase
        aria-pressed={active}
        onClick={onClick}
        sx={{ flex: 1, minWidth: 0, minHeight: 36, gap: 1, px: 1, font: 'inherit', fontWeight: active ? 600 : 400, textAlign: 'left' }}
      >
        <Box component="span" title={children} sx={{ flex: 1, ...oneLine }}>
          {children}
        </Box>
        <Typography component="span" variant="caption" color="textSecondary" sx={{ fontVariantNumeric: 'tabular-nums' }}>
          {count}
        </Typography>
      </ButtonBase>
    </Box>
  );
}
