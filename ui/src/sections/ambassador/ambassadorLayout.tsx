/*
 * Provides the building blocks that the ambassador sections share: the card, the figures, the
 * frame of an endless list and the skeleton shown while the page loads. An endless list is a table
 * that grows inside the scrolling panel, followed by a sentinel that asks for the next page as it
 * comes near. The page creates the ref of that panel and hands it down through the sections.
 */
import type { ReactNode, RefObject } from 'react';
import { Box, EmptyState, fontSizes, type InfiniteList, LoadMoreSentinel, PageHeader, Skeleton, Stack, Typography } from '../../kit';
import { CenterLayout, CenterNavSkeleton, centerCard } from '../../shared/center/CenterLayout';
import { posterColumns, posterFrame } from './PromotionPosterPanel';

/**
 * A ref and not an element, because the panel doesn't exist yet while the page is first rendered.
 */
export type ScrollRoot = RefObject<HTMLElement | null>;

/** The table of an endless list grows with its rows. Fitted to the page, it would keep the sentinel in view and load every page. */
export const growingTable = { y: 'none' } as const;

const spread = { display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 2 } as const;

/** The card of one section: a title with a subtitle and a control, above its content. */
export function AmbassadorCard({
  title,
  subtitle,
  control,
  children,
}: {
  title: ReactNode;
  subtitle: ReactNode;
  /**
   * Stands at the right of the head in a box 230px wide, the same width as its placeholder in the
   * skeleton.
   */
  control?: ReactNode;
  children: ReactNode;
}) {
  return (
    <Box sx={centerCard}>
      <PageHeader
        level="section"
        title={title}
        description={subtitle}
        actions={control && <Box sx={{ display: 'flex', justifyContent: 'flex-end', width: 230 }}>{control}</Box>}
        sx={{ mt: -1, mb: 1 }}
      />
      {children}
    </Box>
  );
}

/**
 * A large figure under its small label; accent sets it in the primary colour.
 */
export function AmbassadorStat({ label, value, accent = false }: { label: string; value: ReactNode; accent?: boolean }) {
  return (
    <div>
      <Typography variant="caption" color="textSecondary">
        {label}
      </Typography>
      <Typography color={accent ? 'primary' : undefined} sx={{ fontSize: fontSizes.metric, fontWeight: 600 }}>
        {value}
      </Typography>
    </div>
  );
}

export function AmbassadorStatRow({ label, value }: { label: string; value: ReactNode }) {
  return (
    <Box sx={spread}>
      <Typography color="textSecondary">{label}</Typography>
      <Typography sx={{ fontWeight: 600 }}>{value}</Typography>
    </Box>
  );
}

interface InfiniteScrollSentinelProps {
  hasMore: boolean;
  loading: boolean;
  /** After a failure the next page is requested only on a click or a new scroll. */
  failed: boolean;
  onLoadMore(): void;
  scrollRoot: ScrollRoot;
}

/**
 * The wrapper keeps a height of 44px even if the sentinel draws nothing, so the end of the list
 * doesn't jump between loading and waiting. The margin lets the next page be requested a little
 * before the end is reached. Tests find the element by its data attribute.
 */
function InfiniteScrollSentinel({ onLoadMore, scrollRoot, ...state }: InfiniteScrollSentinelProps) {
  return (
    <Box data-infinite-scroll-sentinel="" sx={{ minHeight: 44, display: 'grid' }}>
      <LoadMoreSentinel {...state} onLoad={onLoadMore} root={scrollRoot} margin={240} />
    </Box>
  );
}

/** The rows of an endless list followed by its scroll sentinel, or the empty state. */
export function EndlessRows<Item>({
  list,
  emptyText,
  scrollRoot,
  children,
}: {
  list: InfiniteList<Item, unknown>;
  emptyText: string;
  scrollRoot: ScrollRoot;
  children: ReactNode;
}) {
  const { items, hasMore, loading, failed } = list;
  // No rows alone don't make the list empty. While the first page is loading, or when more is
  // still expected after a failure, the sentinel has to stay, since it is what can ask for the
  // page again.
  if (!items.length && !loading && !hasMore) return <EmptyState title={emptyText} />;
  // The children are held back until there are rows, because a table without rows would show its
  // own empty text during the first load.
  return (
    <>
      {items.length > 0 && children}
      <InfiniteScrollSentinel hasMore={hasMore} loading={loading} failed={failed} onLoadMore={list.loadMore} scrollRoot={scrollRoot} />
    </>
  );
}

/**
 * Built from the same layout, card, columns and poster frame as the promotion section, which is
 * the one shown first, so that little moves when the record arrives. The role and label tell
 * screen readers that the page is loading.
 */
export function AmbassadorPageSkeleton() {
  const header = (
    <Box>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <Skeleton width={96} height={32} />
        <Skeleton variant="circular" width={24} height={24} />
      </Box>
      <Skeleton width={280} />
    </Box>
  );
  // Four entries match the full navigation; without the right to invite agents, the loaded page
  // has three.
  return (
    <CenterLayout
      role="status"
      aria-label="正在加载代理中心"
      data-ambassador-page-skeleton=""
      header={header}
      nav={<CenterNavSkeleton entries={4} />}
    >
      <AmbassadorCard
        title={<Skeleton width={96} />}
        subtitle={<Skeleton width={220} />}
        control={<Skeleton variant="rounded" width={230} height={32} />}
      >
        <Box sx={posterColumns}>
          <Skeleton variant="rounded" sx={posterFrame} />
          <Stack spacing={2}>
            <Skeleton width={120} height={28} />
            <Skeleton width="70%" />
            <Skeleton variant="rounded" height={88} />
            <Stack direction="row" spacing={1}>
              {[0, 1, 2].map(button => (
                <Skeleton key={button} variant="rounded" width={96} height={32} />
              ))}
            </Stack>
          </Stack>
        </Box>
      </AmbassadorCard>
    </CenterLayout>
  );
}
