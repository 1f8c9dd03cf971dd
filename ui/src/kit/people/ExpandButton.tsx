import IconButton from '@mui/material/IconButton';
import { ChevronRightIcon } from '../icons';

/** Opens and closes a branch of a tree; a leaf keeps the same width empty. */
export function ExpandButton({
  name,
  open,
  hidden,
  size = 28,
  onToggle,
}: {
  name: string;
  open: boolean;
  hidden: boolean;
  size?: number;
  onToggle(): void;
}) {
  return (
    <IconButton
      size="small"
      aria-label={`${open ? '收起' : '展开'}${name}`}
      disabled={hidden}
      onClick={event => {
        event.stopPropagation();
        onToggle();
      }}
      sx={{ width: size, height: size, p: 0, flexShrink: 0, visibility: hidden ? 'hidden' : undefined }}
    >
      <ChevronRightIcon sx={{ fontSize: 18, transform: open ? 'rotate(90deg)' : undefined, transition: 'transform 120ms' }} />
    </IconButton>
  );
}
