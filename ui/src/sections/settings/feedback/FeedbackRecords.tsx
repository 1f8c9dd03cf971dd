/*
 * Lists the feedback records matching one search and loads further pages as the user scrolls. A
 * pager outside React holds the paging state and pushes it into the component, which renders the
 * items and asks for the next page through a sentinel at the end. Votes go up to the dialog first
 * and are marked in the pager once they were saved. Thumbnails load on their own, independent of
 * the paging, and each can be retried and enlarged.
 */
import { type RefObject, useEffect, useState } from 'react';
import type { FeedbackItem, FeedbackVote } from '../../../../../common/api/feedback';
import { feedbackApi } from '../../../api';
import {
  Box,
  Button,
  ButtonBase,
  codeTable,
  Divider,
  fontSizes,
  formatLocalDateTime,
  LoadMoreSentinel,
  OverlayFrame,
  panelRadius,
  ToneChip,
  uiColors,
} from '../../../kit';
import { createFeedbackPager, unreadRecords } from './pager';

interface FeedbackRecordsProps {
  /**
   * Sent with each page request; when it is not empty, a button leads back to all records.
   */
  search: string;
  /**
   * The element that scrolls around the list, in which the sentinel detects that the end is near.
   */
  scroller: RefObject<HTMLElement | null>;
  sending: boolean;
  /** Resolves to true when the vote was saved. */
  onVote(item: FeedbackItem, vote: FeedbackVote): Promise<boolean>;
  onShowAll(): void;
}

/**
 * Used only for items that bring no categoryLabel of their own.
 */
const categoryLabels = codeTable({ bug: ['功能异常'], suggestion: ['功能建议'], experience: ['使用体验'] }, '其他');
const statuses = codeTable({
  pending: ['待处理'],
  processing: ['处理中'],
  resolved: ['已优化', 'success'],
  closed: ['已关闭'],
});
/**
 * The const assertion keeps 1 and -1 as literal types; otherwise they would widen to number when
 * handed to onVote.
 */
const votes = [
  [1, '👍 点赞'],
  [-1, '👎 点踩'],
] as const;
const centred = { py: 1, textAlign: 'center', color: uiColors.muted } as const;
/**
 * Keeps the line breaks of the text and wraps long unbroken strings such as paths.
 */
const text = { whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' } as const;

/** The records of one search; a new search mounts a new instance. */
export function FeedbackRecords({ search, scroller, sending, onVote, onShowAll }: FeedbackRecordsProps) {
  const [{ items, loading, error, hasMore }, setState] = useState(unreadRecords);
  // Created once per mounted instance, with the search of the first render. A changed search prop
  // would not reach it, so the parent has to remount this component through its key.
  const [pager] = useState(() => createFeedbackPager(page => feedbackApi.list(page, search), setState));
  useEffect(() => {
    // The effect can run again on the same pager, as React's strict mode does in development.
    // Disposing leaves an interrupted load marked as loading, and next would then return at once;
    // the reset clears that mark first.
    pager.reset();
    void pager.next();
    return pager.dispose;
  }, [pager]);

  async function vote(item: FeedbackItem, ownVote: FeedbackVote) {
    // The item is patched in place instead of reloading the list, so the loaded pages and the
    // scroll position stay.
    if (await onVote(item, ownVote)) pager.update(item.id, { ownVote });
  }

  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1.5 }}>
      {search && (
        <Button sx={{ justifySelf: 'start' }} onClick={onShowAll}>
          查看全部记录
        </Button>
      )}
      {items.map(item => (
        <FeedbackRecord key={item.id} item={item} sending={sending} onVote={value => vote(item, value)} />
      ))}
      {error ? (
        <Box role="alert" sx={{ ...centred, color: 'error.main' }}>
          {error} <Button onClick={pager.next}>重试加载</Button>
        </Box>
      ) : (
        <LoadMoreSentinel hasMore={hasMore} loading={loading} root={scroller} margin={120} onLoad={pager.next} />
      )}
      {!hasMore && <Box sx={centred}>{items.length > 0 ? '已显示全部反馈' : '还没有反馈记录。遇到问题或有新想法，都可以告诉我们。'}</Box>}
    </Box>
  );
}

