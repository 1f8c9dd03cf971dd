/*
 * Draws a centred column of icon, title, description, extra children and action for an area
 * without content. `EmptyState` does all the drawing; `LoadFailure` and `EmptyBlock` only
 * translate their own props into its props, adding a retry button or an optional action button.
 * The order in which props are spread decides what a caller may override, so it matters when
 * editing either wrapper.
 */
import Box, { type BoxProps } from '@mui/material/Box';
import Button from '@mui/material/Button';
import type { SxProps, Theme } from '@mui/material/styles';
import type { ReactNode } from 'react';
import { ErrorIcon, InboxIcon } from '../icons';
import { fontSizes, uiColors } from './tokens';

/**
 * The `title` of `BoxProps` is the plain HTML tooltip string, so it is left out to let the name
 * carry any node.
 */
type EmptyStateProps = Omit<BoxProps, 'title'> & {
  /** `null` draws no icon at all. */
  icon?: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  action?: ReactNode;
  compact?: boolean;
  /**
   * Applied after the built-in icon box styles, so its values win over them.
   */
  iconSx?: SxProps<Theme>;
};

/** The placeholder for an area with no content yet. */
export function EmptyState({
  icon = <InboxIcon />,
  title,
  description,
  action,
  children,
  compact = false,
  iconSx,
  sx,
  ...rest
}: EmptyStateProps) {
  // The role comes before `rest`, which lets `LoadFailure` turn the polite status into an alert.
  // Both `sx` values are flattened into one array because MUI does not accept nested `sx` arrays.
  return (
    <Box
      role="status"
      data-global-empty-state="true"
      {...rest}
      sx={[
        {
          display: 'flex',
          flexDirection: 'column',
          alignItems: 'center',
          justifyContent: 'center',
          textAlign: 'center',
          width: '100%',
          minHeight: compact ? 144 : 220,
          px: 2,
          py: compact ? 2 : 3,
        },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    >
      {icon && (
        <Box
          data-global-empty-state-icon=""
          aria-hidden
          sx={[
            {
              display: 'grid',
              placeItems: 'center',
              width: 40,
              height: 40,
              mb: 1.5,
              borderRadius: '10px',
              backgroundColor: uiColors.canvas,
              color: uiColors.subtle,
              '& .MuiSvgIcon-root': { fontSize: 24 },
            },
            ...(Array.isArray(iconSx) ? iconSx : [iconSx]),
          ]}
        >
          {icon}
        </Box>
      )}
      <Box sx={{ maxWidth: '100%', fontSize: fontSizes.body, fontWeight: 600, color: uiColors.text, overflowWrap: 'anywhere' }}>
        {title}
      </Box>
      {description && (
        <Box
          sx={{
            mt: 0.5,
            maxWidth: 480,
            fontSize: fontSizes.body,
            lineHeight: 1.6,
            color: uiColors.muted,
            overflowWrap: 'anywhere',
            textWrap: 'balance',
          }}
        >
          {description}
        </Box>
      )}
      {children}
      {action && (
        <Box data-global-empty-state-action="true" sx={{ mt: 2 }}>
          {action}
        </Box>
      )}
    </Box>
  );
}

/** The placeholder for content that failed to load, with a retry button. */
export function LoadFailure({
  title = '加载失败',
  onReload,
  retryText = '重新加载',
  ...rest
}: Partial<EmptyStateProps> & { onReload(): unknown; retryText?: string }) {
  // Role and icon stand before `rest` and can be replaced by the caller. Title and action come
  // after it, so a passed `action` never displaces the retry button. The result of `onReload` is
  // discarded, so a promise it returns must deal with its own rejection.
  return (
    <EmptyState
      role="alert"
      icon={<ErrorIcon color="error" />}
      {...rest}
      title={title}
      action={
        <Button variant="outlined" onClick={() => void onReload()}>
          {retryText}
        </Button>
      }
    />
  );
}

export interface EmptyBlockProps {
  icon?: ReactNode;
  text: ReactNode;
  hint?: ReactNode;
  actionText?: string;
  /**
   * The button appears only when both this and a non-empty `actionText` are given.
   */
  onAction?(): void;
  height?: number | string;
}

/**
 * An omitted `icon` arrives in `EmptyState` as undefined and so becomes the inbox icon, while null
 * removes it. The height travels through `sx`, where it overrides the 220 or 144 pixels that
 * `EmptyState` sets itself.
 */
export function EmptyBlock({ icon, text, hint, actionText, onAction, height = 220 }: EmptyBlockProps) {
  return (
    <EmptyState
      icon={icon}
      title={text}
      description={hint}
      sx={{ minHeight: height }}
      action={
        actionText && onAction ? (
          <Button size="small" variant="contained" onClick={onAction}>
            {actionText}
          </Button>
        ) : undefined
      }
    />
  );
}
