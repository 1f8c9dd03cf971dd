import Autocomplete, { type AutocompleteProps } from '@mui/material/Autocomplete';
import Box from '@mui/material/Box';
import TextField from '@mui/material/TextField';
import { type Key, type ReactNode, useRef, useState } from 'react';
import { ChevronRightIcon, ExpandMoreIcon } from '../icons';
import { isComposing, sendsForm } from '../input/keys';
import { oneLine, Spinner, toast } from '../layout';
import { fieldAttributes } from './fieldAttributes';
import type { Choice, FieldProps } from './fields';
import { unsettledMark } from './unsettled';
import { useFetchedChoices } from './useFetchedChoices';

export type SearchSelectProps = FieldProps<string> & {
  options: Choice[] | ((typed: string, signal: AbortSignal) => Promise<Choice[]>);
  /** Also told which option it was; nothing when the field was cleared. */
  onPick?(option: Choice | undefined): void;
  /** Makes a new entry of a typed name; nothing when none was made. */
  onCreate?(name: string): Promise<Choice | undefined>;
  createOptionLabel?(name: string): ReactNode;
  /** Any text may stand; the value then is the text, also of a picked option. */
  freeText?: boolean;
  clearable?: boolean;
  /** What is shown for a stored value that is not among the options. */
  chosenLabel?: string;
  contentOf?(option: Choice): ReactNode;
  noOptionsText?: string;
  size?: 'small' | 'medium';
  sx?: AutocompleteProps<Choice, false, boolean, boolean>['sx'];
};

type Entry = Choice & { creates?: string };

