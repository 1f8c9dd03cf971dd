import type { HTMLAttributes, ReactNode, SyntheticEvent } from 'react';
import {
  activateOnEnterOrSpace,
  Box,
  brandColor,
  CheckboxCheckedIcon,
  CheckboxIcon,
  ChevronRightIcon,
  cleanTokens,
  fontSizes,
  oneLine,
  panelRadius,
  uiColors,
} from '../../../kit';
import type { ViewMode } from './useBrowserState';

interface CardProps extends HTMLAttributes<HTMLElement> {
  mode: ViewMode;
  picture: ReactNode;
  name: string;
  meta?: string;
  highlighted?: boolean;
  /** Given in selection mode: the card is then a check box. */
  checked?: boolean;
  /** Whether the row opens another column. */
  arrow?: boolean;
  actions?: ReactNode;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** A space, folder or item: a row of a column or of the list, or a tile of the grid. */
export function Card({ mode, picture, name, meta, highlighted, checked, arrow, actions, ...events }: CardProps) {
  return (
    <Box data-mode={mode} data-highlighted={highlighted || checked || undefined} {...events} sx={cardLook}>
      {checked !== undefined && (
        <span data-mark="">{checked ? <CheckboxCheckedIcon color="primary" /> : <CheckboxIcon color="action" />}</span>
      )}
      {picture}
      {/* The focusable control is a sibling of the actions, not their parent; its click bubbles to the card. */}
      <div data-texts="">
        <Box
          data-name=""
          title={name}
          role={checked === undefined ? 'button' : 'checkbox'}
          aria-label={name}
          aria-checked={checked}
          tabIndex={0}
          onKeyDown={activateOnEnterOrSpace}
        >
          {name}
        </Box>
        {meta && <div data-meta="">{meta}</div>}
      </div>
      {actions && (
        <Box data-actions="" onClick={stop}>
          {actions}
        </Box>
      )}
      {arrow && mode === 'columns' && <ChevronRightIcon fontSize="small" color="action" />}
    </Box>
  );
}

const cardLook = {
  position: 'relative',
  display: 'flex',
  alignItems: 'center',
  gap: 1.25,
  minWidth: 0,
  px: 1,
  py: 0.75,
  cursor: 'pointer',
  '&:has([data-texts]:focus-visible)': { outline: `2px solid ${cleanTokens.color.focus}`, outlineOffset: -2 },
  border: '1px solid transparent',
  borderRadius: panelRadius,
  '&:hover': { backgroundColor: cleanTokens.color.surfaceSubtle },
  '&:not([data-mode=columns])': { borderColor: uiColors.border },
  '&&[data-highlighted]': { borderColor: brandColor.main, backgroundColor: cleanTokens.color.brandSoft },
  '& [data-mark], & [data-actions]': { display: 'flex', flexShrink: 0 },
  '& [data-texts]': { flex: 1, minWidth: 0, maxWidth: '100%', outline: 0 },
  '& [data-name]': { ...oneLine, fontWeight: 500 },
  '& [data-meta]': { ...oneLine, fontSize: fontSizes.caption, color: uiColors.muted },
  '&[data-mode=grid]': {
    flexDirection: 'column',
    gap: 1,
    height: 156,
    pt: 2.5,
    textAlign: 'center',
    '& [data-name]': {
      display: '-webkit-box',
      WebkitLineClamp: 2,
      WebkitBoxOrient: 'vertical',
      whiteSpace: 'normal',
      overflowWrap: 'anywhere',
      lineHeight: 1.4,
    },
    '& [data-mark]': { position: 'absolute', top: 6, left: 6 },
    '& [data-actions]': {
      position: 'absolute',
      top: 2,
      right: 2,
      opacity: 0,
      borderRadius: panelRadius,
      backgroundColor: uiColors.surface,
    },
    '&:hover [data-actions], &:focus-within [data-actions]': { opacity: 1 },
  },
} as const;
