/*
 * Renders the scrolling list of sessions from the chat's state, with a sentinel at its end that
 * loads further pages. Each row subscribes to the few facts about its own session that it shows,
 * and combines them with what the session object itself carries. Rows don't act on the chat: a
 * click hands the session's id to `onOpen`, and the menu button hands the session and its own
 * element to `onMenu`, so that a menu can be anchored there.
 */
import { memo, useRef } from 'react';
import type { AssistantSession } from '../../../api/chat';
import {
  Box,
  ButtonBase,
  brandColor,
  formatChineseDateTime,
  IconButton,
  LoadMoreSentinel,
  MoreIcon,
  oneLine,
  panelRadius,
  listItemTextTokens as rowText,
  Spinner,
  semanticTones,
  uiColors,
  useCachedUrls,
  workspaceTokens,
} from '../../../kit';
import { PinIcon } from '../icons';
import type { Chat } from '../store/chatState';
import { loadMoreSessions } from '../store/sessions';
import { useChatState } from '../useChat';
import { SessionAvatar } from './SessionAvatar';

/**
 * `||` gives an empty title the placeholder too, not just a missing one. The session menu uses
 * this for its confirmation texts.
 */
export const titleOf = (session: AssistantSession) => session.title || '未命名会话';

interface SessionListProps {
  chat: Chat;
  onOpen(sessionId: string): void;
  onMenu(session: AssistantSession, anchor: HTMLElement): void;
}

export function SessionList(props: SessionListProps) {
  const { chat } = props;
  const sessions = useChatState(chat, state => state.sessions);
  // No sessions means an empty list only at `complete`. In the other states the sentinel shows
  // what is going on, so the "no sessions yet" hint doesn't appear while a page is still loading.
  const pages = useChatState(chat, state => state.sessionPages);
  // The list scrolls inside this box and not with the page, so the sentinel is given the box as
  // its root.
  const box = useRef<HTMLDivElement>(null);
  return (
    <Box ref={box} sx={{ flex: 1, minHeight: 0, overflowY: 'auto', p: 1 }}>
      {sessions.length === 0 && pages === 'complete' && (
        <Box sx={{ py: 6, textAlign: 'center', fontSize: 13, color: uiColors.subtle }}>还没有会话，点击右上角新建</Box>
      )}
      {sessions.map(session => (
        <SessionRow key={session.id} session={session} {...props} />
      ))}
      <LoadMoreSentinel
        root={box}
        hasMore={pages !== 'complete'}
        loading={pages === 'loading'}
        failed={pages === 'failed'}
        onLoad={() => void loadMoreSessions(chat)}
      />
    </Box>
  );
}

/**
 * `memo` helps only while the props keep their identity: `changeSession` replaces just the changed
 * session's object, and `openMenu` of `useSessionMenu` is stable. A new function for `onOpen` or
 * `onMenu` on each render would make every row render again with the list.
 */
const SessionRow = memo(function SessionRow({ chat, session, onOpen, onMenu }: SessionListProps & { session: AssistantSession }) {
  const { id, isPinned, memberAvatars = [], unreadCount, updatedAt, createdAt } = session;
  // The selector compares inside, so its result changes only for the row that is left and the row
  // that is opened.
  const viewed = useChatState(chat, state => state.viewedId === id);
  // Either source is enough: `live` holds replies that this page streams or follows, while
  // `session.replying` also covers the others.
  const replying = useChatState(chat, state => state.live[id] !== undefined) || session.replying;
  // Joins this page's own mark with the count in the session; a count of 0 or none adds nothing.
  // The badge is still held back while a reply runs or the session is open.
  const unseen = useChatState(chat, state => state.unseen[id]) || Boolean(unreadCount);
  const cachedUrls = useCachedUrls(memberAvatars);
  return (
    <Box data-chat-session-row="" data-selected={viewed ? 'true' : undefined} sx={rowLook}>
      <ButtonBase
        aria-current={viewed}
        onClick={() => onOpen(id)}
        sx={{ flex: 1, gap: 1.25, minWidth: 0, p: 1, pr: 0, font: 'inherit', textAlign: 'left' }}
      >
        <SessionAvatar session={session} avatars={memberAvatars.map(url => cachedUrls[url] ?? url)} />
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Box sx={lineLook}>
            {isPinned && <PinIcon titleAccess="已置顶" sx={{ fontSize: 14, color: brandColor.main }} />}
            <Box sx={{ ...oneLine, fontSize: rowText.title, fontWeight: viewed ? rowText.selectedWeight : rowText.weight }}>
              {titleOf(session)}
            </Box>
          </Box>
          <Box sx={{ ...lineLook, gap: 1, fontSize: rowText.meta, color: uiColors.subtle }}>
            <Box sx={oneLine}>{formatChineseDateTime(updatedAt ?? createdAt)}</Box>
            {replying && (
              <Box sx={{ ...lineLook, flexShrink: 0, color: brandColor.hover }}>
                <Spinner placement="inline" aria-hidden />
                回复中
              </Box>
            )}
            {!replying && !viewed && unseen && <Box sx={badgeLook}>新消息</Box>}
          </Box>
        </Box>
      </ButtonBase>
      <IconButton
        size="small"
        aria-haspopup="menu"
        aria-label={`会话操作：${titleOf(session)}`}
        onClick={event => onMenu(session, event.currentTarget)}
      >
        <MoreIcon fontSize="small" />
      </IconButton>
    </Box>
  );
});

const lineLook = { display: 'flex', alignItems: 'center', gap: 0.5 } as const;
const badgeLook = {
  flexShrink: 0,
  px: 0.75,
  fontSize: 11,
  borderRadius: 2,
  color: uiColors.surface,
  backgroundColor: semanticTones.error.main,
} as const;
const rowLook = {
  display: 'flex',
  alignItems: 'center',
  mb: 0.25,
  pr: 0.5,
  borderRadius: panelRadius,
  '&:hover': { backgroundColor: uiColors.canvas },
  '&[data-selected]': { backgroundColor: workspaceTokens.navActiveBg },
} as const;
