/*
 * Supplies the framed and padded boxes that pages are composed of, styled from shared tokens.
 * Where a caller may pass `sx`, `merged` puts it behind the component's own style, so it wins over
 * equal properties. The cards that take an `onClick` become operable by keyboard only when the
 * handler is given; otherwise they are plain boxes.
 */
import Box, { type BoxProps } from '@mui/material/Box';
import Card, { type CardProps } from '@mui/material/Card';
import type { SxProps, Theme } from '@mui/material/styles';
import { type ReactNode, useRef } from 'react';
import { activateOnEnterOrSpace } from '../input/activateOnEnterOrSpace';
import { cardTokens, cleanTokens, fontSizes, panelRadius, uiColors, workspaceTokens } from './tokens';
import { useScrolling } from './useScrolling';

/** Other props, such as `data-` attributes, go to the container's outer element. */
type Container = Omit<BoxProps, 'title' | 'color'>;
/**
 * Always an array, so that it can be spread: a single style is wrapped, and a missing one becomes
 * `[undefined]`, which MUI skips.
 */
const all = (sx: SxProps<Theme> | undefined) => (Array.isArray(sx) ? sx : [sx]);
/** Applies `sx` after the component's own style. */
export const merged = (own: object, sx: SxProps<Theme> | undefined): SxProps<Theme> => [own, ...all(sx)];

/** A standalone page; it scrolls when its content is taller than the available space. */
export function PageContainer({ children, sx, ...rest }: Container) {
  const box = useRef<HTMLDivElement>(null);
  // A page that needs it gets a tab stop, so the keyboard can scroll it; `rest` follows, so a
  // caller's `tabIndex` replaces this one.
  const { needsFocus } = useScrolling(box);
  return (
    <Box
      ref={box}
      data-page-container=""
      tabIndex={needsFocus ? 0 : undefined}
      {...rest}
      sx={merged(
        { display: 'flex', flexDirection: 'column', height: '100%', minHeight: 0, overflow: 'auto', p: cardTokens.pagePadding },
        sx,
      )}
    >
      {children}
    </Box>
  );
}

/** A row of filter controls, as a bar of its own or `embedded` in the top of a panel. */
export function FilterBar({ children, embedded = false, sx, ...rest }: Container & { embedded?: boolean }) {
  // Embedded, the bar draws just the line below it, as the panel around it supplies the frame; on
  // its own it has a full border, rounded corners and space beneath.
  const line = `1px solid ${workspaceTokens.filterBorder}`;
  return (
    <Box
      {...rest}
      sx={merged(
        {
          display: 'flex',
          flexWrap: 'wrap',
          alignItems: 'center',
          gap: '10px',
          p: '12px',
          backgroundColor: cleanTokens.color.surfaceSubtle,
          ...(embedded ? { borderBottom: line } : { border: line, borderRadius: panelRadius, mb: '16px' }),
          '& > .MuiButton-root': { flexShrink: 0 },
          '& .MuiFormControl-root, & .MuiAutocomplete-root': { width: 168, maxWidth: '100%' },
          '& .MuiOutlinedInput-root': { height: 32 },
          // The default position of an empty field's label assumes a taller field.
          '& .MuiInputLabel-root:not(.MuiInputLabel-shrink)': { transform: 'translate(14px, 6px)' },
        },
        sx,
      )}
    >
      {children}
    </Box>
  );
}

export interface StatCardProps {
  label: ReactNode;
  value: ReactNode;
  hint?: ReactNode;
  /**
   * Tints value and icon, and the border when active or hovered as a button; without it each falls
   * back to a colour of its own.
   */
  color?: string;
  icon?: ReactNode;
  active?: boolean;
  onClick?(): void;
}

/**
 * With `onClick` the card is a real button, so focus, Enter and space come from the browser and
 * `aria-pressed` tells whether it is active; without it, it is a plain box that can still look
 * active. The parts inside are spans, because a button may hold only phrasing content.
 */
export function StatCard({ label, value, hint, color, icon, active = false, onClick }: StatCardProps) {
  const accent = color ?? workspaceTokens.actionText;
  return (
    <Box
      {...(onClick && { component: 'button', type: 'button', onClick, 'aria-pressed': active })}
      sx={{
        flex: '1 1 150px',
        minWidth: 140,
        p: 1.5,
        font: 'inherit',
        textAlign: 'left',
        borderRadius: panelRadius,
        border: `1px solid ${active ? accent : workspaceTokens.listBorder}`,
        backgroundColor: active ? workspaceTokens.actionHoverBg : workspaceTokens.listBg,
        ...(onClick && { cursor: 'pointer', '&:hover': { borderColor: accent } }),
      }}
    >
      <Box
        component="span"
        sx={{
          display: 'flex',
          alignItems: 'center',
          gap: 0.75,
          fontSize: fontSizes.caption,
          fontWeight: 800,
          color: workspaceTokens.listHeadText,
          '& .MuiSvgIcon-root': { fontSize: 15, color: color ?? workspaceTokens.listHeadText },
        }}
      >
        {icon}
        {label}
      </Box>
      <Box
        component="span"
        sx={{
          display: 'block',
          mt: 0.5,
          fontSize: 18,
          fontWeight: 900,
          lineHeight: 1.25,
          letterSpacing: '-0.02em',
          color: color ?? uiColors.text,
          overflowWrap: 'anywhere',
        }}
      >
        {value}
      </Box>
      {hint && (
        <Box component="span" sx={{ display: 'block', mt: 0.25, fontSize: fontSizes.caption, color: 'text.secondary' }}>
          {hint}
        </Box>
      )}
    </Box>
  );
}

