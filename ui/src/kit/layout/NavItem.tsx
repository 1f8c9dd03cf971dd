/*
 * Supplies the rows of a side navigation: a full-width button that can be marked as the current
 * page, and a caption that heads a group of such buttons. Neither keeps state; the parent decides
 * which item is `selected` and reacts to `onClick`.
 */
import Box from '@mui/material/Box';
import ListItemButton from '@mui/material/ListItemButton';
import type { ComponentType, ReactNode } from 'react';
import { brandColor, fontSizes, navIconColors, radii, workspaceTokens } from './tokens';

interface NavItemProps {
  /**
   * The component itself and not an element, because the item sets its size and its selected or
   * idle colour through `sx`.
   */
  icon?: ComponentType<{ sx?: object }>;
  label: ReactNode;
  hint?: string;
  selected?: boolean;
  onClick?(): void;
}

export function NavItem({ icon: Icon, label, hint, selected = false, onClick }: NavItemProps) {
  // A real button element replaces the default div, and its type keeps it from submitting a
  // surrounding form. In the styles `font: 'inherit'` must stay before the size and weight, since
  // the shorthand would reset them.
  return (
    <ListItemButton
      component="button"
      type="button"
      title={hint}
      selected={selected}
      aria-current={selected ? 'page' : undefined}
      onClick={onClick}
      sx={{
        flexGrow: 0,
        width: '100%',
        minHeight: workspaceTokens.navItemHeight,
        px: 1.25,
        py: 0.5,
        border: 0,
        borderRadius: `${radii.control}px`,
        backgroundColor: 'transparent',
        font: 'inherit',
        fontSize: fontSizes.body,
        fontWeight: selected ? 800 : 600,
        textAlign: 'left',
        color: selected ? brandColor.main : workspaceTokens.navItemIcon,
        '&:hover': { backgroundColor: workspaceTokens.rowHoverBg },
        '&.Mui-selected': { backgroundColor: workspaceTokens.navActiveBg },
        '&.Mui-selected:hover': { backgroundColor: workspaceTokens.navActiveHoverBg },
      }}
    >
      {Icon && (
        <Box component="span" aria-hidden sx={{ display: 'flex', width: 30, flexShrink: 0 }}>
          <Icon sx={{ fontSize: 18, color: selected ? navIconColors.selected : navIconColors.idle }} />
        </Box>
      )}
      <Box component="span" sx={{ flex: 1, minWidth: 0, overflowWrap: 'anywhere' }}>
        {label}
      </Box>
    </ListItemButton>
  );
}

/**
 * The empty `::after` box takes the width left beside the text and draws the divider there.
 * `:first-of-type` compares element types, so items rendered as buttons ahead of a label don't
 * cost it the smaller top margin.
 */
const navGroupLabelStyle = {
  display: 'flex',
  alignItems: 'center',
  gap: 1,
  mt: '18px',
  mb: '8px',
  px: 1.25,
  fontSize: fontSizes.caption,
  fontWeight: 800,
  letterSpacing: '0.14em',
  color: workspaceTokens.navGroupText,
  userSelect: 'none',
  '&:first-of-type': { mt: '4px' },
  '&::after': { content: '""', flex: 1, height: '1px', backgroundColor: workspaceTokens.navGroupDivider },
} as const;

export function NavGroupLabel({ children }: { children: ReactNode }) {
  return <Box sx={navGroupLabelStyle}>{children}</Box>;
}
