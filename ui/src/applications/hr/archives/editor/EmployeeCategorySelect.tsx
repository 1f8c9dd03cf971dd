/*
 * A field that shows the chosen categories as chips and opens a searchable list in which they are
 * ticked. The chosen ids belong to the parent: every tick or removed chip goes out through
 * `onChange` as a complete new list. The focus stays in the search field while the list is open,
 * and the highlighted option is just an index into the filtered list, moved by the arrow keys or
 * the mouse. While the categories are loading or failed to load, the ids can't be checked against
 * them, so they are kept as they are.
 */
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import type { HrEmployeeTag } from '../../../../../../common/api/hr';
import {
  Box,
  Button,
  brandColor,
  Checkbox,
  Chip,
  cleanTokens,
  ExpandMoreIcon,
  fontSizes,
  isComposing,
  Popover,
  RegionalLoading,
  radii,
  TextField,
  Typography,
  uiColors,
} from '../../../../kit';
import { keepKnownIds } from '../model/archivePayload';

type Category = Pick<HrEmployeeTag, 'id' | 'name' | 'description'>;

interface CategorySelectProps {
  tags: Category[];
  /**
   * The chosen ids. They may contain duplicates or ids that match no tag; both are dealt with
   * below.
   */
  value: string[];
  onChange(ids: string[]): void;
  label?: string;
  disabled?: boolean;
  loading?: boolean;
  loadFailed?: boolean;
  onRetry?(): void;
}

/**
 * Finds the trimmed query in the name or the description, ignoring case: " HR " looks for "hr". A
 * blank query matches every tag, since each string contains the empty one.
 */
function filterEmployeeTags(tags: Category[], query: string): Category[] {
  const wanted = query.trim().toLowerCase();
  return tags.filter(({ name, description }) => [name, description ?? ''].some(text => text.toLowerCase().includes(wanted)));
}

/** The chosen categories as chips, and a searchable list to tick them in. */
export function EmployeeCategorySelect(props: CategorySelectProps) {
  const { tags, value, onChange, label = '员工分类', disabled = false, loading = false, loadFailed = false } = props;
  const [open, setOpen] = useState(false);
  const [search, setSearch] = useState('');
  // Index into `shown`, not into `tags`, so it has to be reset whenever the filter changes.
  const [active, setActive] = useState(0);
  const field = useRef<HTMLDivElement>(null);
  const listId = useId();
  const isListKnown = !loading && !loadFailed;
  // With a known list the ids are reduced by `keepKnownIds`; otherwise they are just freed of
  // duplicates, as in `a, a, b` becoming `a, b`. Checking them against an unloaded list would make
  // valid choices look unknown, and the next change would drop them.
  const chosen = isListKnown ? keepKnownIds(value, tags) : [...new Set(value)];
  // An id without a tag yields an empty array, which `flatMap` drops, so there is no chip for it.
  const chips = chosen.flatMap(id => tags.find(tag => tag.id === id) ?? []);
  const shown = isListKnown ? filterEmployeeTags(tags, search) : [];

  // Builds on `chosen`, not on `value`, so the cleaned list is what goes out. A new id is
  // appended, which keeps the chips in the order of choice.
  const toggle = (id: string) => !disabled && onChange(chosen.includes(id) ? chosen.filter(other => other !== id) : [...chosen, id]);
  const find = (text: string) => {
    setSearch(text);
    setActive(0);
  };
  // Also clears the search, so the list opens unfiltered the next time.
  const close = () => {
    setOpen(false);
    find('');
  };
  // Handles the keys of both the closed field and the search field. While an input method is
  // composing, the keys belong to it: an Enter that confirms a word must not tick an option.
  function press(event: KeyboardEvent) {
    if (disabled || isComposing(event) || !['ArrowDown', 'ArrowUp', 'Enter'].includes(event.key)) return;
    event.preventDefault();
    // On a closed field each of the three keys just opens the list. After that the arrows move
    // within the ends: with three options, down at index 2 stays at 2. With none the inner `min`
    // gives -1 and the outer `max` lifts it to 0, where Enter finds no option and does nothing.
    if (!open) setOpen(true);
    else if (event.key !== 'Enter') setActive(Math.max(0, Math.min(shown.length - 1, active + (event.key === 'ArrowDown' ? 1 : -1))));
    else if (shown[active]) toggle(shown[active].id);
  }

  // `aria-activedescendant` tells screen readers which option is highlighted although the focus is
  // in the search field. It works because the options get their ids by the same pattern of list id
  // and index. The popover takes its width from the field.
  return (
    <>
      <Box
        ref={field}
        role="combobox"
        data-employee-tag-select-trigger=""
        aria-label={label}
        aria-expanded={open}
        aria-controls={open ? listId : undefined}
        aria-disabled={disabled}
        tabIndex={disabled ? undefined : 0}
        onClick={() => !disabled && setOpen(true)}
        onKeyDown={press}
        sx={fieldLook}
      >
        <Box aria-hidden sx={labelLook}>
          {label}
        </Box>
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 0.5, flex: 1, minWidth: 0 }}>
          {chips.length === 0 && <Box sx={{ color: uiColors.subtle }}>请选择员工分类</Box>}
          {chips.map(({ id, name }) => (
            <Chip key={id} size="small" label={name} onDelete={disabled ? undefined : () => toggle(id)} />
          ))}
        </Box>
        <ExpandMoreIcon fontSize="small" sx={{ color: uiColors.subtle, transform: open ? 'rotate(180deg)' : undefined }} />
      </Box>
      <Popover
        open={open}
        anchorEl={field.current}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
        onClose={close}
        slotProps={{ paper: { sx: { width: field.current?.offsetWidth, maxWidth: 'calc(100vw - 32px)', mt: 0.5, p: 1 } } }}
      >
        <TextField
          autoFocus
          fullWidth
          value={search}
          placeholder="搜索分类名称或备注"
          onChange={event => find(event.target.value)}
          onKeyDown={press}
          slotProps={{ htmlInput: { 'aria-label': '搜索可选员工分类', 'aria-activedescendant': shown[active] && `${listId}-${active}` } }}
        />
        {shown.length === 0 && <NoOptions {...props} />}
        <Box id={listId} role="listbox" aria-label={label} aria-multiselectable sx={{ maxHeight: 280, overflowY: 'auto', mt: 0.5 }}>
          {shown.map((tag, index) => (
            <Option
              key={tag.id}
              id={`${listId}-${index}`}
              tag={tag}
              chosen={chosen.includes(tag.id)}
              active={index === active}
              onPoint={() => setActive(index)}
              onToggle={() => toggle(tag.id)}
            />
          ))}
        </Box>
      </Popover>
    </>
  );
}

