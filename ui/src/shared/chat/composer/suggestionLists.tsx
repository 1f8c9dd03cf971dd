/*
 * Draws the two popovers above the composer, the automation picker and the mention list, on a
 * shared Options list. They hold no state of the search: query, candidates and index come in as
 * props, and typing, highlighting and picking go back through callbacks. Options itself only
 * remembers where the mouse was pressed and keeps the chosen row in view.
 */
import { type KeyboardEvent, type ReactNode, type Ref, useEffect, useRef } from 'react';
import type { BrowserSkill } from '../../../../../common/api/browser';
import { Box, ClickAwayListener, cleanTokens, fontSizes, oneLine, panelRadius, Spinner, TextField, uiColors } from '../../../kit';
import { AssistantPicture, MemberPicture } from '../messages/AuthoredRow';

interface AutomationPickerProps {
  /** Opened by the button: the query is typed into the picker's own field. */
  showSearch: boolean;
  searchRef: Ref<HTMLInputElement>;
  query: string;
  loading: boolean;
  candidates: BrowserSkill[];
  /** All enabled automations. */
  totalCount: number;
  index: number;
  onQueryChange(text: string): void;
  onSearchKeyDown(event: KeyboardEvent): void;
  onPick(skill: BrowserSkill): void;
  onClickAway(event: Event): void;
}

/**
 * Clicking away counts from the press of the mouse, not its release. The spinner can stand above
 * candidates that are already there, while the empty texts tell having no automations at all from
 * having no match. No onHighlight is passed on, so moving the mouse over a row does not change
 * index.
 */
export function AutomationPicker(props: AutomationPickerProps) {
  const { showSearch, query, loading, candidates, totalCount, index, onPick } = props;
  return (
    <ClickAwayListener mouseEvent="onMouseDown" onClickAway={props.onClickAway}>
      <Box sx={{ ...popoverLook, width: 260 }}>
        {showSearch ? (
          <TextField
            fullWidth
            placeholder="搜索自动化…"
            inputRef={props.searchRef}
            value={query}
            onChange={event => props.onQueryChange(event.target.value)}
            onKeyDown={props.onSearchKeyDown}
            sx={{ p: 0.5 }}
          />
        ) : (
          <Box sx={{ ...captionLook, p: 0.75 }}>使用自动化{query ? ` · ${query}` : '（↑↓ 选择，回车使用）'}</Box>
        )}
        {(loading || candidates.length === 0) && (
          <Box sx={{ ...captionLook, py: 2, textAlign: 'center' }}>
            {loading ? <Spinner /> : totalCount === 0 ? '还没有可用的自动化，先去创建一个吧' : '没有匹配的自动化'}
          </Box>
        )}
        <Options label="自动化" items={candidates} index={index} maxHeight={216} onPick={onPick}>
          {skill => (
            <Box sx={{ minWidth: 0 }}>
              <Box sx={oneLine}>{skill.name}</Box>
              <Box sx={captionLook}>{skill.description || skill.siteOrigin}</Box>
            </Box>
          )}
        </Options>
      </Box>
    </ClickAwayListener>
  );
}

export interface Mentionable {
  name: string;
  avatarUrl?: string;
  isAssistant?: boolean;
}

interface MentionListProps {
  candidates: Mentionable[];
  index: number;
  onHighlight(index: number): void;
  onPick(candidate: Mentionable): void;
}

/**
 * Without candidates nothing is drawn, not even the heading, so the composer can render this list
 * at all times.
 */
export function MentionList({ candidates, ...options }: MentionListProps) {
  if (candidates.length === 0) return null;
  return (
    <Box sx={{ ...popoverLook, width: 240 }}>
      <Box sx={{ ...captionLook, p: 0.75 }}>@ 谁（@AI 才会回复）</Box>
      <Options label="群成员" items={candidates} maxHeight={200} {...options}>
        {({ name, avatarUrl, isAssistant }) => (
          <>
            {isAssistant ? <AssistantPicture url={avatarUrl} size={24} /> : <MemberPicture name={name} url={avatarUrl} size={24} />}
            <Box sx={oneLine}>{name}</Box>
          </>
        )}
      </Options>
    </Box>
  );
}

interface OptionsProps<Item> {
  label: string;
  items: Item[];
  index: number;
  maxHeight: number;
  onHighlight?(index: number): void;
  onPick(item: Item): void;
  children(item: Item): ReactNode;
}

/**
 * A press and release this far apart count as a drag and pick nothing. From (10, 10) to (13, 14)
 * the distance is 5, which picks; to (16, 18) it is 10, which does not.
 */
const dragPx = 6;

/** Rows that are chosen by a click, or by keys that the text box keeps receiving. */
function Options<Item>({ label, items, index, maxHeight, onHighlight, onPick, children }: OptionsProps<Item>) {
  const list = useRef<HTMLDivElement>(null);
  const pressedAt = useRef({ x: 0, y: 0 });
  // Follows the index when keys move it past the visible rows. 'nearest' scrolls no further than
  // needed, and an index without a row is skipped.
  useEffect(() => {
    list.current?.children[index]?.scrollIntoView({ block: 'nearest' });
  }, [index]);
  if (items.length === 0) return null;
  return (
    <Box
      ref={list}
      role="listbox"
      aria-label={label}
      onMouseDown={event => {
        event.preventDefault(); // the caret stays where it is
        pressedAt.current = { x: event.clientX, y: event.clientY };
      }}
      sx={{ maxHeight, overflowY: 'auto' }}
    >
      {items.map((item, place) => (
        <Box
          key={place}
          role="option"
          aria-selected={place === index}
          onMouseMove={() => onHighlight?.(place)}
          onClick={({ clientX, clientY }) =>
            Math.hypot(clientX - pressedAt.current.x, clientY - pressedAt.current.y) < dragPx && onPick(item)
          }
          sx={optionLook}
        >
          {children(item)}
        </Box>
      ))}
    </Box>
  );
}

/**
 * These constants may stand below the components because they are read only during rendering,
 * after the module has been evaluated.
 */
const captionLook = { ...oneLine, fontSize: fontSizes.caption, color: uiColors.subtle } as const;
const popoverLook = {
  position: 'absolute',
  left: 0,
  bottom: 'calc(100% + 6px)',
  zIndex: 2,
  p: 0.5,
  border: `1px solid ${uiColors.border}`,
  borderRadius: panelRadius,
  backgroundColor: uiColors.surface,
  boxShadow: cleanTokens.shadow.overlay,
} as const;
/**
 * Hover and selection have separate colours; the selected one hangs on the aria-selected attribute
 * that Options sets, so that attribute must stay on the row.
 */
const optionLook = {
  display: 'flex',
  alignItems: 'center',
  gap: 1,
  px: 1,
  py: 0.75,
  borderRadius: '6px',
  cursor: 'pointer',
  '&:hover': { backgroundColor: uiColors.canvas },
  '&[aria-selected=true]': { backgroundColor: cleanTokens.color.brandSoft },
} as const;
