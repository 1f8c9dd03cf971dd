import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useLatest } from '../../../kit';
import { distanceToBottom } from './threadScroller';

interface ThreadScrollOptions {
  conversationId: string;
  /** Identifies the newest message and its state; a new value means that something has arrived. */
  tailKey: string;
  /** Incremented by the host to scroll the thread to its bottom, as every send does. */
  pinToken?: number;
  /** False while the page is kept alive in the background. */
  shown?: boolean;
  onNearTop(): void;
  onFollowingChange?(following: boolean): void;
}

const followWithinPx = 80;
const offerReturnBeyondPx = 320;
const loadOlderWithinPx = 240;

/** What a host does with its list's scrolling: the jump button, and loading older messages. Spread `listProps` over the list. */
export function useThreadScroll(options: ThreadScrollOptions) {
  const { conversationId, tailKey, pinToken = 0, shown = true } = options;
  const latest = useLatest(options);
  const scrollRef = useRef<HTMLDivElement>(null);
  const place = useRef<ReadingPlace>(undefined);
  const [jumps, setJumps] = useState(0);
  const [isUserScrolling, setUserScrolling] = useState(false);
  /** Set while the reader is away from the bottom. */
  const [away, setAway] = useState<{ seenTailKey: string; far: boolean }>();

  // Another conversation opens at its bottom.
  useEffect(() => {
    setAway(undefined);
    place.current = undefined;
    latest.current.onFollowingChange?.(true);
  }, [conversationId, latest]);

  // The list can't keep the reader's place while it is hidden.
  useLayoutEffect(() => {
    const [box, known] = [scrollRef.current, place.current];
    if (shown && box && known?.row.isConnected) box.scrollTop += offsetIn(box, known.row) - known.offset;
  }, [shown]);

  function onScroll() {
    const box = scrollRef.current;
    if (!box?.clientHeight) return;
    const distance = distanceToBottom(box);
    const [following, far] = [distance < followWithinPx, distance > offerReturnBeyondPx];
    place.current = following ? undefined : findMostVisibleRow(box);
    setAway(known => (following ? undefined : known?.far === far ? known : { seenTailKey: known?.seenTailKey ?? tailKey, far }));
    options.onFollowingChange?.(following);
    if (box.scrollTop <= loadOlderWithinPx) options.onNearTop();
  }

  const jumpKind: 'new' | 'return' | undefined = away && away.seenTailKey !== tailKey ? 'new' : away?.far ? 'return' : undefined;
  return {
    isUserScrolling,
    jumpKind,
    jumpToBottom: () => setJumps(count => count + 1),
    listProps: { conversationId, scrollRef, pinToBottomToken: pinToken + jumps, onScroll, onScrollingChange: setUserScrolling },
  };
}

interface ReadingPlace {
  row: Element;
  /** From the top of the thread. */
  offset: number;
}

const offsetIn = (box: Element, row: Element) => row.getBoundingClientRect().top - box.getBoundingClientRect().top;

/** The most visible message row; on a tie, the one nearest to the middle. */
function findMostVisibleRow(box: Element): ReadingPlace | undefined {
  const view = box.getBoundingClientRect();
  const [best] = [...box.querySelectorAll('[data-message-row]')]
    .map(row => {
      const rect = row.getBoundingClientRect();
      const [top, bottom] = [Math.max(rect.top, view.top), Math.min(rect.bottom, view.bottom)];
      return { row, visible: bottom - top, offCenter: Math.abs(top + bottom - view.top - view.bottom) };
    })
    .filter(({ visible }) => visible > 1)
    .sort((one, other) => other.visible - one.visible || one.offCenter - other.offCenter);
  return best && { row: best.row, offset: offsetIn(box, best.row) };
}
