/*
 * Draws one set of sections twice, as a side list with groups and as a flat select, and lets CSS
 * show one of them depending on the window width. Both are controlled: they mark the entry that
 * equals `value` and pass a choice to `onChange`, so the highlight moves only when the host hands
 * back the new value. Entries with children act as groups and can't be selected themselves.
 */
import Box from '@mui/material/Box';
import MenuItem from '@mui/material/MenuItem';
import TextField from '@mui/material/TextField';
import { type ComponentType, type ReactNode, useRef } from 'react';
import { NavItem, ScrollArrow, useHiddenEnds, workspaceTokens } from '../layout';

type Icon = ComponentType<{ sx?: object }>;

export interface CenterNavEntry {
  /**
   * For a group this is only a React key: a click on the group reports its first child's value
   * instead.
   */
  value: string;
  label: string;
  icon: Icon;
  badge?: ReactNode;
  /**
   * An empty array counts as no children, so the entry stays selectable. Child values share one
   * space with the top-level values, since the select compares and keys them all together.
   */
  children?: { value: string; label: string; icon?: Icon }[];
}

export interface CenterSectionNavProps {
  label: string;
  items: readonly CenterNavEntry[];
  value: string;
  onChange(value: string): void;
}

const withBadge = (label: ReactNode, badge: ReactNode) =>
  badge ? (
    <Box component="span" sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 1, width: '100%' }}>
      {label}
      {badge}
    </Box>
  ) : (
    label
  );

/** The sections of a centre page: a list beside the content, on narrow windows a select above it. */
export function CenterSectionNav({ label, items, value, onChange }: CenterSectionNavProps) {
  // The select has no nesting, so a group is replaced by its children. A group A with children B
  // and C becomes `A / B` and `A / C`; a child without an icon borrows the group's, and the
  // group's badge is not carried over. A `value` found in none of these entries leaves the select
  // blank.
  const flat = items.flatMap(item =>
    item.children?.length
      ? item.children.map(child => ({ ...child, icon: child.icon ?? item.icon, label: `${item.label} / ${child.label}`, badge: undefined }))
      : [item],
  );
  const list = useRef<HTMLElement>(null);
  // Watches the same element that `ScrollArrow` gets below, so the arrow is drawn only while
  // entries are hidden under the lower edge.
  const hides = useHiddenEnds(list);
  return (
    <>
      <Box
        ref={list}
        component="nav"
        data-center-section-nav=""
        aria-label={label}
        sx={{
          display: { xs: 'none', md: 'flex' },
          flexDirection: 'column',
          gap: '2px',
          width: workspaceTokens.navWidth,
          flexShrink: 0,
          p: '2px',
          overflow: 'auto',
        }}
      >
        {items.map(item => (
          <SectionEntry key={item.value} item={item} value={value} onChange={onChange} />
        ))}
        {hides.below && (
          <Box sx={{ position: 'sticky', bottom: -2, flexShrink: 0, mt: 'auto' }}>
            <ScrollArrow list={list} end="below" sx={{ bottom: 0 }} />
          </Box>
        )}
      </Box>
      <TextField
        select
        fullWidth
        data-center-section-nav-mobile=""
        label="当前分类"
        value={flat.some(item => item.value === value) ? value : ''}
        onChange={event => onChange(event.target.value)}
        sx={{ display: { md: 'none' } }}
      >
        {flat.map(({ value, label, icon: EntryIcon, badge }) => (
          <MenuItem key={value} value={value} sx={{ justifyContent: 'flex-start' }}>
            <Box
              component="span"
              sx={{ display: 'flex', alignItems: 'center', gap: 1, width: '100%', '& .MuiSvgIcon-root': { fontSize: 18 } }}
            >
              <EntryIcon />
              {withBadge(label, badge)}
            </Box>
          </MenuItem>
        ))}
      </TextField>
    </>
  );
}

function SectionEntry({ item, value, onChange }: { item: CenterNavEntry; value: string; onChange(value: string): void }) {
  const children = item.children ?? [];
  // A group's heading is never marked as selected; the highlight goes to the child whose value
  // matches.
  const isGroup = children.length > 0;
  return (
    <Box data-center-nav-parent="" {...(isGroup && { 'data-center-nav-group': '' })}>
      <NavItem
        icon={item.icon}
        label={withBadge(item.label, item.badge)}
        selected={!isGroup && item.value === value}
        onClick={() => onChange(isGroup ? children[0].value : item.value)}
      />
      {isGroup && (
        <Box
          role="group"
          data-center-nav-children=""
          aria-label={`${item.label}子菜单`}
          sx={{ pl: 2, pt: '2px', display: 'grid', gap: '2px' }}
        >
          {children.map(child => (
            <NavItem
              key={child.value}
              icon={child.icon ?? item.icon}
              label={child.label}
              selected={child.value === value}
              onClick={() => onChange(child.value)}
            />
          ))}
        </Box>
      )}
    </Box>
  );
}
