/*
 * Supplies the frames, notes and rows from which the editor's panels are built. The card and the
 * folding section share one frame and one set of props, and both put their note through the same
 * small text component. Only the folding section holds state, namely whether it is open;
 * everything else is drawn purely from its props.
 */
import { type ReactNode, useState } from 'react';
import { Box, ButtonBase, ExpandMoreIcon, NoticeAlert, oneLine, panelRadius, Stack, Typography, uiColors } from '../../../kit';

export const panelFrame = { border: `1px solid ${uiColors.border}`, borderRadius: panelRadius, backgroundColor: uiColors.surface } as const;

/**
 * Breaks anywhere, so a long selector or address without spaces wraps instead of widening the
 * panel.
 */
export function Note({ children }: { children: ReactNode }) {
  return (
    <Typography variant="caption" component="p" sx={{ color: uiColors.subtle, overflowWrap: 'anywhere' }}>
      {children}
    </Typography>
  );
}

/**
 * Passes the role `note`, as this is standing advice and not an `alert` that has just come up.
 */
export function Caution({ children }: { children: ReactNode }) {
  return (
    <NoticeAlert severity="warning" role="note">
      {children}
    </NoticeAlert>
  );
}

interface SectionProps {
  /**
   * A plain string, because the card also uses it as its `aria-label`.
   */
  title: string;
  note?: string;
  action?: ReactNode;
  children?: ReactNode;
}

/** A card with a title line over its content. */
export function PanelSectionCard({ title, note, action, children }: SectionProps) {
  // A `section` with a label is exposed as a region, so it can be found by its title.
  return (
    <Stack component="section" aria-label={title} spacing={2} sx={{ ...panelFrame, p: 2 }}>
      <Box>
        <Stack direction="row" spacing={1} sx={{ alignItems: 'center', justifyContent: 'space-between' }}>
          <Typography variant="subtitle2" component="h3">
            {title}
          </Typography>
          {action}
        </Stack>
        {note && <Note>{note}</Note>}
      </Box>
      {children}
    </Stack>
  );
}

export function PanelListRow({
  title,
  badge,
  action,
  detail,
  meta,
}: Partial<Record<'title' | 'badge' | 'action' | 'detail' | 'meta', ReactNode>>) {
  // The last row drops its line. `:last-of-type` goes by tag among siblings, so another `div`
  // placed after the rows would bring the line back.
  return (
    <Box sx={{ py: 1, borderBottom: `1px solid ${uiColors.border}`, '&:last-of-type': { borderBottom: 0 } }}>
      <Stack direction="row" spacing={1} sx={{ alignItems: 'center' }}>
        <Typography variant="body2" sx={{ ...oneLine, flex: 1, fontWeight: 500 }}>
          {title}
        </Typography>
        {badge}
        {action}
      </Stack>
      {detail && (
        <Typography variant="caption" component="p" sx={{ overflowWrap: 'anywhere' }}>
          {detail}
        </Typography>
      )}
      {meta && <Note>{meta}</Note>}
    </Box>
  );
}

export function PanelEmptyLine({ children }: { children: ReactNode }) {
  return (
    <Typography variant="caption" component="p" sx={{ py: 1, textAlign: 'center', color: uiColors.subtle }}>
      {children}
    </Typography>
  );
}

/** A section that shows its fields only on demand. */
export function Folded({ title, note, action, startsOpen = false, children }: SectionProps & { startsOpen?: boolean }) {
  // `startsOpen` counts only on the first render; changing it later neither opens nor closes the
  // section. Closing unmounts the children, so state they hold themselves is lost, while values
  // kept by the parent survive.
  const [open, setOpen] = useState(startsOpen);
  // The action stands beside the toggle, not in it: buttons must not be nested, and a click on the
  // action would also fold the section.
  return (
    <Box sx={panelFrame}>
      <Stack direction="row" sx={{ alignItems: 'center', pr: action ? 1 : 0 }}>
        <ButtonBase
          aria-expanded={open}
          onClick={() => setOpen(!open)}
          sx={{ flex: 1, minWidth: 0, gap: 1, px: 1.5, py: 1, textAlign: 'left' }}
        >
          <Box sx={{ flex: 1, minWidth: 0 }}>
            <Typography variant="body2" sx={{ ...oneLine, fontWeight: 500 }}>
              {title}
            </Typography>
            {note && <Note>{note}</Note>}
          </Box>
          <ExpandMoreIcon fontSize="small" sx={{ color: uiColors.subtle, transform: open ? 'rotate(180deg)' : undefined }} />
        </ButtonBase>
        {action}
      </Stack>
      {open && (
        <Stack spacing={2} sx={{ p: 1.5 }}>
          {children}
        </Stack>
      )}
    </Box>
  );
}

/** Fields side by side, wrapping when space runs out. */
export function FieldRow({ children }: { children: ReactNode }) {
  // Only text fields that are direct children grow from a 150px basis; a wrapped one keeps its own
  // width. With the default 8px spacing the gap is 16px, so two fields share a line from 316px on.
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'flex-start', gap: 2, '& > .MuiTextField-root': { flex: '1 1 150px' } }}>
      {children}
    </Box>
  );
}
