/*
 * Joins Material UI's `Autocomplete` to `useSearchChoice`, which holds the search state and
 * decides what is typed, chosen or created. Typing goes to `search.type`, a picked row to
 * `search.choose`, and the options that `search.shownFor` returns are listed. Enter has its own
 * path, because a barcode scanner sends a code and Enter faster than options may load.
 * `SearchInput` handles the text side of this by selecting a finished text, so that the next code
 * replaces it.
 */
import Autocomplete, { type AutocompleteProps, type AutocompleteRenderInputParams } from '@mui/material/Autocomplete';
import Box from '@mui/material/Box';
import TextField, { type TextFieldProps } from '@mui/material/TextField';
import { type Key, type ReactNode, useLayoutEffect, useRef } from 'react';
import { ChevronRightIcon, ExpandMoreIcon } from '../icons';
import { isComposing, sendsForm } from '../input/keys';
import { oneLine, Spinner } from '../layout';
import { fieldAttributes } from './fieldAttributes';
import type { Choice, FieldProps } from './fields';
import { staysInField } from './nextField';
import { unsettledMark } from './unsettled';
import { type Entry, type SearchChoiceOptions, textOf, useSearchChoice } from './useSearchChoice';

export type SearchSelectProps = FieldProps<string> &
  SearchChoiceOptions & {
    /**
     * Used for rows with `creates` set, which offer to create the typed name.
     */
    createOptionLabel?(name: string): ReactNode;
    clearable?: boolean;
    /**
     * Changes only the row in the list; the row's tooltip still uses the option's label.
     */
    contentOf?(option: Choice): ReactNode;
    noOptionsText?: string;
    size?: 'small' | 'medium';
    sx?: AutocompleteProps<Choice, false, boolean, boolean>['sx'];
  };

/** A select that is searched by typing; its options are given, or fetched by the typed text. */
export function SearchSelect({
  value,
  onChange,
  options: source,
  onPick,
  onCreate,
  createOptionLabel = name => `新建「${name}」`,
  freeText = false,
  clearable = true,
  chosenLabel,
  contentOf = option => option.label,
  noOptionsText,
  name,
  label,
  required,
  disabled,
  error,
  helperText,
  placeholder,
  size = 'small',
  sx,
  ...rest
}: SearchSelectProps) {
  // With `freeText` the value is the text itself and the input is controlled by the hook.
  // Otherwise the value is the chosen entry and `Autocomplete` manages the input's text.
  const search = useSearchChoice({ value, onChange, options: source, onPick, onCreate, freeText, chosenLabel });
  // When `branches` is set, the list is drawn as a tree: a row at depth 2 is indented by 8 + 2 ×
  // 16 = 40 pixels.
  const { fetched, creating, branches } = search;
  const { outer, ariaLabel } = fieldAttributes(rest);
  return (
    <Autocomplete<Entry, false, boolean, boolean>
      {...outer}
      {...fixedProps}
      size={size}
      sx={sx}
      freeSolo={freeText}
      value={freeText ? value : search.chosen}
      inputValue={freeText ? search.freeInput : undefined}
      options={search.accepted}
      filterOptions={(_, { inputValue }) => search.shownFor(inputValue)}
      {...search.popup}
      onKeyDown={event => {
        // The order of the cases matters, as the first that applies wins. `defaultMuiPrevented`
        // only stops `Autocomplete` from handling the key itself, such as picking the highlighted
        // row; `preventDefault` stops the browser's action.
        if (event.key !== 'Enter' || isComposing(event)) return;
        if (sendsForm(event)) {
          // Has to come before the form is sent, so that a name still being typed isn't left
          // behind. The browser's default stays in force here.
          search.takeTypedName();
          event.defaultMuiPrevented = true;
        } else if (search.isEntered) {
          event.defaultMuiPrevented = true; // a second Enter doesn't wait for the answer to the first, and goes on
        } else if (search.enter()) {
          event.preventDefault();
          event.defaultMuiPrevented = true;
        } else if (search.isTyped) {
          staysInField(event); // a scanner types the next code right after it, which must not get into the next field
        }
      }}
      onInputChange={(event, typed, reason) => {
        // A focused Autocomplete that becomes disabled reports its blur during render, when state may not be set.
        if (reason === 'blur' && !event) queueMicrotask(() => search.type(undefined));
        else search.type(reason === 'input' ? typed : undefined);
      }}
      onBlur={freeText ? search.endFreeText : undefined}
      onChange={(_, option) => search.choose(option)}
      disableClearable={!clearable || required}
      disabled={disabled || creating}
      loading={fetched.loading || creating}
      loadingText={creating ? '正在新建…' : '正在加载…'}
      noOptionsText={fetched.error ?? noOptionsText ?? (onCreate ? '直接输入新名称就能新建' : '无匹配选项')}
      autoHighlight={!freeText}
      clearOnBlur={!freeText}
      renderOption={({ key, ...props }, option) => (
        // Plain elements: a list can have thousands of them.
        <li
          key={key as Key}
          {...props}
          style={branches ? { justifyContent: 'flex-start', paddingLeft: 8 + (option.depth ?? 0) * 16 } : undefined}
        >
          {branches && !option.creates && <BranchToggle option={option} {...branches} />}
          <span title={option.creates ? undefined : option.label} style={oneLine}>
            {option.creates ? createOptionLabel(option.creates) : contentOf(option)}
          </span>
        </li>
      )}
      renderInput={params => (
        <SearchInput
          params={params}
          field={{ name, label, required, error, helperText, placeholder: placeholder ?? defaultPlaceholder(source, !!onCreate, freeText) }}
          attributes={{
            ...(ariaLabel && { 'aria-label': ariaLabel }),
            ...unsettledMark(search.unsettled && `请从列表中选择${label ?? ariaLabel ?? '一项'}`),
          }}
          busy={creating}
        />
      )}
    />
  );
}

