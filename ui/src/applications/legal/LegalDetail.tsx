/*
 * Provides the common frame of the legal detail dialogs. LegalDetailDialog draws the title, a
 * status line and the footer around whatever sections the caller passes as children, and
 * LegalDetailSection gives each block its heading and hint. Neither holds state: the caller
 * decides when the dialog is mounted and what editing does.
 */
import type { ReactNode } from 'react';
import { Box, Button, EditIcon, fontSizes, OverlayFrame, Typography, uiColors } from '../../kit';

/** A record's detail dialog: title, status line, sections and the edit button. */
export function LegalDetailDialog({
  title,
  subtitle,
  chip,
  note,
  editText,
  onEdit,
  onClose,
  children,
}: {
  title: string;
  subtitle: string;
  chip: ReactNode;
  note: string;
  editText: string;
  onEdit(): void;
  onClose(): void;
  children: ReactNode;
}) {
  // The close button uses the close function that OverlayFrame passes to the footer, while the
  // edit button calls onEdit directly; it is therefore up to the caller to take this dialog away
  // when editing starts.
  return (
    <OverlayFrame
      className="lc-next-dialog-root"
      title={title}
      subtitle={subtitle}
      width={680}
      onClose={onClose}
      footer={close => (
        <>
          <Button variant="text" color="inherit" onClick={close}>
            关闭
          </Button>
          <Button variant="contained" startIcon={<EditIcon />} onClick={onEdit}>
            {editText}
          </Button>
        </>
      )}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, px: 1.5, py: 1, borderRadius: '8px', backgroundColor: uiColors.canvas }}>
        {chip}
        <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted, overflowWrap: 'anywhere' }}>{note}</Box>
      </Box>
      {children}
    </OverlayFrame>
  );
}

export function LegalDetailSection({ title, hint, children }: { title: string; hint: string; children: ReactNode }) {
  // The '& + &' rule draws a dividing line only on a section that directly follows another, so the
  // first one has none.
  return (
    <Box component="section" aria-label={title} sx={{ mt: 2.5, '& + &': { pt: 2, borderTop: `1px solid ${uiColors.border}` } }}>
      <Typography component="h3" variant="body1" sx={{ mb: 1.5, fontWeight: 600 }}>
        {title}
        <Typography component="span" variant="caption" color="textSecondary" sx={{ ml: 1 }}>
          {hint}
        </Typography>
      </Typography>
      {children}
    </Box>
  );
}
