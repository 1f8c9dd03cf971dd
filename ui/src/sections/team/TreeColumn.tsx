// The 组织架构 column, shared by the local view and the directory view.
import type { ReactNode } from 'react';
import {
  activateOnEnterOrSpace,
  Box,
  brandColor,
  ExpandButton,
  fontSizes,
  oneLine,
  panelRadius,
  uiColors,
  workspaceTokens,
} from '../../kit';

export function TreeBeside({ tree, children }: { tree: ReactNode; children: ReactNode }) {
  return (
    <Box sx={{ display: 'flex', gap: 2, flex: 1, minHeight: 320 }}>
      {tree}
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1.5, flex: 1, minWidth: 0 }}>{children}</Box>
    </Box>
  );
}

export function TreeColumn({ action, children }: { action?: ReactNode; children: ReactNode }) {
  return (
    <Box
      component="nav"
      aria-label="组织架构"
      sx={{
        flex: '0 0 320px',
        minWidth: 0,
        p: 1,
        overflowY: 'auto',
        border: `1px solid ${uiColors.border}`,
        borderRadius: panelRadius,
        backgroundColor: uiColors.surface,
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', minHeight: 36, mb: 0.5, pl: 1, fontWeight: 600 }}>
        组织架构
        {action}
      </Box>
      {children}
    </Box>
  );
}

interface TreeRowProps {
  name: string;
  depth?: number;
  count?: number;
  selected: boolean;
  onSelect(): void;
  /** Given for a row that has children. */
  expanded?: boolean;
  onToggle?(): void;
  chip?: ReactNode;
  menu?: ReactNode;
  'data-testid'?: string;
}

export function TreeRow({
  name,
  depth = 0,
  count,
  selected,
  onSelect,
  expanded,
  onToggle = () => {},
  chip,
  menu,
  ...markers
}: TreeRowProps) {
  return (
    <Box
      style={{ paddingLeft: depth * 16 }}
      sx={{
        display: 'flex',
        alignItems: 'center',
        height: 36,
        borderRadius: '6px',
        backgroundColor: selected ? workspaceTokens.navActiveBg : undefined,
        '&:hover': { backgroundColor: selected ? undefined : uiColors.canvas },
      }}
    >
      <ExpandButton name={name} open={expanded ?? false} hidden={expanded === undefined} onToggle={onToggle} />
      <Box
        {...markers}
        role="button"
        tabIndex={0}
        aria-pressed={selected}
        onClick={onSelect}
        onKeyDown={activateOnEnterOrSpace}
        sx={{
          display: 'flex',
          alignItems: 'center',
          gap: 0.75,
          flex: 1,
          minWidth: 0,
          height: '100%',
          cursor: 'pointer',
          outlineOffset: -2,
        }}
      >
        <Box title={name} sx={{ ...oneLine, ...(selected && { fontWeight: 600, color: brandColor.main }) }}>
          {name}
        </Box>
        {chip}
        <Box sx={{ ml: 'auto', pr: 0.5, fontSize: fontSizes.caption, color: uiColors.subtle }}>{count}</Box>
      </Box>
      <Box sx={{ width: 30, flexShrink: 0 }}>{menu}</Box>
    </Box>
  );
}
