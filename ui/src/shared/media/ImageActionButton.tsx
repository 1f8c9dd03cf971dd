import type { MouseEvent, ReactNode } from 'react';
import { IconButton, Tooltip, uiColors } from '../../kit';

/** A small round button that lies over an image. */
export function ImageActionButton({ title, icon, onClick }: { title: string; icon: ReactNode; onClick(event: MouseEvent): void }) {
  return (
    <Tooltip title={title}>
      <IconButton size="small" onClick={onClick} sx={look}>
        {icon}
      </IconButton>
    </Tooltip>
  );
}

const look = {
  borderRadius: '50%',
  color: uiColors.surface,
  '&, &:hover': { backgroundColor: 'rgba(15, 23, 42, 0.6)' },
  '& svg': { fontSize: 16 },
} as const;
