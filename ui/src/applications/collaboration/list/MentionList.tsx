/*
 * Finds members for an "@" mention and shows them in a popup under the text field. The hook owns
 * the search, the paging and the highlighted position; the list component draws that state and
 * reports a pick. Keyboard focus stays in the text field, whose owner calls move for the arrow
 * keys and reads highlighted for Enter. Scrolling and arrow movement both request further pages
 * through the same loadMore.
 */
import { type UIEvent, useEffect, useRef, useState } from 'react';
import { enterpriseApi } from '../../../api';
import { Box, Button, cleanTokens, MemberAvatar, Spinner, useDebounced } from '../../../kit';
import { caption, card, row } from '../look';
import { usePagedList } from '../usePagedList';

export interface Candidate {
  id: string;
  displayName: string;
  avatarUrl: string;
}

export const mentionListId = 'quick-create-mention-list';
/**
 * The text field refers to the highlighted option by this id, so both sides must build it here.
 */
export const mentionOptionId = ({ id }: Candidate) => `quick-create-mention-${id}`;

/**
 * Inactive members are dropped after the page arrives, so a page of 20 may yield fewer items, or
 * none, while hasMore is still true. Without pagination in the answer, the requested page counts
 * as the last.
 */
async function findMembers(search: string, page: number) {
  const { members, pagination } = await enterpriseApi.listMembers({ page, pageSize: 20, search });
  const items = members
    .filter(member => member.status === 'active')
    .map(({ userId, displayName, avatarUrl }) => ({ id: userId, displayName, avatarUrl }));
  return { items, page: pagination?.page ?? page, hasMore: pagination?.hasMore === true };
}

/** The members that match the mention being typed. Results of an earlier `query` are never offered. */
export function useMentionCandidates(query: string | undefined, selected: Candidate[]) {
  // True once the debounced value has caught up with the typed one. Until then the list key is
  // undefined, so no search is started for each keystroke.
  const settled = useDebounced(query, 180) === query;
  const list = usePagedList({ key: settled ? query : undefined, fetchPage: page => findMembers(query ?? '', page) });
  const [highlight, setHighlight] = useState({ query, index: 0 });
  // Setting state during render restarts at the first candidate before anything is drawn with the
  // old position.
  if (highlight.query !== query) setHighlight({ query, index: 0 });
  const searching = !settled || list.replacing;
  const isOffered = query !== undefined && !searching && list.paging.loaded;
  // Members who are already selected are left out, so positions count the remaining candidates
  // rather than the loaded items.
  const candidates = isOffered ? list.items.filter(({ id }) => !selected.some(member => member.id === id)) : [];
  const highlightAt = (index: number) => setHighlight({ query, index });

  return {
    candidates,
    highlighted: candidates[highlight.index] as Candidate | undefined,
    paging: searching ? { ...list.paging, loading: true, failed: false } : list.paging,
    loadMore: list.loadMore,
    highlightAt,
    // The position stops at both ends instead of wrapping. Moving down to one of the last two
    // candidates asks for more: with 20 candidates, going from 17 to 18 does so.
    move(step: 1 | -1) {
      if (candidates.length === 0) return;
      const index = Math.min(candidates.length - 1, Math.max(0, highlight.index + step));
      highlightAt(index);
      if (step === 1 && index >= candidates.length - 2) list.loadMore();
    },
  };
}

export function MentionList({ mentions, onPick }: { mentions: ReturnType<typeof useMentionCandidates>; onPick(member: Candidate): void }) {
  const { candidates, highlighted, paging, loadMore } = mentions;
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // 'nearest' scrolls just far enough to reveal the option and does nothing if it is already
    // visible.
    if (highlighted) box.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' });
  }, [highlighted]);

  function loadNearBottom({ currentTarget: { scrollTop, scrollHeight, clientHeight } }: UIEvent) {
    // Loads when at most 24 pixels remain below: with a height of 1000 and a view of 284, from
    // scrollTop 692 on. A failed page is not retried by scrolling; that takes the button.
    if (scrollTop > 0 && scrollHeight - clientHeight > 1 && scrollHeight - scrollTop - clientHeight <= 24 && !paging.failed) loadMore();
  }
  // Loading outranks failure, and both outrank the texts about results. With candidates shown and
  // more pages left, the result is false, which leaves the status box empty and therefore hidden.
  function stateLine() {
    if (paging.loading) return [<Spinner key="spinner" placement="inline" />, '加载成员中'];
    if (paging.failed) return <Button onClick={loadMore}>加载失败，点击重试</Button>;
    return candidates.length === 0 ? '没有匹配的成员' : !paging.hasMore && '已加载全部成员';
  }

  // Preventing the default of mousedown keeps the focus in the text field while an option is
  // clicked.
  return (
    <Box
      ref={box}
      onScroll={loadNearBottom}
      onMouseDown={event => event.preventDefault()}
      sx={{
        ...card,
        position: 'absolute',
        top: 'calc(100% + 4px)',
        left: 32,
        zIndex: 5,
        width: 276,
        maxHeight: 284,
        p: 0.5,
        overflowY: 'auto',
        boxShadow: cleanTokens.shadow.floating,
      }}
    >
      <div id={mentionListId} role="listbox" aria-label="选择任务成员">
        {candidates.map((member, index) => (
          <Box
            key={member.id}
            id={mentionOptionId(member)}
            role="option"
            aria-selected={member === highlighted}
            onMouseMove={() => member !== highlighted && mentions.highlightAt(index)}
            onClick={() => onPick(member)}
            sx={{
              ...row,
              px: 1,
              py: 0.5,
              borderRadius: 1,
              cursor: 'pointer',
              '&[aria-selected="true"]': { backgroundColor: cleanTokens.color.brandSoft },
            }}
          >
            <MemberAvatar size={28} name={member.displayName} url={member.avatarUrl} />
            <div>
              {member.displayName}
              <Box sx={caption}>添加为负责人/协作者</Box>
            </div>
          </Box>
        ))}
      </div>
      <Box role="status" sx={{ ...row, ...caption, justifyContent: 'center', py: 0.75, '&:empty': { display: 'none' } }}>
        {stateLine()}
      </Box>
    </Box>
  );
}
