import InputAdornment from '@mui/material/InputAdornment';
import TextField from '@mui/material/TextField';
import { SearchIcon } from '../icons';

/** The search field of the pickers; it searches on every key press. */
export function PickerSearch({
  value,
  onChange,
  placeholder,
  autoFocus,
}: {
  value: string;
  onChange(text: string): void;
  placeholder: string;
  autoFocus?: boolean;
}) {
  return (
    <TextField
      fullWidth
      autoFocus={autoFocus}
      type="search"
      placeholder={placeholder}
      value={value}
      onChange={event => onChange(event.target.value)}
      // The browser's own button for clearing is blue.
      sx={{ '& input::-webkit-search-cancel-button': { filter: 'grayscale(1)', cursor: 'pointer' } }}
      slotProps={{
        htmlInput: { 'aria-label': placeholder },
        input: {
          startAdornment: (
            <InputAdornment position="start">
              <SearchIcon fontSize="small" />
            </InputAdornment>
          ),
        },
      }}
    />
  );
}
