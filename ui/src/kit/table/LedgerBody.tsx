import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import { type ReactNode, useEffect, useRef } from 'react';
import type { Ledger } from '../data';
import { EmptyState, fontSizes, LoadFailure, NoticeAlert, PagerBar, type PagerLook, Spinner, uiColors } from '../layout';

export interface EmptyTexts {
  title: string;
  description?: string;
  icon?: ReactNode;
  actionLabel?: string;
  onAction?(): void;
  actionDisabled?: boolean;
  [marker: `data-${string}`]: string | undefined;
}

export interface BodyProps<Row> {
  ledger: Ledger<Row>;
  /** A function can distinguish an empty list from one that its filters have emptied. */
  empty: EmptyTexts | ((narrowed: boolean) => EmptyTexts);
  /** Always, as soon as there is a row, or only with more than one page. */
  pager?: 'always' | 'rows' | 'pages';
  /** Name, markers and extra buttons of the pager; with `fixedSize` it offers no other page size. */
  pagerLook?: PagerLook & { fixedSize?: boolean; caption?: string };
  /** While another page loads, the old rows are covered by an overlay or replaced by the indicator. */
  whileLoading?: 'overlay' | 'replace';
  /** Text under the loading indicator that replaces the rows. */
  loadingText?: string;
}

const pageSizes = [10, 20, 50, 100] as const;

/** The loading, error and empty states and the pager around a ledger's rows, however those are rendered. */
export function LedgerBody<Row>({ children, ...props }: BodyProps<Row> & { children(rows: Row[]): ReactNode }) {
  const { ledger, whileLoading } = props;
  const replaced = whileLoading === 'replace' && ledger.loading;
  return (
    <Box sx={{ position: 'relative' }}>
      <ListTop ledger={ledger} />
      <FailureNotice ledger={ledger} />
      {ledger.rows.length > 0 && !replaced ? children(ledger.rows) : <NoRows {...props} />}
      {ledger.rows.length > 0 && !replaced && ledger.loading && <LoadingVeil />}
      <LedgerPager {...props} />
    </Box>
  );
}

/** Scrolls the top of the list into view on each page change, and again once the page has loaded, because the pager is at the bottom. */
export function ListTop<Row>({ ledger: { page, loading } }: { ledger: Ledger<Row> }) {
  const top = useRef<HTMLDivElement>(null);
  const arrived = useRef(page);
  useEffect(() => {
    if (arrived.current === page) return;
    top.current?.scrollIntoView({ block: 'nearest' });
    if (!loading) arrived.current = page;
  }, [page, loading]);
  return <Box ref={top} aria-hidden sx={{ scrollMarginTop: 16 }} />;
}

/** Shown in place of the rows: never the empty text while loading or after a failure. */
export function NoRows<Row>({ ledger, empty, loadingText }: Pick<BodyProps<Row>, 'ledger' | 'empty' | 'loadingText'>) {
  if (ledger.loading) return <LoadingArea text={loadingText} />;
  if (ledger.error !== undefined)
    return (
      <LoadFailure
        description={ledger.failure === 'notice' ? ledger.error : '请稍后重新加载'}
        onReload={ledger.reload}
        retryText={ledger.retryText}
      />
    );
  return <Empty texts={typeof empty === 'function' ? empty(ledger.narrowed) : empty} />;
}

export function Empty({ texts: { title, description, icon, actionLabel, onAction, actionDisabled, ...markers } }: { texts: EmptyTexts }) {
  return (
    <EmptyState
      {...markers}
      {...(icon !== undefined && { icon })}
      title={title}
      description={description}
      action={
        actionLabel && onAction ? (
          <Button variant="contained" disabled={actionDisabled} onClick={onAction}>
            {actionLabel}
          </Button>
        ) : undefined
      }
    />
  );
}

export function LoadingArea({ text }: { text?: string }) {
  return (
    <Box role="status" aria-label="加载中" sx={{ display: 'grid', placeContent: 'center', justifyItems: 'center', gap: 1, minHeight: 220 }}>
      <Spinner placement="region" />
      {text && <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>{text}</Box>}
    </Box>
  );
}

/** A notice above the rows that they are stale because the latest load failed. */
export function FailureNotice<Row>({ ledger }: { ledger: Ledger<Row> }) {
  if (ledger.error === undefined || ledger.rows.length === 0) return null;
  return (
    <NoticeAlert
      severity="error"
      sx={{ mb: 1.5, alignItems: 'center' }}
      action={
        <Button color="inherit" disabled={ledger.loading} onClick={() => void ledger.reload()}>
          {ledger.retryText ?? '重新加载'}
        </Button>
      }
    >
      {ledger.failure === 'notice' ? ledger.error : '没有读到最新内容，下面是之前的内容'}
    </NoticeAlert>
  );
}

/** Covers the rows while new ones load; it fades in, so that a quick response doesn't flicker. */
export function LoadingVeil() {
  return (
    <Box
      role="status"
      aria-label="加载中"
      sx={{
        position: 'absolute',
        inset: 0,
        zIndex: 4,
        display: 'flex',
        justifyContent: 'center',
        alignItems: 'flex-start',
        // Stays visible at any scroll position of a long list.
        '& > *': { position: 'sticky', top: 'min(50%, 40vh)', mt: 'min(96px, 25%)' },
        backgroundColor: 'rgba(255, 255, 255, 0.85)',
        '@keyframes kit-veil': { from: { opacity: 0 } },
        animation: 'kit-veil 120ms 150ms backwards',
      }}
    >
      <Spinner placement="region" />
    </Box>
  );
}

export function LedgerPager<Row>({ ledger, pager = 'rows', pagerLook }: Pick<BodyProps<Row>, 'ledger' | 'pager' | 'pagerLook'>) {
  const { page, pageSize, total, goTo } = ledger;
  const shown = pager === 'always' || (pager === 'rows' ? total !== 0 : total > pageSize || total < 0 || page > 1);
  if (!shown) return null;
  const { fixedSize, ...look } = pagerLook ?? {};
  return (
    <PagerBar
      {...look}
      page={page}
      pageSize={pageSize}
      total={total}
      onChange={next => goTo(next)}
      pageSizeOptions={fixedSize ? undefined : pageSizes}
      onPageSizeChange={size => goTo(1, size)}
    />
  );
}
