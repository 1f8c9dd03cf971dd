/*
 * Shows a centred spinner in an area that reserves its height during loading and announces itself
 * politely to screen readers. `LoadingBlock` and `CenteredLoading` are thin forms of
 * `RegionalLoading`.
 */
import Box, { type BoxProps } from '@mui/material/Box';
import { Spinner } from './Spinner';

type RegionalLoadingProps = Omit<BoxProps, 'minHeight'> & { minHeight?: number | string; label?: string; showLabel?: boolean };

/** An area that is being loaded. */
export function RegionalLoading({ minHeight = 220, label = '加载中', showLabel: _drawsNothing, sx, ...rest }: RegionalLoadingProps) {
  // For `100%` the height is set as well, so that the area fills a parent of definite height.
  return (
    <Box
      role="status"
      aria-live="polite"
      aria-label={label}
      data-regional-loading=""
      {...rest}
      sx={[
        {
          display: 'flex',
          alignItems: 'center',
          justifyContent: 'center',
          width: '100%',
          minHeight,
          ...(minHeight === '100%' && { height: '100%' }),
        },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    >
      <Spinner placement="region" aria-label={label} />
    </Box>
  );
}

export function LoadingBlock({ height = 220, label }: { height?: number | string; label?: string }) {
  // `||` also replaces an empty label, which the default parameter of `RegionalLoading` would let
  // through.
  return <RegionalLoading minHeight={height} label={label || '加载中'} />;
}

/** The same indicator, with a label for what is loading. */
export function CenteredLoading({ label, minHeight }: { label?: string; minHeight?: number | string }) {
  return <RegionalLoading minHeight={minHeight} label={label} />;
}