/**
 * The resolution and the vote buttons appear only for the status "resolved". Which button looks
 * pressed follows item.ownVote, so a failed vote leaves the earlier choice showing.
 */
function FeedbackRecord({ item, sending, onVote }: { item: FeedbackItem; sending: boolean; onVote(vote: FeedbackVote): void }) {
  return (
    <Box
      component="article"
      data-selectable=""
      sx={{ display: 'grid', gap: 1, p: 2, border: `1px solid ${uiColors.border}`, borderRadius: panelRadius }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', fontWeight: 600 }}>
        {item.source === 'error' ? '自动记录的问题' : item.categoryLabel || categoryLabels.label(item.category)}
        <ToneChip table={statuses} code={item.status} />
      </Box>
      <Box sx={text}>{item.description || item.title}</Box>
      {item.images?.length > 0 && (
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
          {item.images.map(({ id }) => (
            <FeedbackImageThumbnail key={id} id={id} />
          ))}
        </Box>
      )}
      <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>{formatLocalDateTime(item.firstSeenAt)}</Box>
      {item.status === 'resolved' && (
        <>
          <Divider />
          <b>优化说明</b>
          <Box sx={text}>{item.resolution}</Box>
          <Box sx={{ display: 'flex', gap: 1 }}>
            {votes.map(([value, label]) => (
              <Button
                key={value}
                variant={item.ownVote === value ? 'contained' : 'outlined'}
                aria-pressed={item.ownVote === value}
                disabled={sending}
                onClick={() => onVote(value)}
              >
                {label}
              </Button>
            ))}
          </Box>
        </>
      )}
    </Box>
  );
}

/** Screenshots need the sign-in token, so each is fetched and shown from an object URL. */
function FeedbackImageThumbnail({ id }: { id: string }) {
  // Raising the attempt reruns the effect. The new object carries neither url nor failed, so the
  // tile falls back to its loading text and is disabled until this attempt ends. After that a
  // click enlarges a loaded picture or retries a failed one.
  const [load, setLoad] = useState<{ attempt: number; url?: string; failed?: boolean }>({ attempt: 1 });
  const [enlarged, setEnlarged] = useState(false);
  const { attempt, url, failed } = load;
  useEffect(() => {
    const control = new AbortController();
    // Shared between the answer and the cleanup, because the state captured by this effect run
    // predates the URL.
    let local = '';
    // The abort is checked before the URL is created; an answer arriving after the cleanup would
    // otherwise create one that nothing revokes.
    feedbackApi.image(id, control.signal).then(
      content => control.signal.aborted || setLoad({ attempt, url: (local = URL.createObjectURL(content)) }),
      () => control.signal.aborted || setLoad({ attempt, failed: true }),
    );
    // Runs on unmount and before each new attempt. An object URL keeps its content in memory until
    // it is revoked.
    return () => {
      control.abort();
      URL.revokeObjectURL(local);
    };
  }, [id, attempt]);

  const close = () => setEnlarged(false);
  return (
    <>
      <ButtonBase
        disabled={!url && !failed}
        onClick={() => (url ? setEnlarged(true) : setLoad({ attempt: attempt + 1 }))}
        sx={{
          width: 104,
          height: 78,
          overflow: 'hidden',
          borderRadius: '6px',
          fontSize: fontSizes.caption,
          backgroundColor: uiColors.canvas,
        }}
      >
        {url ? (
          <Box component="img" src={url} alt="反馈截图，点击放大" sx={{ width: '100%', height: '100%', objectFit: 'cover' }} />
        ) : failed ? (
          '加载失败，重试'
        ) : (
          '加载图片…'
        )}
      </ButtonBase>
      {enlarged && (
        <OverlayFrame title="反馈截图" width={1100} onClose={close} footer={<Button onClick={close}>关闭</Button>}>
          <Box component="img" src={url} alt="反馈截图原图" sx={{ display: 'block', maxWidth: '100%', mx: 'auto' }} />
        </OverlayFrame>
      )}
    </>
  );
}
