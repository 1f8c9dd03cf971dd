/*
 * Draws a conversation as a scrolling column and connects the row arithmetic, the scroller that
 * holds the reader's place, and the handlers that announce a person's scrolling. A scroll event
 * passes through the scroller to `onMoved`, which notes the first visible row and thereby the
 * slice that a virtual list draws next. Renders and size changes end in `keepPlace`, which
 * corrects the position before the page is painted. Measured heights are remembered by key and
 * version; they feed both the choice of mode and the padding that replaces undrawn rows.
 */
import {
  type KeyboardEvent,
  memo,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  type TouchEvent,
  useLayoutEffect,
  useRef,
  useState,
  type WheelEvent,
} from 'react';
import { Box, useLatest } from '../../../kit';
import { createThreadScroller, knownHeight, rememberHeight, type ThreadScroller } from './threadScroller';
import { type ConversationEntry, rowAt, rowHeights, visibleRange } from './visibleRows';

interface ConversationListProps {
  conversationId: string;
  /** Oldest first. */
  entries: ConversationEntry[];
  scrollRef: RefObject<HTMLDivElement | null>;
  threadKind: 'assistant' | 'code';
  /** Each new positive value asks once to jump to the bottom and follow it. */
  pinToBottomToken?: number;
  topContent?: ReactNode;
  topInset?: number;
  overscan?: number;
  gap?: number;
  onScroll?(): void;
  onWheel?(event: WheelEvent): void;
  onPointerDown?(event: PointerEvent): void;
  onPointerMove?(event: PointerEvent): void;
  onTouchMove?(event: TouchEvent): void;
  onScrollingChange?(active: boolean): void;
  onLayoutStabilizingChange?(active: boolean): void;
}

/** The maximum width of a thread's rows and of the composer below them. */
export const threadColumn = { width: '100%', maxWidth: 920, mx: 'auto', px: 2 } as const;

/** Wrong estimates make a list jump, so a conversation is virtualized only when all its row heights are known. */
const modes = new Map<string, 'stable' | 'virtual'>();

/** The rows of a conversation. It opens at the bottom and follows it until the reader scrolls away. */
export const ConversationList = (props: ConversationListProps) => <Thread key={props.conversationId} {...props} />;

/**
 * The `key` given above mounts this anew for another conversation, so the first row, the first
 * token and the scroller never carry over.
 */
function Thread(props: ConversationListProps) {
  const { conversationId, entries, scrollRef, threadKind, pinToBottomToken = 0, topContent, topInset = 25, overscan = 6, gap = 16 } = props;
  const rows = useRef<HTMLDivElement>(null);
  /** In virtual mode, the first visible row of a reader who has left the bottom. */
  const [firstKey, setFirstKey] = useState<string>();
  // The token may already be positive on mount; only a later difference from this value means that
  // a jump was requested while the list was open.
  const [firstToken] = useState(pinToBottomToken);

  const isUnmeasured = () => entries.some(({ key, version }) => knownHeight(conversationId, key, version) === undefined);
  // `stable` is final, because the map outlives the component and this condition then skips the
  // choice. An empty conversation gets no mode until its first entries arrive.
  if (entries.length > 0 && modes.get(conversationId) !== 'stable') {
    // All rows are needed after a jump request, or when a row is unmeasured while the list follows
    // the bottom. For a reader higher up, an unmeasured row alone doesn't change the mode, and its
    // estimate is used.
    const needsAllRows = pinToBottomToken !== firstToken || (firstKey === undefined && isUnmeasured());
    modes.set(conversationId, needsAllRows ? 'stable' : 'virtual');
  }
  const virtual = modes.get(conversationId) === 'virtual';

  const scroller = useThreadScroller(props, rows, (box, pinned) => {
    // `scrollTop` includes the inset, so it is subtracted first. With rows of 100, a gap of 16, an
    // inset of 25 and a `scrollTop` of 150, the offset is 125: row 0 ends at 116 and row 1 at 232,
    // so row 1 is noted.
    if (virtual) setFirstKey(pinned ? undefined : entries[rowAt(rowHeights(conversationId, entries), gap, box.scrollTop - topInset)]?.key);
  });
  const intents = useReaderIntents(props, scroller);

  // A missing key gives -1, which is passed on as `undefined` and makes the range count from the
  // bottom.
  const first = entries.findIndex(entry => entry.key === firstKey);
  // For ten rows of 100, a gap of 16, a window height of 300, an overscan of 2 and no first row,
  // the total is 1160. Offset 860 falls in row 7, so rows 5 to 9 are drawn, and `roomAbove` is 5 ×
  // 116 = 580.
  const { start, end, roomAbove, roomBelow } = virtual
    ? visibleRange(rowHeights(conversationId, entries), gap, first < 0 ? undefined : first, innerHeight, overscan)
    : { start: 0, end: entries.length, roomAbove: 0, roomBelow: 0 };

  return (
    <Box
      ref={scrollRef}
      tabIndex={0}
      role="log"
      aria-live="off"
      aria-label="对话记录"
      data-virtual-conversation-list=""
      {...{ [`data-${threadKind}-thread`]: '' }}
      {...intents}
      onScroll={() => scroller.current?.noteScroll()}
      sx={{ flex: 1, minHeight: 0, overflowX: 'hidden', overflowY: 'auto', overflowAnchor: 'none', outlineOffset: -2 }}
    >
      <div style={{ height: topInset }}>{topContent}</div>
      <Box
        ref={rows}
        sx={{ ...threadColumn, display: 'flex', flexDirection: 'column', my: 2 }}
        style={{ gap, paddingTop: roomAbove, paddingBottom: roomBelow }}
      >
        {entries.slice(start, end).map((entry, offset) => (
          <Row key={entry.key} entry={entry} index={virtual ? start + offset : undefined} />
        ))}
      </Box>
    </Box>
  );
}

