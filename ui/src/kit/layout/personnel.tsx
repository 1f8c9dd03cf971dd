/*
 * Lays out a page from MUI boxes: a full-height column, a header, a body that scrolls on its own,
 * and the tabs, section headers, panels and toolbars inside it. Apart from the page header, which
 * hands named properties to `PageHeader`, the components put their defaults first, then the
 * caller's attributes, then the styles with `style` merged in. A caller can thus replace a default
 * attribute, while looks go through `style`. Scrolling depends on a chain of heights: the column
 * needs a parent of definite height, and the body has to be a flex child of the column.
 */
import Box, { type BoxProps } from '@mui/material/Box';
import Paper, { type PaperProps } from '@mui/material/Paper';
import type { SxProps, Theme } from '@mui/material/styles';
import Tabs, { type TabsProps } from '@mui/material/Tabs';
import { type ReactNode, useRef } from 'react';
import { merged } from './containers';
import { PageHeader, type PageHeaderProps } from './PageHeader';
import { brandColor, cleanTokens, fontSizes, panelRadius, radii, uiColors, workspaceTokens } from './tokens';
import { useScrolling } from './useScrolling';

/**
 * The type of MUI's `sx`, so `style` takes theme units, breakpoints and nested selectors, which a
 * plain React style object can't.
 */
type Style = SxProps<Theme>;
/** `style` overrides the component's own styles; other attributes go to the outer element. */
type Block = Omit<BoxProps, 'style' | 'title' | 'sx'> & { style?: Style };

const colors = {
  text: uiColors.text,
  muted: uiColors.muted,
  surface: uiColors.surface,
  softSurface: cleanTokens.color.surfaceSubtle,
  faintAccent: cleanTokens.color.brandSoft,
} as const;

/** The full-height column around the header and the content of a page. */
export function PersonnelPage({ children, style, ...rest }: Block) {
  // `minHeight: 0` lets the column get smaller than its content when it is itself a flex item.
  // Without it a long page would stretch the parent instead of scrolling in `PersonnelContent`.
  return (
    <Box
      data-personnel-page=""
      {...rest}
      sx={merged({ display: 'flex', flexDirection: 'column', width: '100%', height: '100%', minWidth: 0, minHeight: 0 }, style)}
    >
      {children}
    </Box>
  );
}

/**
 * The side padding equals that of `PersonnelContent`, 1.5 units and 2 from `sm` up, so title and
 * content share their left edge. Change both together.
 */
export function PersonnelPageHeader({ title, description, actions, tabs, eyebrow, heading }: Omit<PageHeaderProps, 'level' | 'sx'>) {
  return (
    <PageHeader
      level="page"
      title={title}
      description={description}
      actions={actions}
      tabs={tabs}
      eyebrow={eyebrow}
      heading={heading}
      sx={{ px: { xs: 1.5, sm: 2 } }}
    />
  );
}

/**
 * Spread after `transition` in the body cells, whose value it replaces for users who want less
 * motion.
 */
const still = { '@media (prefers-reduced-motion: reduce)': { transition: 'none' } };
/** Plain tables, papers and cards inside a page look like the list pages. */
const contentLook = {
  '& .MuiTableContainer-root': { border: 0, backgroundColor: 'transparent', boxShadow: 'none' },
  '& .MuiTable-root': { borderCollapse: 'collapse' },
  '& .MuiTableCell-head': {
    height: 32,
    py: 0.5,
    whiteSpace: 'nowrap',
    fontSize: fontSizes.caption,
    fontWeight: 600,
    color: workspaceTokens.listHeadText,
    backgroundColor: workspaceTokens.listHeadBg,
    borderBottom: `1px solid ${workspaceTokens.shellBorder}`,
  },
  '& .MuiTableCell-body': {
    fontSize: fontSizes.caption,
    backgroundColor: workspaceTokens.listBg,
    borderBottom: `1px solid ${workspaceTokens.rowBorder}`,
    transition: 'background-color 180ms',
    ...still,
  },
  '& .MuiTableBody-root .MuiTableRow-root': { height: 52 },
  '& .MuiTableBody-root .MuiTableRow-root:hover > .MuiTableCell-body': { backgroundColor: workspaceTokens.rowHoverBg },
  '& .MuiPaper-outlined, & .MuiCard-root': {
    border: `1px solid ${workspaceTokens.shellBorder}`,
    boxShadow: '0 1px 2px rgba(15, 23, 42, 0.03)',
  },
  '& .MuiCard-root': { borderRadius: panelRadius },
  '& .MuiDivider-root': { borderColor: '#EEF0F3' },
  '& .MuiAccordion-root': { border: 0, boxShadow: 'none', borderRadius: `${radii.control}px`, '&::before': { display: 'none' } },
} as const;

