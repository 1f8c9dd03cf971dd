/*
 * Draws the top row of an overlay from its props and keeps no state. The text column takes the
 * free width, while the actions and the close button keep their size. The close button calls
 * `onClose` directly, so any check before closing belongs in the function that the caller passes.
 */
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import { CloseIcon } from '../icons';
import { brandColor, cleanTokens, radii } from '../layout';

export interface OverlayHeaderProps {
  title: ReactNode;
  /**
   * Put on the heading, so that the surrounding dialog can name itself by pointing
   * `aria-labelledby` at the same id.
   */
  titleId?: string;
  description?: ReactNode;
  icon?: ReactNode;
  status?: ReactNode;
  actions?: ReactNode;
  closeLabel?: string;
  /**
   * Blocks only the close button; `actions` stay usable unless the caller disables them too.
   */
  disabled?: boolean;
  onClose(): void;
}

/** The title row of dialogs and drawers: the title on the left, actions and the close button on the right. */
export function OverlayHeader({
  title,
  titleId,
  description,
  icon,
  status,
  actions,
  closeLabel = '关闭',
  disabled,
  onClose,
  ...rest
}: OverlayHeaderProps) {
  // `minWidth: 0` lets the text column shrink, so that a long title wraps instead of pushing the
  // buttons out.
  return (
    <Box {...rest} sx={{ display: 'flex', alignItems: 'flex-start', gap: 1.5, width: '100%' }}>
      {icon && <IconTile>{icon}</IconTile>}
      <Box sx={{ flex: 1, minWidth: 0, minHeight: 32, display: 'flex', flexDirection: 'column', justifyContent: 'center' }}>
        <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', columnGap: 1, rowGap: 0.5 }}>
          <Typography id={titleId} variant="h2" sx={{ overflowWrap: 'anywhere' }}>
            {title}
          </Typography>
          {status}
        </Box>
        {description && (
          <Typography variant="caption" color="textSecondary" sx={{ overflowWrap: 'anywhere' }}>
            {description}
          </Typography>
        )}
      </Box>
      {actions && <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, flexShrink: 0 }}>{actions}</Box>}
      <IconButton size="small" aria-label={closeLabel} disabled={disabled} onClick={onClose} sx={{ width: 32, height: 32, flexShrink: 0 }}>
        <CloseIcon fontSize="small" />
      </IconButton>
    </Box>
  );
}

/**
 * Hidden from screen readers. `size` changes the tile but not the icon: at 36, a 20 pixel icon has
 * 8 pixels around it.
 */
export function IconTile({ children, size = 36 }: { children: ReactNode; size?: number }) {
  return (
    <Box
      aria-hidden
      sx={{
        width: size,
        height: size,
        flexShrink: 0,
        display: 'grid',
        placeItems: 'center',
        borderRadius: `${radii.panel}px`,
        color: brandColor.main,
        backgroundColor: cleanTokens.color.brandSoft,
        '& svg': { fontSize: 20 },
      }}
    >
      {children}
    </Box>
  );
}
