/*
 * Shows a path in a read-only text field next to a button that opens the desktop bridge's picker
 * for files or folders. A picked path only goes out through `onChange` and appears once it comes
 * back as `value`, since nothing is stored here. Where there is no bridge, the button is disabled.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import TextField from '@mui/material/TextField';
import { desktopBridge } from '../desktopBridge';
import { fieldAttributes } from './fieldAttributes';
import type { FieldProps } from './fields';

/** The path of a file or folder on this computer, chosen in the system's dialog. */
export function PathField({
  kind,
  value,
  onChange,
  label,
  name,
  required,
  disabled,
  error,
  helperText,
  placeholder,
  ...rest
}: FieldProps<string> & { kind: 'file' | 'folder' }) {
  const { outer, ariaLabel } = fieldAttributes(rest);
  const text = kind === 'file' ? '选择文件' : '选择文件夹';
  const choose = async () => {
    const paths =
      kind === 'file' ? await desktopBridge?.pickFiles?.({ title: `选择${label ?? '文件'}` }) : await desktopBridge?.pickFolders?.();
    // Without a result, or with an empty list, the present path stays. Of several picked paths
    // only the first is taken.
    if (paths?.[0]) onChange(paths[0]);
  };
  return (
    <Box {...outer} sx={{ display: 'flex', gap: 1, alignItems: 'flex-start' }}>
      <TextField
        fullWidth
        name={name}
        label={label}
        required={required}
        disabled={disabled}
        error={error}
        helperText={helperText}
        placeholder={placeholder ?? '尚未选择'}
        value={value ?? ''}
        slotProps={{ inputLabel: { shrink: true }, htmlInput: { readOnly: true, 'aria-label': ariaLabel, title: value || undefined } }}
      />
      <Button variant="outlined" disabled={disabled || !desktopBridge} onClick={choose} sx={{ height: 40 }}>
        {text}
      </Button>
    </Box>
  );
}