/**
 * With a `title` the card gets a heading bar and padded content. Without one the children sit
 * directly in the card, unpadded, and `extra` isn't drawn, since its place is in the bar. The cast
 * is needed because the remaining props are typed for a Box while they go to a Card.
 */
export function SectionCard({ title, extra, children, sx, ...rest }: Container & { title?: ReactNode; extra?: ReactNode }) {
  return (
    <Card {...(rest as CardProps)} sx={merged({ flexShrink: 0, boxShadow: 'none', borderRadius: panelRadius }, sx)}>
      {title ? (
        <>
          <Box
            sx={{
              display: 'flex',
              alignItems: 'center',
              justifyContent: 'space-between',
              gap: 1,
              minHeight: 44,
              px: { xs: 2, md: 2.5 },
              py: 0.75,
              backgroundColor: cleanTokens.color.surfaceSubtle,
              borderBottom: `1px solid ${uiColors.border}`,
            }}
          >
            <Box component="h2" sx={{ m: 0, minWidth: 0, fontSize: fontSizes.caption, fontWeight: 600, overflowWrap: 'anywhere' }}>
              {title}
            </Box>
            {extra && <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, flexShrink: 0 }}>{extra}</Box>}
          </Box>
          <Box sx={{ p: { xs: '16px', md: '20px' } }}>{children}</Box>
        </>
      ) : (
        children
      )}
    </Card>
  );
}

/**
 * `onClick` adds the role, tab stop and key handler as a set; `hover` alone gives only the looks.
 * The spread of `rest` comes later, so a caller's own `onKeyDown` replaces the one for Enter and
 * space. Clicks on controls inside bubble up to `onClick` unless they are stopped there.
 */
export function ClickableCard({ children, hover, onClick, sx, ...rest }: Container & { hover?: boolean }) {
  return (
    <Box
      {...(onClick && { role: 'button', tabIndex: 0, onClick, onKeyDown: activateOnEnterOrSpace })}
      {...rest}
      sx={merged(
        {
          p: '16px',
          borderRadius: cardTokens.radius,
          border: `1px solid ${workspaceTokens.listBorder}`,
          backgroundColor: workspaceTokens.listBg,
          ...((hover || onClick) && {
            cursor: 'pointer',
            transition: 'transform 160ms, box-shadow 160ms',
            '&:hover': { transform: 'translateY(-1px)', boxShadow: cardTokens.hoverShadow },
          }),
        },
        sx,
      )}
    >
      {children}
    </Box>
  );
}

/**
 * Clips its content, so that the corners of rows don't stick out over the rounded border.
 */
export function ListPanel({ children, sx, ...rest }: Container) {
  return (
    <Box
      {...rest}
      sx={merged(
        {
          overflow: 'hidden',
          borderRadius: panelRadius,
          border: `1px solid ${workspaceTokens.listBorder}`,
          backgroundColor: workspaceTokens.listBg,
        },
        sx,
      )}
    >
      {children}
    </Box>
  );
}

/** The buttons at the end of a table line. */
export function RowActions({ children, ...rest }: Omit<Container, 'sx'>) {
  // Restyles the MUI buttons among its descendants, so callers pass ordinary ones. The disabled
  // state is named separately, or a filled button would get the background that MUI gives it when
  // disabled.
  return (
    <Box
      {...rest}
      sx={{
        display: 'flex',
        flexWrap: 'nowrap',
        justifyContent: 'flex-end',
        gap: '2px',
        '& .MuiButton-root': {
          minWidth: 0,
          minHeight: workspaceTokens.rowButtonHeight,
          px: 1,
          border: 'none',
          backgroundColor: 'transparent',
          boxShadow: 'none',
          fontSize: fontSizes.caption,
          fontWeight: 500,
          '&:hover': { backgroundColor: workspaceTokens.actionHoverBg },
          '&.Mui-disabled': { backgroundColor: 'transparent' },
        },
      }}
    >
      {children}
    </Box>
  );
}

/**
 * Title and hint are plain text that isn't tied to the controls below, so each control needs an
 * accessible name of its own. The hint moves to a second line where both don't fit.
 */
export function FieldGroup({ title, hint, children, ...rest }: Container & { title: ReactNode; hint?: ReactNode }) {
  return (
    <Box {...rest}>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'baseline', gap: 1, mb: '8px' }}>
        <Box component="span" sx={{ fontSize: fontSizes.caption, fontWeight: 800 }}>
          {title}
        </Box>
        {hint && (
          <Box component="span" sx={{ fontSize: fontSizes.caption, color: 'text.secondary' }}>
            {hint}
          </Box>
        )}
      </Box>
      {children}
    </Box>
  );
}
