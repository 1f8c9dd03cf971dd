import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import InputAdornment from '@mui/material/InputAdornment';
import TextField from '@mui/material/TextField';
import { type KeyboardEvent, type Ref, useEffect, useImperativeHandle, useRef, useState } from 'react';
import { useLatest } from '../data';
import { ClearIcon, SearchIcon } from '../icons';
import { isComposing } from '../input/keys';
import { toolbarButtonStyle, workspaceTokens } from '../layout';

interface SearchFieldProps {
  /** The applied search text. */
  value: string;
  onSearch(text: string): void;
  /** Called when the clear button is pressed, instead of searching for the empty string. */
  onClear?(): void;
  /** Whether to search on Enter and the button, or while typing. */
  apply?: 'submit' | 'typing';
  /** With `typing`: how long the user must pause. */
  waitMs?: number;
  /** Trims the field's text when it is searched for. */
  trims?: boolean;
  placeholder?: string;
  /** Accessible name, when the placeholder says more than the name should. */
  label?: string;
  /** Adds a button after the field. */
  buttonText?: string;
  width?: number;
  maxLength?: number;
  /** Accessible name of the button that empties the field. */
  clearLabel?: string;
  /** For a search button placed elsewhere. */
  ref?: Ref<{ search(): void }>;
}

/** A search field. Typed text stays local until it is submitted, so nothing else on the page sends it. */
export function SearchField({
  value,
  onSearch,
  onClear,
  apply = 'submit',
  waitMs = 0,
  trims = false,
  placeholder = '搜索',
  label = placeholder,
  buttonText,
  width = workspaceTokens.filterFieldWidth.search,
  maxLength,
  clearLabel = '清空搜索',
  ref,
}: SearchFieldProps) {
  const [typed, setTyped] = useState(value);
  const [known, setKnown] = useState(value);
  const [sent, setSent] = useState(value);
  // A value changed from outside, such as cleared filters, replaces the typed text; the echo of this field's own search does not.
  if (known !== value) {
    setKnown(value);
    if (value !== sent && value !== typed.trim()) setTyped(value);
    setSent(value);
  }

  const latest = useLatest(onSearch);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const composing = useRef(false);
  useEffect(() => () => clearTimeout(timer.current), []);

  const search = (text: string) => {
    clearTimeout(timer.current);
    setSent(text.trim());
    if (trims) setTyped(text.trim());
    latest.current(text.trim());
  };
  useImperativeHandle(ref, () => ({ search: () => search(typed) }));
  const type = (text: string) => {
    setTyped(text);
    if (apply !== 'typing' || composing.current) return;
    clearTimeout(timer.current);
    if (waitMs === 0) search(text);
    else timer.current = setTimeout(() => search(text), waitMs);
  };
  const input = useRef<HTMLInputElement>(null);
  const clear = () => {
    setTyped('');
    if (onClear) onClear();
    else search('');
    // The clear button disappears with the text, so move the focus to the input.
    input.current?.focus();
  };
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event)) return;
    event.preventDefault();
    search(typed);
  };

  return (
    <Box sx={{ display: 'flex', gap: 1, maxWidth: '100%' }}>
      <TextField
        inputRef={input}
        value={typed}
        placeholder={placeholder}
        onChange={event => type(event.target.value)}
        onKeyDown={press}
        onCompositionStart={() => {
          composing.current = true;
        }}
        onCompositionEnd={event => {
          composing.current = false;
          type((event.target as HTMLInputElement).value);
        }}
        sx={{ '&&.MuiFormControl-root': { width, maxWidth: '100%' } }}
        slotProps={{
          htmlInput: { 'aria-label': label, role: 'searchbox', maxLength },
          input: {
            sx: { height: workspaceTokens.toolbarButtonHeight, pr: 0.5 },
            startAdornment: (
              <InputAdornment position="start">
                <SearchIcon sx={{ fontSize: 18 }} />
              </InputAdornment>
            ),
            endAdornment: typed !== '' && (
              <InputAdornment position="end">
                <IconButton size="small" aria-label={clearLabel} onClick={clear}>
                  <ClearIcon sx={{ fontSize: 16 }} />
                </IconButton>
              </InputAdornment>
            ),
          },
        }}
      />
      {buttonText && (
        <Button variant="outlined" sx={toolbarButtonStyle} onClick={() => search(typed)}>
          {buttonText}
        </Button>
      )}
    </Box>
  );
}