/** The scrolling body of a page. */
export function PersonnelContent({
  children,
  noPadding = false,
  scroll = true,
  style,
  ...rest
}: Block & { noPadding?: boolean; scroll?: boolean }) {
  const box = useRef<HTMLDivElement>(null);
  // While `needsFocus` is true the box gets tab index 0, so the keyboard can reach it and scroll
  // it. Otherwise the attribute is left out and Tab passes the box by.
  const { needsFocus } = useScrolling(box);
  // The rules of `contentLook` select by this box's class plus a MUI class, so they beat the
  // single-class styles of the theme: a head cell is 32 pixels high here, not 40. An `sx` on one
  // cell loses to them as well. With `scroll` off the content overflows visibly and an outer
  // element has to scroll.
  return (
    <Box
      ref={box}
      data-personnel-content=""
      tabIndex={needsFocus ? 0 : undefined}
      {...rest}
      sx={merged(
        {
          flex: 1,
          minWidth: 0,
          minHeight: 0,
          p: noPadding ? 0 : { xs: 1.5, sm: 2 },
          overflow: scroll ? 'auto' : 'visible',
          scrollbarGutter: 'stable',
          backgroundColor: 'transparent',
          ...contentLook,
        },
        style,
      )}
    >
      {children}
    </Box>
  );
}

/**
 * The strip is as wide as its tabs until it fills its parent; from then on it scrolls. The height
 * of 36 stands on the strip and on the tabs, so both have to change together.
 */
export function PersonnelTabs({ style, ...rest }: Omit<TabsProps, 'style' | 'sx'> & { style?: Style }) {
  return (
    <Tabs
      data-personnel-tabs=""
      variant="scrollable"
      scrollButtons="auto"
      allowScrollButtonsMobile
      {...rest}
      sx={merged(
        {
          width: 'fit-content',
          maxWidth: '100%',
          minHeight: 36,
          height: 36,
          '& .MuiTab-root': {
            minHeight: 36,
            height: 36,
            minWidth: 0,
            px: 1.5,
            fontSize: fontSizes.caption,
            fontWeight: 600,
            textTransform: 'none',
            color: colors.muted,
            transition: 'color 180ms',
            '&.Mui-selected': { color: 'primary.main' },
            '& .MuiSvgIcon-root': { fontSize: fontSizes.subtitle },
            '&.Mui-focusVisible': { outline: `2px solid ${brandColor.main}`, outlineOffset: '1px' },
          },
          '& .MuiTabs-indicator': { height: 2, borderRadius: 2 },
        },
        style,
      )}
    />
  );
}

/**
 * The title is an `h2` whatever is passed in. Without `actions` their box is left out, so no gap
 * opens for it.
 */
export function PersonnelSectionHeader({
  title,
  description,
  actions,
  style,
  ...rest
}: Block & { title: ReactNode; description?: ReactNode; actions?: ReactNode }) {
  // From `sm` up the actions keep their width and the title gives way: `minWidth: 0` lets it
  // shrink and `overflowWrap` breaks even a long word. Below `sm` both are stacked at full width.
  return (
    <Box
      data-personnel-section-header=""
      {...rest}
      sx={merged(
        {
          display: 'flex',
          flexDirection: { xs: 'column', sm: 'row' },
          alignItems: { xs: 'stretch', sm: 'center' },
          justifyContent: 'space-between',
          gap: 1,
          minHeight: 38,
        },
        style,
      )}
    >
      <Box sx={{ minWidth: 0 }}>
        <Box component="h2" sx={{ m: 0, fontSize: fontSizes.body, fontWeight: 600, color: colors.text, overflowWrap: 'anywhere' }}>
          {title}
        </Box>
        {description && <Box sx={{ fontSize: fontSizes.caption, color: colors.muted, overflowWrap: 'anywhere' }}>{description}</Box>}
      </Box>
      {actions && (
        <Box
          sx={{
            display: 'flex',
            flexWrap: 'wrap',
            alignItems: 'center',
            gap: 1,
            flexShrink: 0,
            maxWidth: '100%',
            width: { xs: '100%', sm: 'auto' },
          }}
        >
          {actions}
        </Box>
      )}
    </Box>
  );
}

/**
 * The keys are also the allowed values of `tone`, so a new entry here extends the property.
 */
const panelTones = { default: colors.surface, soft: colors.softSurface, accent: colors.faintAccent };

export function PersonnelPanel({
  children,
  compact = false,
  tone = 'default',
  style,
  ...rest
}: Omit<PaperProps, 'style' | 'sx'> & { compact?: boolean; tone?: keyof typeof panelTones; style?: Style }) {
  // `panelRadius` is the string `8px` because `sx` multiplies a plain number by the theme's
  // radius: 8 would become 48 pixels with a radius of 6. A tone that isn't in the map at run time
  // falls back to the plain surface.
  return (
    <Paper
      elevation={0}
      data-personnel-panel=""
      {...rest}
      sx={merged(
        {
          p: compact ? 1.5 : 2,
          border: `1px solid var(--qwui-border, ${uiColors.border})`,
          borderRadius: panelRadius,
          boxShadow: 'var(--qwui-panel-shadow, none)',
          backgroundColor: panelTones[tone] ?? colors.surface,
        },
        style,
      )}
    >
      {children}
    </Paper>
  );
}

/** Filters and actions above a list. `component` may make it a form, so that Enter submits. */
export function PersonnelToolbar({ children, style, ...rest }: Block & { component?: 'section' | 'form' }) {
  // `component` stands before the caller's attributes, so `form` can replace `section`, and
  // `onSubmit` arrives the same way.
  return (
    <Box
      component="section"
      data-personnel-toolbar=""
      {...rest}
      sx={merged(
        {
          display: 'flex',
          flexDirection: { xs: 'column', md: 'row' },
          flexWrap: 'wrap',
          alignItems: { xs: 'stretch', md: 'center' },
          gap: 1,
        },
        style,
      )}
    >
      {children}
    </Box>
  );
}
