/*
 * Lays out the head of a page or section, and a smaller row of actions for an application's
 * context. `PageHeader` stacks its parts on narrow screens and puts the actions beside the title
 * from the `sm` breakpoint on, with the tabs below that row. Empty optional parts leave no box
 * behind.
 */
import Box, { type BoxProps } from '@mui/material/Box';
import Tab from '@mui/material/Tab';
import Tabs from '@mui/material/Tabs';
import type { ReactNode } from 'react';
import { fontSizes, uiColors } from './tokens';

/**
 * Couples the semantic heading with its look; `as const` keeps the tags as literals and lets
 * `PageHeaderProps` derive the permitted level names from the keys.
 */
const levels = {
  app: { heading: 'h1', fontSize: 20, minHeight: 64 },
  page: { heading: 'h1', fontSize: 18, minHeight: 52 },
  section: { heading: 'h2', fontSize: 15, minHeight: 52 },
} as const;

export interface PageHeaderProps {
  title: ReactNode;
  description?: ReactNode;
  actions?: ReactNode;
  eyebrow?: ReactNode;
  tabs?: ReactNode;
  level?: keyof typeof levels;
  /** For pages inside a page that has its own first heading. */
  heading?: 'h1' | 'h2';
  sx?: BoxProps['sx'];
}

export function PageHeader({ title, description, actions, eyebrow, tabs, level = 'page', heading, sx }: PageHeaderProps) {
  // An explicit `heading` changes only the tag. For example, level `page` with `heading="h2"`
  // renders an h2 that keeps the 18 px text and the 52 px row.
  const { heading: defaultHeading, fontSize, minHeight } = levels[level];
  return (
    <Box component="header" data-clean-header="" sx={sx}>
      <Box
        sx={{
          display: 'flex',
          flexDirection: { xs: 'column', sm: 'row' },
          flexWrap: { xs: 'nowrap', sm: 'wrap' },
          alignItems: { xs: 'stretch', sm: 'center' },
          justifyContent: { xs: 'center', sm: 'flex-start' },
          columnGap: 2,
          rowGap: 1,
          minHeight,
          py: 1,
        }}
      >
        <Box sx={{ flex: { sm: '1 1 220px' }, minWidth: 0 }}>
          {eyebrow && (
            <Box sx={{ fontSize: fontSizes.caption, fontWeight: 600, letterSpacing: '0.04em', color: 'text.secondary' }}>{eyebrow}</Box>
          )}
          <Box
            component={heading ?? defaultHeading}
            sx={{
              m: 0,
              fontSize,
              fontWeight: 600,
              lineHeight: 1.4,
              letterSpacing: '-0.012em',
              color: uiColors.textStrong,
              overflowWrap: 'anywhere',
            }}
          >
            {title}
          </Box>
          {description && (
            <Box sx={{ mt: '2px', fontSize: fontSizes.caption, lineHeight: 1.45, color: 'text.secondary', overflowWrap: 'anywhere' }}>
              {description}
            </Box>
          )}
        </Box>
        {actions && <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: '8px' }}>{actions}</Box>}
      </Box>
      {tabs}
    </Box>
  );
}

/**
 * Actions that don't fit wrap onto further lines and stay aligned to the right.
 */
const actionRow = { display: 'flex', flexWrap: 'wrap', justifyContent: 'flex-end', alignItems: 'center', gap: '8px' } as const;

interface AppContextActionsProps {
  tabLabel?: string;
  actions?: ReactNode;
  /** Accepted but not shown: the application's own header names the page. */
  title?: ReactNode;
  subtitle?: ReactNode;
}

export function AppContextActions({ tabLabel, actions }: AppContextActionsProps) {
  // Without this check an empty row would still take up its minimum height of 36 px.
  if (!actions && !tabLabel) return null;
  // The single tab has no value of its own, so MUI gives it its index 0. That matches the value of
  // `Tabs`, and the tab is always shown as selected.
  return (
    <Box data-clean-app-context-actions="" sx={{ ...actionRow, minHeight: 36 }}>
      {actions}
      {tabLabel && (
        <Tabs value={0}>
          <Tab label={tabLabel} />
        </Tabs>
      )}
    </Box>
  );
}
