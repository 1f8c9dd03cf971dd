import Box from '@mui/material/Box';
import { type ReactNode, useEffect, useRef } from 'react';
import { NavGroupLabel, NavItem, ScrollArrow, useHiddenEnds, workspaceTokens } from '../layout';
import type { AppModule } from './AppFrame';

interface ModuleNavigationProps {
  label: string;
  modules: readonly AppModule[];
  shown: AppModule;
  onSelect(key: string): void;
  /** Below this width it isn't drawn. */
  hideBelow?: number;
  /** Reaches up beside the row of header actions, so that it stays in place when a module has some. */
  isRaised: boolean;
  /** Stays visible next to a list that is longer than the window. */
  under?: ReactNode;
}

/** The list of an application's modules beside the page; on narrow windows it is a row above it. */
export function ModuleNavigation({ label, modules, shown, onSelect, hideBelow, isRaised, under }: ModuleNavigationProps) {
  const groups = [...new Set(modules.map(module => module.group))];
  const navigation = useRef<HTMLElement>(null);
  const hides = useHiddenEnds(navigation);
  // The module that is shown first may be the last one of a long list.
  useEffect(() => {
    if (shown.key) navigation.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [shown.key]);
  return (
    <Box
      ref={navigation}
      component="nav"
      data-workspace-subnav=""
      aria-label={label}
      sx={{
        display: 'flex',
        flexDirection: { xs: 'row', md: 'column' },
        alignItems: { xs: 'center', md: 'stretch' },
        flexShrink: 0,
        width: { md: workspaceTokens.navWidth },
        mt: { md: isRaised ? '-36px' : 0 },
        overflow: 'auto',
        p: { xs: 0.5, md: 1 },
        ...narrowRow,
        border: `1px solid ${workspaceTokens.shellBorder}`,
        borderRadius: workspaceTokens.shellRadius,
        backgroundColor: workspaceTokens.navBg,
        ...(hideBelow && { [`@media (max-width: ${hideBelow - 0.02}px)`]: { display: 'none' } }),
      }}
    >
      {groups.map(group => [
        group && <NavGroupLabel key={`group ${group}`}>{group}</NavGroupLabel>,
        ...modules
          .filter(module => module.group === group)
          .map(({ key, label, icon, hint }) => (
            <NavItem key={key} icon={icon} label={label} hint={hint} selected={key === shown.key} onClick={() => onSelect(key)} />
          )),
      ])}
      <Box
        data-under=""
        sx={{
          flexShrink: 0,
          position: { md: 'sticky' },
          bottom: -8,
          zIndex: 10,
          mb: { md: under ? -1 : 0 },
          mt: { md: 'auto' },
          ml: { xs: 'auto', md: 0 },
        }}
      >
        {hides.below && <ScrollArrow list={navigation} end="below" sx={{ bottom: '100%', display: { xs: 'none', md: 'flex' } }} />}
        {under && (
          <Box
            sx={{
              pb: { md: 1 },
              pt: { md: 1 },
              backgroundColor: workspaceTokens.navBg,
              borderTop: { md: `1px solid ${workspaceTokens.navGroupDivider}` },
            }}
          >
            {under}
          </Box>
        )}
      </Box>
    </Box>
  );
}

const narrowRow = {
  // The margin keeps a button that is scrolled into view clear of what stays at the end of the list.
  '& > button': { width: { xs: 'auto', md: '100%' }, flexShrink: 0, scrollMarginBottom: 88 },
  '& > div:not([data-under])': { display: { xs: 'none', md: 'flex' } },
};
