/*
 * Supplies the controls for generation settings: a chip that shows a setting, the dialog frame and
 * footer for changing it, the prompt field that carries the chips, and a field for digits. All of
 * them are controlled: values come in as props and edits go out through callbacks, so the caller
 * decides what is kept.
 */
import type { ReactNode } from 'react';
import { Box, Button, brandColor, DialogButtons, OverlayFrame, TextField, uiColors } from '../../../kit';
import { row } from './look';

/**
 * The space between the two spans separates label and value in the button's accessible name; the
 * gap does so for the eye alone.
 */
export function SettingChip({ label, value, onClick }: { label: string; value: string; onClick(): void }) {
  return (
    <Button variant="outlined" color="inherit" onClick={onClick} sx={{ minHeight: 32, gap: 0.75, flexShrink: 0, whiteSpace: 'nowrap' }}>
      <Box component="span" sx={{ fontWeight: 600, color: uiColors.subtle }}>
        {label}
      </Box>{' '}
      <Box component="span" sx={{ fontWeight: 700, color: brandColor.main }}>
        {value}
      </Box>
    </Button>
  );
}

interface GenerationSettingDialogProps {
  title: string;
  footer?: ReactNode;
  busy?: boolean;
  onClose(): void;
  children: ReactNode;
}

/**
 * Everything but the children goes on to the frame. The zero minimum of the single column keeps
 * wide content from stretching it.
 */
export function GenerationSettingDialog({ children, ...frame }: GenerationSettingDialogProps) {
  return (
    <OverlayFrame width={720} {...frame}>
      <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2 }}>{children}</Box>
    </OverlayFrame>
  );
}

interface ChoiceFooterProps {
  /** Shown at the left. */
  summary?: ReactNode;
  confirmText?: string;
  /**
   * True when left out, so a footer without conditions can be confirmed.
   */
  canConfirm?: boolean;
  busy?: boolean;
  onCancel?(): void;
  onConfirm(): void;
  /** Further buttons, placed before the two standard ones. */
  children?: ReactNode;
}

export function ChoiceFooter({ summary, confirmText = '确定', canConfirm = true, busy, onCancel, onConfirm, children }: ChoiceFooterProps) {
  return (
    <>
      <Box sx={{ ...row, gap: 2, flex: 1, color: uiColors.muted }}>{summary}</Box>
      {children}
      <DialogButtons busy={busy} disabled={!canConfirm} onCancel={onCancel} onConfirm={onConfirm}>
        {confirmText}
      </DialogButtons>
    </>
  );
}

interface PromptBoxProps {
  label: string;
  placeholder: string;
  value: string;
  minRows?: number;
  maxLength?: number;
  onChange(text: string): void;
  /** The setting chips in its lower left corner. */
  children: ReactNode;
}

/**
 * The chips lie over the text field, 10 pixels above its lower edge. With a chip height of 32 they
 * reach up to 42 pixels, so the padding of 52 keeps text clear of them. The repeated `&` raises
 * the rule's specificity so that it beats the field's own padding. Many chips scroll sideways
 * instead of wrapping into the text.
 */
export function PromptBox({ label, placeholder, value, minRows = 6, maxLength, onChange, children }: PromptBoxProps) {
  return (
    <Box sx={{ position: 'relative' }}>
      <TextField
        fullWidth
        multiline
        minRows={minRows}
        maxRows={14}
        value={value}
        placeholder={placeholder}
        onChange={event => onChange(event.target.value)}
        slotProps={{ htmlInput: { 'aria-label': label, maxLength } }}
        sx={{ '&&& .MuiInputBase-root': { pb: '52px' } }}
      />
      <Box sx={{ ...row, position: 'absolute', left: 10, bottom: 10, maxWidth: 'calc(100% - 20px)', overflowX: 'auto' }}>{children}</Box>
    </Box>
  );
}

interface DigitsFieldProps {
  label: string;
  placeholder?: string;
  value: string;
  /**
   * The greatest number of digits kept: with 2, typing 1a234 gives 12.
   */
  digits: number;
  onChange(text: string): void;
}

/** Keeps only the first digits of what is typed. */
export function DigitsField({ label, placeholder, value, digits, onChange }: DigitsFieldProps) {
  // Signs, decimal points and full-width digits are removed too. The value stays text, so it may
  // be empty or start with zeros, and the caller has to convert and check it.
  return (
    <TextField
      value={value}
      placeholder={placeholder}
      onChange={event => onChange(event.target.value.replace(/\D/g, '').slice(0, digits))}
      slotProps={{ htmlInput: { 'aria-label': label, inputMode: 'numeric' } }}
      sx={{ width: 96 }}
    />
  );
}
