/*
 * Draws one department as an indented row with an expand button and a checkbox, then calls itself
 * for the children while the branch is open. The row has no state: it works out whether it is
 * open, selected or disabled from `picking`, which is handed down unchanged, and reports clicks
 * and keys to the dialog through the callbacks in it.
 */
import Box from '@mui/material/Box';
import { CheckIcon, FolderIcon } from '../icons';
import { isComposing } from '../input/keys';
import { brandColor, cleanTokens, oneLine, radii, uiColors } from '../layout';
import type { HrDepartmentNode } from './departmentTree';
import { ExpandButton } from './ExpandButton';

/** The state that a row reads from its dialog, and the callbacks that it calls. */
interface DepartmentPicking {
  expanded: ReadonlySet<string>;
  /**
   * The raw search text. The nodes arrive already filtered, so a row uses it just to decide
   * whether its branch is open.
   */
  filter: string;
  selected: readonly string[];
  disabled: ReadonlySet<string>;
  onToggleExpand(id: string): void;
  onToggleSelect(id: string): void;
}

/** A department in a picker's tree, with everything below it. While filtering, every branch is open. */
export function DepartmentPickerTreeRow({
  node,
  depth = 0,
  picking,
}: {
  node: HrDepartmentNode;
  /**
   * Each level adds 18px to a base of 4px, so a row at depth 2 is indented by 40px.
   */
  depth?: number;
  picking: DepartmentPicking;
}) {
  const { id, name } = node.department;
  const hasChildren = node.children.length > 0;
  // Spaces alone don't count as a filter. During a search the expand button still changes
  // `expanded`, but the effect shows only once the search is cleared.
  const open = picking.expanded.has(id) || !!picking.filter.trim();
  const selected = picking.selected.includes(id);
  // Concerns choosing this department alone: its branch can still be opened, and its children are
  // checked by their own ids.
  const disabled = picking.disabled.has(id);
  // Shared by mouse and keyboard, as `aria-disabled` on a plain box blocks neither.
  const choose = () => !disabled && picking.onToggleSelect(id);
  return (
    <Box component="li" role="treeitem" aria-selected={selected} aria-disabled={disabled} aria-expanded={hasChildren ? open : undefined}>
      <Box
        sx={{
          display: 'flex',
          alignItems: 'center',
          minHeight: 42,
          pl: `${4 + depth * 18}px`,
          borderRadius: `${radii.control}px`,
          backgroundColor: selected ? cleanTokens.color.brandSoft : undefined,
          '&:hover': { backgroundColor: selected ? undefined : uiColors.canvas },
        }}
      >
        <ExpandButton name={name} open={open} hidden={!hasChildren} size={30} onToggle={() => picking.onToggleExpand(id)} />
        <Box
          role="checkbox"
          aria-label={`选择部门 ${name}`}
          aria-checked={selected}
          aria-disabled={disabled}
          tabIndex={disabled ? -1 : 0}
          onClick={choose}
          onKeyDown={event => {
            // An Enter that ends the composition of a character must not choose anything. Other
            // keys pass through, so Tab still moves the focus.
            if (isComposing(event) || (event.key !== 'Enter' && event.key !== ' ')) return;
            // Space would otherwise scroll the list.
            event.preventDefault();
            choose();
          }}
          sx={{
            display: 'flex',
            alignItems: 'center',
            gap: 1,
            flex: 1,
            minWidth: 0,
            alignSelf: 'stretch',
            px: 0.5,
            borderRadius: `${radii.control}px`,
            cursor: disabled ? 'not-allowed' : 'pointer',
            opacity: disabled ? 0.48 : 1,
            '&:focus-visible': { outlineOffset: -2 },
          }}
        >
          <FolderIcon sx={{ fontSize: 18, color: selected ? brandColor.main : uiColors.subtle }} />
          <Box
            component="span"
            title={name}
            sx={{
              flex: 1,
              ...oneLine,
              fontWeight: selected ? 600 : 400,
            }}
          >
            {name}
          </Box>
          {selected && <CheckIcon sx={{ fontSize: 18, color: brandColor.main, mr: 0.5 }} />}
        </Box>
      </Box>
      {hasChildren && open && (
        <Box component="ul" role="group" sx={{ m: 0, p: 0, listStyle: 'none' }}>
          {node.children.map(child => (
            <DepartmentPickerTreeRow key={child.department.id} node={child} depth={depth + 1} picking={picking} />
          ))}
        </Box>
      )}
    </Box>
  );
}