/**
 * The open and disabled looks hang on the ARIA attributes of the field, so removing those would
 * change the appearance too.
 */
const fieldLook = {
  position: 'relative',
  display: 'flex',
  alignItems: 'center',
  minHeight: 37,
  px: 1.75,
  py: 0.5,
  fontSize: fontSizes.body,
  cursor: 'pointer',
  borderRadius: `${radii.control}px`,
  border: `1px solid ${cleanTokens.color.border}`,
  '&:focus-visible, &[aria-expanded="true"]': { outline: `1px solid ${brandColor.main}`, borderColor: brandColor.main },
  '&[aria-disabled="true"]': { opacity: 0.6, cursor: 'default' },
};
/**
 * Lifts the label onto the top border; its background covers the line behind the text.
 */
const labelLook = {
  position: 'absolute',
  top: -9,
  left: 9,
  px: 0.5,
  fontSize: fontSizes.caption,
  lineHeight: '16px',
  color: 'text.secondary',
  backgroundColor: uiColors.surface,
};

/**
 * Tells the reasons for an empty list apart, in this order: still loading, failed, nothing found.
 * After a failure without `onRetry` nothing is drawn. If tags exist, the search has filtered them
 * all out; if not, there are none to choose from.
 */
function NoOptions({ tags, loading, loadFailed, onRetry }: CategorySelectProps) {
  if (loading) return <RegionalLoading minHeight={72} />;
  if (loadFailed)
    return (
      onRetry && (
        <Button fullWidth onClick={onRetry} sx={{ mt: 1 }}>
          重新加载
        </Button>
      )
    );
  return (
    <Typography color="textSecondary" sx={{ pt: 2, pb: 1, textAlign: 'center' }}>
      {tags.length > 0 ? '没有匹配的员工分类' : '暂无可选分类，请先前往员工分类创建'}
    </Typography>
  );
}

function Option(props: { id: string; tag: Category; chosen: boolean; active: boolean; onPoint(): void; onToggle(): void }) {
  const { tag, chosen, active } = props;
  const element = useRef<HTMLDivElement>(null);
  // Keeps the highlighted option visible when the arrow keys move it beyond the scrolled part of
  // the list.
  useEffect(() => {
    if (active) element.current?.scrollIntoView({ block: 'nearest' });
  }, [active]);
  // Chosen and highlighted are separate states: the first shows in the checkbox and
  // `aria-selected`, the second in the background. The checkbox is inert and serves as a picture,
  // so the click is handled once, by the row.
  return (
    <Box
      ref={element}
      id={props.id}
      role="option"
      aria-selected={chosen}
      onMouseMove={props.onPoint}
      // Keeps the focus in the search field, which handles the keyboard.
      onMouseDown={event => event.preventDefault()}
      onClick={props.onToggle}
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1,
        p: 0.5,
        cursor: 'pointer',
        borderRadius: `${radii.control}px`,
        backgroundColor: active ? cleanTokens.color.brandSoft : undefined,
      }}
    >
      <Checkbox inert size="small" checked={chosen} sx={{ p: 0.5 }} />
      <Box sx={{ width: 8, height: 8, flexShrink: 0, borderRadius: '50%', backgroundColor: brandColor.main }} />
      <Box sx={{ minWidth: 0 }}>
        <Typography noWrap sx={{ fontWeight: 600 }}>
          {tag.name}
        </Typography>
        <Typography noWrap variant="caption" component="div" color="textSecondary">
          {tag.description}
        </Typography>
      </Box>
    </Box>
  );
}
