/*
 * Renders a level of the department tree as list items and calls itself for the children of open
 * branches; closed branches aren't rendered. The caller supplies the surrounding list. State and
 * callbacks come in one `TreeChoice` that passes unchanged through the levels, so the rows keep
 * nothing themselves, and the checkbox and the name both report to `onChoose`.
 */
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Checkbox from '@mui/material/Checkbox';
import { oneLine } from '../layout';
import type { HrDepartmentNode } from './departmentTree';
import { ExpandButton } from './ExpandButton';
import { plainList, rowLook } from './rowLook';

/** What every row of the tree reads and reports. */
export interface TreeChoice {
  multiple: boolean;
  /**
   * A list in single mode too, with at most one id.
   */
  chosen: string[];
  expanded: ReadonlySet<string>;
  /**
   * Governs choosing, not opening: a department that can't be chosen still gives access to those
   * below it.
   */
  isSelectable(id: string): boolean;
  onChoose(id: string): void;
  onToggle(id: string): void;
}

/** One level of the tree of a `DepartmentTreeSelect`, with the open levels below it. */
export function DepartmentRows({ nodes, depth, choice }: { nodes: HrDepartmentNode[]; depth: number; choice: TreeChoice }) {
  // The indent grows by 2.25 spacing units a level, so depth 2 gives 4.5.
  const { multiple, chosen, expanded, isSelectable, onChoose, onToggle } = choice;
  return nodes.map(({ department: { id, name }, children }) => {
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
        <Box sx={{ ...rowLook(selected), minHeight: 36, pl: depth * 2.25 }}>
          <ExpandButton name={name} open={isOpen} hidden={!children.length} onToggle={() => onToggle(id)} />
          {multiple && (
            <Checkbox
              size="small"
              checked={selected}
              disabled={!isSelectable(id)}
              onChange={() => onChoose(id)}
              slotProps={{ input: { 'aria-label': `选择${name}` } }}
              sx={{ p: 0.5 }}
            />
          )}
          <DepartmentEntry id={id} name={name} selected={selected} choice={choice} />
        </Box>
        {isOpen && children.length > 0 && (
          <Box component="ul" role="group" sx={plainList}>
            <DepartmentRows nodes={children} depth={depth + 1} choice={choice} />
          </Box>
        )}
      </Box>
    );
  });
}

/**
 * The clickable name, usable outside the tree as well: `DepartmentTreeSelect` renders its entry
 * for all departments with it. In single mode there is no checkbox, so this is the way to choose.
 */
export function DepartmentEntry({ id, name, selected, choice }: { id: string; name: string; selected: boolean; choice: TreeChoice }) {
  return (
    <ButtonBase
      disabled={!choice.isSelectable(id)}
      aria-current={selected}
      onClick={() => choice.onChoose(id)}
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
}
