import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import { type RefObject, useEffect, useRef } from 'react';
import { Spinner } from '../layout/Spinner';
import { fontSizes, uiColors } from '../layout/tokens';
import { useLatest } from './useLatest';

interface LoadMoreSentinelProps {
  hasMore: boolean;
  loading: boolean;
  failed?: boolean;
  onLoad(): void;
  label?: string;
  /** The scrolling container; the window by default. */
  root?: RefObject<HTMLElement | null>;
  /** How far below the visible area the next page starts loading. */
  margin?: number;
  /** Loads only when the button is pressed. */
  manual?: boolean;
}

/** Placed after a list's last item; loads the next page when it comes near the visible area. */
export function LoadMoreSentinel({
  hasMore,
  loading,
  failed = false,
  onLoad,
  label = '加载更多',
  root,
  margin = 160,
  manual = false,
}: LoadMoreSentinelProps) {
  const row = useRef<HTMLDivElement>(null);
  const latest = useLatest(onLoad);
  const watching = hasMore && !loading && !manual;

  useEffect(() => {
    if (!watching || !row.current) return;
    const scrollBox = root?.current ?? null;
    const observer = new IntersectionObserver(
      entries => {
        if (entries.some(entry => entry.isIntersecting)) latest.current();
      },
      { root: scrollBox, rootMargin: `${margin}px 0px` },
    );
    const watch = () => row.current && observer.observe(row.current);
    if (!failed) {
      watch();
      return () => observer.disconnect();
    }
    // After a failure, retry only when the user scrolls again.
    const mover: HTMLElement | Window = scrollBox ?? window;
    mover.addEventListener('scroll', watch, { once: true, passive: true, capture: true });
    return () => {
      mover.removeEventListener('scroll', watch, { capture: true });
      observer.disconnect();
    };
  }, [watching, failed, root, margin, latest]);

  if (!hasMore && !loading) return null;
  return (
    <Box
      ref={row}
      role="status"
      sx={{
        display: 'flex',
        alignItems: 'center',
        justifyContent: 'center',
        gap: 1,
        minHeight: 38,
        fontSize: fontSizes.caption,
        color: uiColors.muted,
      }}
    >
      {loading ? (
        <>
          <Spinner placement="inline" aria-hidden />
          正在加载…
        </>
      ) : failed || manual ? (
        <Button size="small" variant={manual ? 'outlined' : 'text'} onClick={onLoad}>
          {failed ? '加载失败，点击重试' : label}
        </Button>
      ) : (
        label
      )}
    </Box>
  );
}