/**
 * Kept outside the component, so these functions stay the same from render to render. They accept
 * plain strings too, because with `freeText` the value is a string while the options are objects.
 */
const fixedProps = {
  fullWidth: true,
  openOnFocus: true,
  selectOnFocus: true,
  handleHomeEndKeys: true,
  forcePopupIcon: true,
  openText: '展开选项',
  closeText: '收起选项',
  clearText: '清空',
  getOptionLabel: option => (typeof option === 'string' ? option : textOf(option)),
  // Keys come from the value, since two options may share a label.
  getOptionKey: option => (typeof option === 'string' ? option : option.value),
  getOptionDisabled: option => !!option.disabled,
  // A free text matches an option by its shown text, a chosen entry by its value.
  isOptionEqualToValue: (option, other) => (typeof other === 'string' ? textOf(option) === other : option.value === other.value),
} satisfies Partial<AutocompleteProps<Entry, false, boolean, boolean>>;

/**
 * The first match wins, so a field that can create says so even if it also takes free text. A
 * source that is a function has no known length; only an empty list gives 暂无可选项.
 */
function defaultPlaceholder(source: SearchSelectProps['options'], canCreate: boolean, freeText: boolean): string {
  if (canCreate) return '可搜索，输入新名称直接新建';
  if (freeText) return '请选择或输入';
  return typeof source === 'function' || source.length ? '请选择或搜索' : '暂无可选项';
}

interface SearchInputProps {
  params: AutocompleteRenderInputParams;
  field: Pick<TextFieldProps, 'name' | 'label' | 'required' | 'error' | 'helperText' | 'placeholder'>;
  /** For the input element itself. */
  attributes: object;
  busy: boolean;
}

/**
 * Suppose `A1` and Enter are scanned: the text is selected, and if an option's name then replaces
 * it, the effect selects that name. The first character of `B2` overwrites it and clears `ended`,
 * so the rest is typed without being selected again.
 */
function SearchInput({ params, field, attributes, busy }: SearchInputProps) {
  const { slotProps } = params;
  // Enter ends a text: a scanner types the next code right after it, which must not join the one before it.
  const ended = useRef<EventTarget>(null);
  // Does nothing if the focus has moved on since Enter.
  const select = () => {
    if (ended.current instanceof HTMLInputElement && ended.current === document.activeElement) ended.current.select();
  };
  // The name of the chosen option replaces the code, and the selection with it; the next code may begin at that moment.
  useLayoutEffect(select, [slotProps.htmlInput.value]);
  const endAdornment = (
    <>
      {busy && <Spinner placement="inline" />}
      {slotProps.input.endAdornment}
    </>
  );
  // `slotProps` replaces the one in `params`, so each slot is spread again; otherwise the input
  // would lose the ref and handlers `Autocomplete` needs.
  return (
    <TextField
      {...params}
      {...field}
      onKeyDown={event => {
        // Runs before the `Autocomplete` key handler, as the event bubbles up from here, and
        // leaves the event untouched for it.
        if (event.key !== 'Enter' || isComposing(event) || sendsForm(event)) return;
        ended.current = event.target;
        select();
      }}
      onInput={() => {
        ended.current = null;
      }}
      slotProps={{
        ...slotProps,
        inputLabel: { ...slotProps.inputLabel, shrink: true },
        htmlInput: { ...slotProps.htmlInput, ...attributes },
        input: { ...slotProps.input, endAdornment },
      }}
    />
  );
}

/** For the pointer only: typing also finds options in collapsed branches. */
function BranchToggle({
  option,
  collapsed,
  onToggle,
}: {
  option: Choice;
  /**
   * Holds the values of the closed branches. It isn't changed in place: with `a` and `b` closed, a
   * click on `a` passes on a new set of just `b`, and the next click adds `a` again.
   */
  collapsed: ReadonlySet<string>;
  onToggle(next: ReadonlySet<string>): void;
}) {
  const closed = collapsed.has(option.value);
  const Icon = closed ? ChevronRightIcon : ExpandMoreIcon;
  return (
    <Box
      component="span"
      aria-hidden
      data-branch-toggle={option.hasChildren ? (closed ? 'closed' : 'open') : undefined}
      onMouseDown={event => event.preventDefault()}
      onClick={event => {
        // On a row without children the click goes through and picks the option.
        if (!option.hasChildren) return;
        // Otherwise opening or closing a branch would also choose its row.
        event.stopPropagation();
        onToggle(closed ? new Set([...collapsed].filter(value => value !== option.value)) : new Set([...collapsed, option.value]));
      }}
      sx={{ width: 20, height: 20, flexShrink: 0, display: 'grid', placeItems: 'center' }}
    >
      {option.hasChildren && <Icon sx={{ '&&': { display: 'block' }, fontSize: 16 }} />}
    </Box>
  );
}