const plain = (text: string) => text.normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase().trim();
const textOf = (option: Choice) => option.searchText ?? option.label;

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
  const fetched = useFetchedChoices(typeof source === 'function' ? source : undefined);
  const [made, setMade] = useState<Choice[]>([]);
  const [picked, setPicked] = useState<Choice>();
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  const [creating, setCreating] = useState(false);
  const [typed, setTyped] = useState('');
  /** The text of a search that has not ended in a choice yet. */
  const [searched, setSearched] = useState<string>();
  const running = useRef(false);

  const given = typeof source === 'function' ? fetched.options : source;
  const listed: Entry[] = [...given, ...made.filter(option => !given.some(other => other.value === option.value))];
  const known = listed.find(option => option.value === value) ?? (picked?.value === value ? picked : undefined);
  const chosen: Entry | null = known ?? (value ? { value, label: chosenLabel ?? '' } : null);
  const isTree = listed.some(option => option.depth);
  // Whoever keeps the text may trim it; the blank between two words still has to stay while the second one is typed.
  const freeInput = typed.trim() === value ? typed : value;

  const unsettled = !freeText && searched !== undefined && searched.trim() !== (chosen ? textOf(chosen).trim() : '');
  const named = (text: string) => listed.find(option => textOf(option).trim() === text || option.label.trim() === text);

  function pick(option: Entry | null) {
    setSearched(undefined);
    setPicked(option ?? undefined);
    onChange(option ? (freeText ? textOf(option) : option.value) : '');
    onPick?.(option ?? undefined);
  }

  async function create(typed: string) {
    if (running.current) return;
    running.current = true;
    setCreating(true);
    try {
      const option = await onCreate!(typed);
      if (!option) return;
      setMade(old => [...old.filter(other => other.value !== option.value), option]);
      pick(option);
    } catch (failure) {
      toast.error((failure instanceof Error && failure.message) || '新建失败');
    } finally {
      running.current = false;
      setCreating(false);
    }
  }

  function shownFor(typed: string): Entry[] {
    const wanted = plain(typed);
    const fits = wanted
      ? listed.filter(
          option => typeof source === 'function' || plain(textOf(option)).includes(wanted) || plain(option.label).includes(wanted),
        )
      : withoutCollapsed(listed, collapsed);
    const fresh = typed.trim();
    const isNew = onCreate && fresh && !fetched.loading && !named(fresh);
    return isNew ? [...fits, { value: '\0create', label: fresh, creates: fresh }] : fits;
  }

  /** What is saved is what the field shows: a name that was typed whole counts as chosen. */
  function takeTypedName() {
    const option = unsettled && named(searched.trim());
    if (option && !option.disabled) pick(option);
  }

  const { outer, ariaLabel } = fieldAttributes(rest);
  return (
    <Autocomplete<Entry, false, boolean, boolean>
      {...outer}
      fullWidth
      size={size}
      sx={sx}
      freeSolo={freeText}
      value={freeText ? value : chosen}
      inputValue={freeText ? freeInput : undefined}
      // The chosen option is always among them, so that the field accepts it; the filter decides what is drawn.
      options={chosen && !known ? [...listed, chosen] : listed}
      filterOptions={(_, { inputValue }) => shownFor(inputValue)}
      getOptionLabel={option => (typeof option === 'string' ? option : textOf(option))}
      getOptionKey={option => (typeof option === 'string' ? option : option.value)}
      getOptionDisabled={option => !!option.disabled}
      isOptionEqualToValue={(option, other) => (typeof other === 'string' ? textOf(option) === other : option.value === other.value)}
      onKeyDown={event => {
        if (!sendsForm(event)) return;
        Object.assign(event, { defaultMuiPrevented: true });
        if (!isComposing(event)) takeTypedName();
      }}
      onOpen={fetched.open}
      onInputChange={(_, typed, reason) => {
        fetched.type(reason === 'input' ? typed : '');
        setSearched(reason === 'input' ? typed : undefined);
        if (!freeText || reason !== 'input') return;
        setTyped(typed);
        onChange(typed);
      }}
      onChange={(_, option) => {
        if (typeof option === 'string') onChange(option);
        else if (option?.creates) void create(option.creates);
        else pick(option);
      }}
      disableClearable={!clearable || required}
      disabled={disabled || creating}
      loading={fetched.loading || creating}
      loadingText={creating ? '正在新建…' : '正在加载…'}
      noOptionsText={fetched.error ?? noOptionsText ?? (onCreate ? '直接输入新名称就能新建' : '无匹配选项')}
      openText="展开选项"
      closeText="收起选项"
      clearText="清空"
      openOnFocus
      selectOnFocus
      autoHighlight={!freeText}
      handleHomeEndKeys
      clearOnBlur={!freeText}
      forcePopupIcon
      renderOption={({ key, ...props }, option) => (
        // Plain elements: a list can have thousands of them.
        <li
          key={key as Key}
          {...props}
          style={isTree ? { justifyContent: 'flex-start', paddingLeft: 8 + (option.depth ?? 0) * 16 } : undefined}
        >
          {isTree && !option.creates && <BranchToggle option={option} collapsed={collapsed} onToggle={setCollapsed} />}
          <span title={option.creates ? undefined : option.label} style={oneLine}>
            {option.creates ? createOptionLabel(option.creates) : contentOf(option)}
          </span>
        </li>
      )}
      renderInput={params => (
        <TextField
          {...params}
          name={name}
          label={label}
          required={required}
          error={error}
          helperText={helperText}
          placeholder={
            placeholder ??
            (onCreate ? '可搜索，输入新名称直接新建' : typeof source === 'function' || source.length ? '请选择或搜索' : '暂无可选项')
          }
          slotProps={{
            ...params.slotProps,
            inputLabel: { ...params.slotProps.inputLabel, shrink: true },
            htmlInput: {
              ...params.slotProps.htmlInput,
              ...(ariaLabel && { 'aria-label': ariaLabel }),
              ...unsettledMark(unsettled && `请从列表中选择${label ?? ariaLabel ?? '一项'}`),
            },
            input: {
              ...params.slotProps.input,
              endAdornment: (
                <>
                  {creating && <Spinner placement="inline" />}
                  {params.slotProps.input.endAdornment}
                </>
              ),
            },
          }}
        />
      )}
    />
  );
}

/** Parents come before their children, so one pass hides whole branches. */
function withoutCollapsed(options: Entry[], collapsed: ReadonlySet<string>): Entry[] {
  const hidden = new Set<string>();
  return options.filter(option => {
    const below = option.parentValue !== undefined && (collapsed.has(option.parentValue) || hidden.has(option.parentValue));
    if (below) hidden.add(option.value);
    return !below;
  });
}

/** For the pointer only: typing finds what lies in a closed branch as well. */
function BranchToggle({
  option,
  collapsed,
  onToggle,
}: {
  option: Choice;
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
        if (!option.hasChildren) return;
        event.stopPropagation();
        onToggle(closed ? new Set([...collapsed].filter(value => value !== option.value)) : new Set([...collapsed, option.value]));
      }}
      sx={{ width: 20, height: 20, flexShrink: 0, display: 'grid', placeItems: 'center' }}
    >
      {option.hasChildren && <Icon sx={{ '&&': { display: 'block' }, fontSize: 16 }} />}
    </Box>
  );
}
