/*
 * Draws a horizontally scrolling tab strip and turns clicks, keys and drops into `onSelect`,
 * `onClose` and `onMove` calls. It keeps neither the order nor the selection: both come back
 * through props. A change of the ids or the active tab then runs the effects, which bring the
 * active tab into view with `reveal` and give the focus back after a keyboard move. Both find a
 * tab by the DOM id from `tabIdOf`.
 */
import { type HTMLAttributes, type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import {
  Box,
  ButtonBase,
  brandColor,
  ChevronLeftIcon,
  ChevronRightIcon,
  CloseIcon,
  IconButton,
  oneLine,
  panelRadius,
  uiColors,
  useDragReorder,
} from '../../kit';
import { edgesOf, hiddenScrollbar, scrollBehavior, useScrollEdges } from './useScrollEdges';

export interface AppTab {
  /**
   * Serves as React key, drag key and part of a DOM id. It must be unique in the strip and contain
   * no spaces, since `aria-owns` separates its ids by spaces.
   */
  id: string;
  label: string;
  icon: ReactNode;
  /** Can't be closed or moved. */
  fixed?: boolean;
}

interface AppTabStripProps {
  tabs: AppTab[];
  activeId: string;
  onSelect(id: string): void;
  onClose(id: string): void;
  onMove(fromId: string, toId: string): void;
}

const tabWidth = 164;
const fixedTabWidth = 104;
const fadeWidth = 24;

/**
 * A tab and its panel refer to each other with `aria-controls` and `aria-labelledby`, so both
 * sides must build their ids with these two functions.
 */
export const tabIdOf = (id: string) => `workspace-tab-${id}`;
export const panelIdOf = (id: string) => `workspace-panel-${id}`;

/** The tabs of the open applications. The page owns them and the selection; the strip reports what the user does. */
export function AppTabStrip({ tabs, activeId, onSelect, onClose, onMove }: AppTabStripProps) {
  const track = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  // A string compares by value, so the effects below run when tabs are added, removed or
  // reordered, not whenever the parent passes a new array.
  const ids = tabs.map(({ id }) => id).join('\n');
  const edges = useScrollEdges(list, ids);
  const reorder = useDragReorder({ type: 'text/plain', onDrop: onMove });
  const focus = (id: string) => document.getElementById(tabIdOf(id))?.focus({ preventScroll: true });

  useEffect(() => {
    // An observer also reports once when it starts, so this covers a new `activeId` or `ids` as
    // well as a resize. The track is observed because the scroll buttons take their room from the
    // list inside it, not from the track.
    const observer = new ResizeObserver(() => list.current && reveal(list.current, activeId));
    if (track.current) observer.observe(track.current);
    return () => observer.disconnect();
  }, [activeId, ids]);

  // Moving an element in the DOM makes it lose the focus.
  const moved = useRef<string>(undefined);
  // Runs once the DOM has the new order, before the browser paints. Only a keyboard move sets
  // `moved`, so dragging or opening a tab doesn't take the focus.
  useLayoutEffect(() => {
    if (moved.current) focus(moved.current);
    moved.current = undefined;
  }, [ids]);

  function close(index: number, focusNeighbour: boolean) {
    onClose(tabs[index].id);
    if (focusNeighbour) focus(tabs[Math.max(0, index - 1)].id);
  }

  function onKeyDown(event: KeyboardEvent, index: number) {
    const tab = tabs[index];
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    // `at` accepts negative indexes, so the arrows wrap around. With four tabs, left from 0 gives
    // -1, the last tab, and right from 3 gives 4 % 4 = 0.
    const chosen = step ? tabs.at((index + step) % tabs.length) : { Home: tabs[0], End: tabs.at(-1) }[event.key];
    if (step && event.altKey) {
      // Moving doesn't wrap: past either end there is no neighbour and nothing moves. The key is
      // still consumed below, which keeps Alt + Left from going back in a browser.
      const neighbour = tabs[index + step];
      if (neighbour && !tab.fixed && !neighbour.fixed) {
        moved.current = tab.id;
        onMove(tab.id, neighbour.id);
      }
    } else if (chosen) {
      onSelect(chosen.id);
      focus(chosen.id);
    } else if (event.key === 'Delete' && !tab.fixed) close(index, true);
    else return;
    event.preventDefault();
  }

  /** The whole tab can be dragged; its button has keys of its own. */
  function dragProps(id: string): HTMLAttributes<HTMLElement> {
    const { draggable, onDragStart, onDragEnd } = reorder.handle(id);
    return { ...reorder.item(id), draggable, onDragStart, onDragEnd };
  }

  function scroll(direction: number) {
    // Keeps one tab's width of the old view in sight: a list 600 pixels wide scrolls by 436. One
    // of 250 still moves by a whole tab, 164 instead of 86.
    const distance = Math.max(tabWidth, list.current!.clientWidth - tabWidth);
    list.current!.scrollBy({ left: direction * distance, behavior: scrollBehavior() });
  }

  // A width of 0 puts the transparent and the black stop at the same point, so an edge with
  // nothing beyond it isn't faded.
  const [start, end] = [edges.left ? fadeWidth : 0, edges.right ? fadeWidth : 0];
  const maskImage = `linear-gradient(to right, transparent, black ${start}px, black calc(100% - ${end}px), transparent)`;
  return (
    <Box ref={track} sx={{ display: 'flex', alignItems: 'center', flex: 1, minWidth: 0 }}>
      {edges.left && (
        <IconButton size="small" aria-label="向左滚动选项卡" onClick={() => scroll(-1)}>
          <ChevronLeftIcon fontSize="small" />
        </IconButton>
      )}
      {/* A tab list may contain only tabs, not their close buttons, so it refers to them with `aria-owns`. */}
      <div role="tablist" aria-label="AI 应用选项卡" aria-owns={tabs.map(({ id }) => tabIdOf(id)).join(' ')} />
      <Box ref={list} sx={{ display: 'flex', flex: 1, minWidth: 0, overflowX: 'auto', ...hiddenScrollbar, maskImage }}>
        {tabs.map((tab, index) => (
          <StripTab
            key={tab.id}
            tab={tab}
            active={tab.id === activeId}
            separated={index < tabs.length - 1 && tab.id !== activeId && tabs[index + 1].id !== activeId}
            outlined={tab.id === reorder.mark?.key}
            dragProps={tab.fixed ? undefined : dragProps(tab.id)}
            onSelect={() => onSelect(tab.id)}
            onClose={() => close(index, tab.id === activeId)}
            onKeyDown={event => onKeyDown(event, index)}
          />
        ))}
      </Box>
      {edges.right && (
        <IconButton size="small" aria-label="向右滚动选项卡" onClick={() => scroll(1)}>
          <ChevronRightIcon fontSize="small" />
        </IconButton>
      )}
    </Box>
  );
}

/** Scrolls just far enough that the tab is clear of the faded edges. */
function reveal(list: HTMLElement, id: string) {
  const tab = document.getElementById(tabIdOf(id))?.getBoundingClientRect();
  if (!tab) return;
  const box = list.getBoundingClientRect();
  const edges = edgesOf(list);
  // Negative when the tab starts under the left fade or before it. A tab 10 pixels inside a faded
  // edge gives 10 - 24 = -14, so the list scrolls back by 14.
  const fromStart = tab.left - box.left - (edges.left ? fadeWidth : 0);
  // The scroll is capped at `fromStart`, so a tab that doesn't fit shows its start: with an
  // overflow of 60 and 30 pixels free before the tab, the list moves 30.
  const overflow = tab.right - box.right + (edges.right ? fadeWidth : 0);
  if (fromStart < 0) list.scrollBy({ left: fromStart, behavior: 'instant' });
  else if (overflow > 0) list.scrollBy({ left: Math.min(overflow, fromStart), behavior: 'instant' });
}

interface StripTabProps {
  tab: AppTab;
  active: boolean;
  /**
   * Draws a line at the right edge, except beside the active tab and after the last one. With tabs
   * A to D and C active, only A has it.
   */
  separated: boolean;
  outlined: boolean;
  dragProps?: HTMLAttributes<HTMLElement>;
  onSelect(): void;
  onClose(): void;
  onKeyDown(event: KeyboardEvent): void;
}

function StripTab({
  tab: { id, label, icon, fixed },
  active,
  separated,
  outlined,
  dragProps,
  onSelect,
  onClose,
  onKeyDown,
}: StripTabProps) {
  const line = { content: '""', position: 'absolute', right: 0, top: 10, bottom: 10, borderRight: `1px solid ${uiColors.border}` };
  return (
    <Box
      {...dragProps}
      sx={{
        position: 'relative',
        flexShrink: 0,
        width: fixed ? fixedTabWidth : tabWidth,
        '&::after': separated ? line : undefined,
        '& [data-tab-close]': { opacity: 0, '@media (hover: none)': { opacity: 1 } },
        '&:hover [data-tab-close], &:focus-within [data-tab-close]': { opacity: 1 },
      }}
    >
      <ButtonBase
        id={tabIdOf(id)}
        role="tab"
        aria-selected={active}
        aria-controls={panelIdOf(id)}
        aria-keyshortcuts={fixed ? undefined : 'Delete'}
        tabIndex={active ? 0 : -1}
        title={fixed ? label : `${label}（拖动排序，Alt + 方向键移动）`}
        onClick={onSelect}
        onKeyDown={onKeyDown}
        sx={{
          justifyContent: 'flex-start',
          gap: 1,
          width: '100%',
          height: 36,
          pl: 1.5,
          pr: fixed ? 1 : 4,
          font: 'inherit',
          fontWeight: active ? 600 : 400,
          color: active ? uiColors.textStrong : uiColors.muted,
          borderRadius: panelRadius,
          border: `1px solid ${outlined ? brandColor.main : active ? uiColors.border : 'transparent'}`,
          backgroundColor: active ? uiColors.surface : undefined,
          '&:hover': { backgroundColor: uiColors.surface },
          '&.Mui-focusVisible': { outlineOffset: -2 },
        }}
      >
        {icon}
        <Box component="span" sx={oneLine}>
          {label}
        </Box>
      </ButtonBase>
      {!fixed && (
        <IconButton
          data-tab-close=""
          size="small"
          tabIndex={-1}
          aria-label={`关闭${label}`}
          title={`关闭${label}`}
          onClick={onClose}
          sx={{ position: 'absolute', top: 6, right: 6, width: 24, height: 24 }}
        >
          <CloseIcon sx={{ fontSize: 14 }} />
        </IconButton>
      )}
    </Box>
  );
}
