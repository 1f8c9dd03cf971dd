/*
 * Renders an optional caption, an outlined button and optional helper text for a choice that the
 * caller keeps. The button shows the summary, or the placeholder in a lighter style when there is
 * none. It holds no state: a click only calls onClick, and opening a dialog is left to the caller.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import { ChevronRightIcon, DepartmentIcon, MemberIcon } from '../icons';
import { cleanTokens, oneLine } from '../layout';

/** A form field that names a choice of people or departments and opens the picker for it. */
export function PickerFieldButton({
  label,
  placeholder,
  summary,
  helperText,
  icon = 'member',
  disabled,
  error,
  required,
  onClick,
}: {
  label?: string;
  placeholder?: string;
  /**
   * Ready-made text; when it is empty the tooltip is left out too.
   */
  summary: string;
  helperText?: string;
  icon?: 'member' | 'department';
  disabled?: boolean;
  error?: boolean;
  /**
   * Adds a star to the label, hidden from assistive technology; without a label nothing is drawn.
   */
  required?: boolean;
  onClick(): void;
}) {
  const Icon = icon === 'member' ? MemberIcon : DepartmentIcon;
  // The aria-label replaces the button's content as its accessible name, so it has to repeat the
  // choice: label "部门" and summary "A、B" give "部门：A、B". Filtering removes a missing part together
  // with its separator.
  return (
    <Box>
      {label && (
        <Typography variant="caption" component="div" sx={{ mb: 0.5, fontWeight: 600 }}>
          {label}
          {required && (
            <Box component="span" aria-hidden sx={{ color: 'error.main' }}>
              {' *'}
            </Box>
          )}
        </Typography>
      )}
      <Button
        fullWidth
        variant="outlined"
        color="inherit"
        disabled={disabled}
        aria-label={[label, summary || placeholder].filter(Boolean).join('：')}
        aria-haspopup="dialog"
        onClick={onClick}
        startIcon={<Icon />}
        endIcon={<ChevronRightIcon />}
        sx={{
          minHeight: 46,
          minWidth: 0,
          justifyContent: 'flex-start',
          textAlign: 'left',
          backgroundColor: cleanTokens.color.surface,
          borderColor: error ? 'error.main' : cleanTokens.color.border,
          '& .MuiButton-endIcon': { ml: 'auto', color: 'text.secondary' },
        }}
      >
        <Box
          component="span"
          title={summary || undefined}
          sx={{
            ...oneLine,
            fontWeight: summary ? 600 : 400,
            color: summary ? 'text.primary' : 'text.secondary',
          }}
        >
          {summary || placeholder}
        </Box>
      </Button>
      {helperText && (
        <Typography variant="caption" component="div" color={error ? 'error' : 'textSecondary'} sx={{ mt: 0.5 }}>
          {helperText}
        </Typography>
      )}
    </Box>
  );
}