/**
 * In stable mode no index is passed, so prepending older messages leaves the props of existing
 * rows unchanged and `memo` skips them.
 */
const Row = memo(function Row({ entry, index }: { entry: ConversationEntry; index?: number }) {
  // `measureRows` reads these attributes back to learn which entry a height belongs to, so the
  // names must change in both places.
  const markers =
    index === undefined
      ? { 'data-stable-conversation-key': entry.key, 'data-stable-conversation-version': entry.version }
      : { 'data-virtual-conversation-key': entry.key, 'data-virtual-conversation-version': entry.version, 'data-index': index };
  return <div {...markers}>{entry.render()}</div>;
});

/** Connects the scroller to the list's elements and notifies it of every layout change. */
function useThreadScroller(
  props: ConversationListProps,
  rows: RefObject<HTMLDivElement | null>,
  onMoved: (box: HTMLElement, pinned: boolean) => void,
) {
  const { conversationId, entries, scrollRef, pinToBottomToken = 0 } = props;
  // The scroller lives through many renders, so its callbacks read the current props here instead
  // of those it was created with.
  const latest = useLatest({ ...props, onMoved });
  const scroller = useRef<ThreadScroller>(undefined);
  const previous = useRef(entries);

  useLayoutEffect(() => {
    const [box, column] = [scrollRef.current!, rows.current!];
    const own = createThreadScroller(box, column, {
      onScroll() {
        latest.current.onMoved(box, own.isPinned());
        latest.current.onScroll?.();
      },
      onScrollingChange: active => latest.current.onScrollingChange?.(active),
      onStabilizingChange: active => latest.current.onLayoutStabilizingChange?.(active),
    });
    scroller.current = own;
    const observer = new ResizeObserver(() => {
      // Heights are recorded on each resize, which also catches changes without a render, such as
      // an image that finishes loading.
      measureRows(conversationId, column);
      own.keepPlace();
    });
    observer.observe(box);
    observer.observe(column);
    return () => {
      observer.disconnect();
      own.dispose();
      // `dispose` cancels the timer that would have reported the end of scrolling, so the host is
      // told here.
      latest.current.onScrollingChange?.(false);
    };
  }, [conversationId, scrollRef, rows, latest]);

  // Runs after every render, as any of them may move rows, and after the effect above, which has
  // to set the scroller first.
  useLayoutEffect(() => {
    const before = previous.current;
    previous.current = entries;
    // Going from [c, d] to [a, b, c, d] counts as a prepend; growth at the end keeps the first
    // key, and the first load starts from an empty list.
    if (before.length > 0 && entries.length > before.length && entries[0].key !== before[0].key) scroller.current?.notePrepend();
    scroller.current?.keepPlace();
  });

  useLayoutEffect(() => {
    if (pinToBottomToken > 0) scroller.current?.pinToBottom();
  }, [pinToBottomToken]);

  return scroller;
}

function measureRows(conversationId: string, column: HTMLElement) {
  for (const row of column.children as Iterable<HTMLElement>) {
    const { stableConversationKey, stableConversationVersion, virtualConversationKey, virtualConversationVersion } = row.dataset;
    const [key, version] = [stableConversationKey ?? virtualConversationKey, stableConversationVersion ?? virtualConversationVersion];
    const { height } = row.getBoundingClientRect();
    // Hidden rows measure 0 and must not replace a useful height.
    if (key && version && height > 0) rememberHeight(conversationId, key, version, height);
  }
}

/**
 * A press this close to the right edge counts as grabbing the scrollbar: with the edge at 1000,
 * from `clientX` 982 on.
 */
const scrollbarStripPx = 18;
const upwardKeys = new Set(['ArrowUp', 'PageUp', 'Home']);
const downwardKeys = new Set(['ArrowDown', 'PageDown', 'End', ' ']);

/** The handlers that distinguish the user's scrolling from programmatic scrolling. */
function useReaderIntents(host: ConversationListProps, scroller: RefObject<ThreadScroller | undefined>) {
  const dragsScrollbar = useRef(false);
  const note = (leavesBottom: boolean) => scroller.current?.noteIntent(leavesBottom);
  return {
    onWheel(event: WheelEvent) {
      // Wheeling up stops the following at once; wheeling down only lets the next scroll events
      // decide whether the bottom is reached.
      note(event.deltaY < 0);
      host.onWheel?.(event);
    },
    onKeyDown({ key }: KeyboardEvent) {
      if (upwardKeys.has(key) || downwardKeys.has(key)) note(upwardKeys.has(key));
    },
    onPointerDown(event: PointerEvent) {
      const box = event.currentTarget;
      const onStrip = event.clientX >= box.getBoundingClientRect().right - scrollbarStripPx;
      dragsScrollbar.current = event.button === 0 && onStrip && box.scrollHeight > box.clientHeight;
      if (!dragsScrollbar.current) return;
      note(true);
      host.onPointerDown?.(event);
    },
    onPointerMove(event: PointerEvent) {
      if (!dragsScrollbar.current || event.buttons !== 1) return;
      note(true);
      host.onPointerMove?.(event);
    },
    onTouchMove(event: TouchEvent) {
      // The direction isn't examined, so any touch movement lets go of the bottom; the scroller
      // pins again if the list turns out to be there still.
      note(true);
      host.onTouchMove?.(event);
    },
  };
}
