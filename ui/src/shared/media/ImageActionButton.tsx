import type { MouseEvent, ReactNode } from 'react';
import { IconButton, pictureShade, Tooltip, uiColors } from '../../kit';

interface ImageActionButtonProps {
  title: string;
  icon: ReactNode;
  disabled?: boolean;
  onClick(event: MouseEvent): void;
}

/** A small round button overlaid on an image. */
export function ImageActionButton({ title, icon, disabled = false, onClick }: ImageActionButtonProps) {
  // A button that is really disabled would leave its tooltip open.
  return (
    <Tooltip title={title}>
      <IconButton size="small" aria-disabled={disabled} onClick={event => disabled || onClick(event)} sx={look}>
        {icon}
      </IconButton>
    </Tooltip>
  );
}

const look = {
  borderRadius: '50%',
  color: uiColors.surface,
  '&, &:hover': { backgroundColor: pictureShade },
  '&[aria-disabled=true]': { opacity: 0.5, cursor: 'default' },
  '& svg': { fontSize: 16 },
} as const;
