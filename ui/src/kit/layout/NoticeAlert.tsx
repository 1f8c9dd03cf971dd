/*
 * Wraps the MUI alert so that one severity can appear in quiet or in coloured form, with the
 * caller's `sx` applied last. Props in `rest` follow the variant and can replace it.
 */
import Alert, { type AlertProps } from '@mui/material/Alert';
import { fontSizes, radii, semanticTones, uiColors } from './tokens';

type NoticeAlertProps = AlertProps & { colorMode?: 'neutral' | 'semantic' };

/** An inline notice: neutral by default, in the severity's colours with `semantic`. */
export function NoticeAlert({ colorMode = 'neutral', severity = 'success', sx, ...rest }: NoticeAlertProps) {
  const tone = semanticTones[severity];
  const semantic = colorMode === 'semantic';
  // Even a neutral notice keeps the severity colour on its icon for errors and warnings; a neutral
  // success or info has a muted one.
  const isUrgent = severity === 'error' || severity === 'warning';
  return (
    <Alert
      variant="outlined"
      severity={severity}
      {...rest}
      sx={[
        {
          borderRadius: `${radii.panel}px`,
          fontSize: fontSizes.body,
          color: semantic ? tone.main : uiColors.muted,
          backgroundColor: semantic ? tone.light : uiColors.canvas,
          borderColor: semantic ? tone.border : uiColors.border,
          '& .MuiAlert-icon': { color: semantic || isUrgent ? tone.main : uiColors.muted },
          '& .MuiAlert-message': { minWidth: 0, overflowWrap: 'anywhere' },
        },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    />
  );
}
