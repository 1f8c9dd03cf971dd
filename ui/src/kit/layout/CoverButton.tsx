import ButtonBase, { type ButtonBaseProps } from '@mui/material/ButtonBase';

/**
 * Turns its whole parent, which must be positioned, into one button with a short name. The parent's texts stay ordinary text for screen
 * readers, which would skip them inside a named button.
 */
export function CoverButton(props: Omit<ButtonBaseProps, 'children' | 'sx'> & { 'aria-label': string }) {
  return <ButtonBase {...props} sx={{ position: 'absolute', inset: 0, zIndex: 1, borderRadius: 'inherit' }} />;
}
