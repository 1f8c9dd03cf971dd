/*
 * Draws a circle of the caller's size for known progress, and otherwise one of 12 or 20 pixels,
 * whatever exact size was asked for.
 */
import CircularProgress, { type CircularProgressProps } from '@mui/material/CircularProgress';
import { brandColor } from './tokens';

type SpinnerProps = CircularProgressProps & { placement?: 'inline' | 'region' };

/** The progress circle, in one of two sizes: beside text, or in the middle of an area. */
export function Spinner({ placement, size, variant, color, sx, ...rest }: SpinnerProps) {
  const label = rest['aria-label'] ?? '加载中';
  if (variant === 'determinate')
    return (
      <CircularProgress
        variant="determinate"
        {...(size === undefined ? {} : { size })}
        color={color}
        sx={sx}
        aria-label={label}
        {...rest}
      />
    );
  // `placement` decides if given; else a string such as `1em` or a number up to 20 counts as
  // inline, so 16 gives 12 pixels, while 24 or no size gives 20.
  const inline = placement ? placement === 'inline' : typeof size === 'string' || (typeof size === 'number' && size <= 20);
  return (
    <CircularProgress
      size={inline ? 12 : 20}
      thickness={4}
      color={color === 'inherit' ? 'inherit' : 'primary'}
      aria-label={label}
      {...rest}
      sx={[
        { flexShrink: 0, verticalAlign: 'middle', ...(color !== 'inherit' && { color: brandColor.main }) },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    />
  );
}
