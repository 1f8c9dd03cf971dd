import type { ClipboardEvent, ReactNode } from 'react';
import { Box, Button, fontSizes, oneLine, SparkIcon, Spinner, uiColors } from '../../../kit';
import { column, heading, note, row } from './look';

interface CreationWorkspaceProps {
  templates: ReactNode;
  templatesLabel: string;
  templatesWidth: number;
  footer: ReactNode;
  /** Covers the work area. */
  cover?: ReactNode;
  onPaste(event: ClipboardEvent): void;
  children: ReactNode;
}

/** On wide windows the form keeps a readable line length. */
const formMaxWidth = 1080;

/** The templates on the left and the work area on the right; stacked on narrow windows. */
export function CreationWorkspace({ templates, templatesLabel, templatesWidth, footer, cover, onPaste, children }: CreationWorkspaceProps) {
  const scrolling = { ...column, p: 2, overflowY: 'auto', '& > *': { flexShrink: 0 } };
  const line = `1px solid ${uiColors.border}`;
  return (
    <Box sx={{ display: { md: 'flex' }, height: { md: '100%' } }}>
      <Box
        component="section"
        aria-label={templatesLabel}
        sx={{ ...scrolling, gap: 1, flexShrink: 0, width: { md: templatesWidth }, borderRight: { md: line } }}
      >
        {templates}
      </Box>
      <Box
        tabIndex={-1}
        onPaste={onPaste}
        sx={{ position: 'relative', display: 'flex', flexDirection: 'column', flex: 1, minWidth: 0, outline: 'none' }}
      >
        <Box sx={{ ...scrolling, gap: 2, flex: 1, pr: `max(16px, 100% - ${formMaxWidth}px)` }}>{children}</Box>
        {/* The button is on the left, where toasts don't cover it. */}
        <Box sx={{ ...row, px: 2, py: 1.25, borderTop: line }}>{footer}</Box>
        {cover}
      </Box>
    </Box>
  );
}

/** A title with grey words beside it. */
export function TitleRow({ title, hint }: { title: string; hint?: ReactNode }) {
  return (
    <Box sx={{ ...row, alignItems: 'baseline', minWidth: 0 }}>
      <Box component="h2" sx={{ ...heading, flexShrink: 0 }}>
        {title}
      </Box>
      <Box sx={{ ...note, ...oneLine }}>{hint}</Box>
    </Box>
  );
}

interface CreationSectionProps {
  title: string;
  hint?: ReactNode;
  /** Shown at the right end of the caption row. */
  aside?: ReactNode;
  children: ReactNode;
}

export function CreationSection({ title, hint, aside, children }: CreationSectionProps) {
  return (
    <Box sx={{ ...column, gap: 1, minWidth: 0 }}>
      <Box sx={{ ...row, alignItems: 'baseline' }}>
        <Box sx={{ fontWeight: 600 }}>{title}</Box>
        <Box sx={{ ...note, flex: 1 }}>{hint}</Box>
        {aside}
      </Box>
      {children}
    </Box>
  );
}

interface GenerateButtonProps {
  label: string;
  /** A second line. */
  cost?: string | false;
  /** Shown with a spinner in place of everything else. */
  busyLabel?: string | false;
  disabled?: boolean;
  onClick(): void;
}

export function GenerateButton({ label, cost, busyLabel, disabled, onClick }: GenerateButtonProps) {
  return (
    <Button
      variant="contained"
      disabled={disabled || Boolean(busyLabel)}
      startIcon={busyLabel ? <Spinner placement="inline" color="inherit" aria-hidden /> : <SparkIcon />}
      onClick={onClick}
      sx={{ '&&&': { minWidth: 240, height: 'auto', minHeight: 46, lineHeight: 1.35 } }}
    >
      <span>
        {busyLabel || label}
        {!busyLabel && cost && (
          <Box component="span" sx={{ display: 'block', fontSize: fontSizes.caption, fontWeight: 400 }}>
            {cost}
          </Box>
        )}
      </span>
    </Button>
  );
}
