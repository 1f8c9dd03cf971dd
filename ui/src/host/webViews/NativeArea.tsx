import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Box, useFloatingPlaces } from '../../kit';
import { qiwu } from '../desktop';

interface StillImage {
  image: string;
  requestId: number;
}

/** The layout can settle late after a change. */
const settledAfterMs = [80, 250];

/**
 * The placeholder for a native page. The main process positions this owner's page exactly over it; while an overlay must appear above the
 * page, a screenshot is shown here instead. Toasts and other floating pieces don't need that: the page ends above them, and can be used
 * meanwhile.
 */
export function NativeArea({ owner, shown = true, children }: { owner: string; shown?: boolean; children?: ReactNode }) {
  const area = useRef<HTMLDivElement>(null);
  const [still, setStill] = useState<StillImage>();
  const floating = useFloatingPlaces();
  const [roomBelow, setRoomBelow] = useState(0);

  useLayoutEffect(() => {
    if (still) return; // the screenshot keeps its size
    const whole = area.current!.parentElement!;
    const makeRoom = () => {
      const { right, bottom } = whole.getBoundingClientRect();
      const covering = qiwu ? floating.filter(({ left }) => right > left) : [];
      setRoomBelow(Math.max(0, ...covering.map(({ top }) => Math.round(bottom - top) + 8)));
    };
    makeRoom();
    // Also when the hidden area is shown again.
    const observer = new ResizeObserver(makeRoom);
    observer.observe(whole);
    return () => observer.disconnect();
  }, [floating, still]);

  useEffect(() => {
    const place = area.current;
    if (!qiwu || !shown || !place) return;
    const { browser } = qiwu;
    const timers = new Set<ReturnType<typeof setTimeout>>();
    let frame = 0;
    const send = () => {
      const { left, top, width, height } = place.getBoundingClientRect();
      browser.setBounds({ x: left, y: top, width, height }).catch(() => {}); // sent again with the next change
    };
    const follow = () => {
      send();
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(send);
      for (const timer of timers) clearTimeout(timer);
      timers.clear();
      for (const wait of settledAfterMs) timers.add(setTimeout(send, wait));
    };
    follow();
    const observer = new ResizeObserver(send);
    observer.observe(place);
    window.addEventListener('resize', follow);
    return () => {
      cancelAnimationFrame(frame);
      for (const timer of timers) clearTimeout(timer);
      observer.disconnect();
      window.removeEventListener('resize', follow);
    };
  }, [shown]);

  useEffect(
    () =>
      qiwu?.browser.onOverlayFrozen(({ frozen, image, requestId, owner: frozenOwner }) => {
        if (!frozen) setStill(undefined);
        else if (frozenOwner === owner && image && typeof requestId === 'number') setStill({ image, requestId });
      }),
    [owner],
  );

  /** The picture is only really on the screen two frames after it has loaded. */
  const painted = (requestId: number) =>
    requestAnimationFrame(() => requestAnimationFrame(() => void qiwu?.browser.overlaySnapshotPainted(requestId).catch(() => {})));

  return (
    <Box sx={{ width: '100%', height: '100%' }}>
      <Box
        ref={area}
        data-native-web-view-host="true"
        style={{ height: `calc(100% - ${roomBelow}px)` }}
        sx={{ position: 'relative', overflow: 'hidden' }}
      >
        {children}
        {still && (
          <Box
            component="img"
            key={still.requestId}
            src={still.image}
            alt=""
            onLoad={() => painted(still.requestId)}
            sx={{
              position: 'absolute',
              inset: 0,
              width: '100%',
              height: '100%',
              objectFit: 'cover',
              objectPosition: 'left top',
              pointerEvents: 'none',
            }}
          />
        )}
      </Box>
    </Box>
  );
}
