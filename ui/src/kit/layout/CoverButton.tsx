import ButtonBase, { type ButtonBaseProps } from '@mui/material/ButtonBase';

/**
 * Makes its whole parent, which must be positioned, one button with a short name. The parent's texts stay ordinary text for a
 * screen reader; inside a button with a name of its own they would be lost.
 */
export function CoverButton(props: Omit<ButtonBaseProps, 'children' | 'sx'> & { 'aria-label': string }) {
  return <ButtonBase {...props} sx={{ position: 'absolute', inset: 0, zIndex: 1, borderRadius: 'inherit' }} />;
}
