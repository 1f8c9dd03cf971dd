import Box from '@mui/material/Box';
import type { MouseEvent, ReactNode } from 'react';
import { uiColors } from '../layout';
import { FormCompletionHint } from './FormCompletionHint';
import { followEnter } from './nextField';
import { guardMainButton } from './unsettled';

/** For the `ref` of a form's footer: marks the form around it for the styles, and lets Enter go from field to field in it. */
export function equipForm(footer: HTMLElement | null) {
  const form = footer?.parentElement;
  if (!form) return;
  form.setAttribute('data-has-footer', '');
  const stop = followEnter(form);
  return () => {
    stop?.();
    form.removeAttribute('data-has-footer');
  };
}

/** A press on a disabled button, such as the second one of a double click, must not interrupt what the user types for the next record. */
function keepFocus(event: MouseEvent<HTMLElement>) {
  if (!(event.target as Element).closest('button')) event.preventDefault();
}

/**
 * The last row of a form panel: what is still missing, and the buttons. It stays visible when the form is longer than the window, and
 * toasts avoid it.
 */
export function FormFooter({ issues, children }: { issues: string[]; children: ReactNode }) {
  return (
    <Box
      ref={equipForm}
      data-form-footer=""
      onClickCapture={guardMainButton}
      onMouseDown={keepFocus}
      sx={{
        position: 'sticky',
        // Offsets the padding of the panel and the page around it.
        bottom: { xs: -12, sm: -16 },
        zIndex: 1,
        display: 'grid',
        gap: 1,
        mx: -2,
        mb: -2,
        px: 2,
        py: 1.5,
        borderTop: `1px solid ${uiColors.border}`,
        borderRadius: '0 0 8px 8px',
        backgroundColor: uiColors.surface,
      }}
    >
      <FormCompletionHint issues={issues} />
      <Box sx={{ display: 'flex', flexWrap: 'wrap', justifyContent: 'flex-end', gap: 1 }}>{children}</Box>
    </Box>
  );
}
