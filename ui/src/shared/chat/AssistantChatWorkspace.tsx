/*
 * Puts the session list, the header and the message thread of one chat together, either side by
 * side or as a narrow panel with the list in a drawer. The chat's store holds the sessions, the
 * viewed id and the readiness; this component reads them through selectors and keeps only the
 * drawer's state itself. Opening a session goes through `viewSession`, and the other parts follow
 * from the changed store. A hosting page reaches the same store through the `ref` handle, even
 * before the chat is ready.
 */
import { type ReactNode, type Ref, useCallback, useImperativeHandle, useRef, useState } from 'react';
import type { AssistantClientContext, SkillRef } from '../../api/chat';
import { AddIcon, Box, CloseIcon, fontSizes, IconButton, ListIcon, LoadingBlock, MoreIcon, Tooltip, uiColors } from '../../kit';
import { WorkspaceHead, workspaceMetrics } from '../workspace/WorkspaceHead';
import { ChatThread } from './ChatThread';
import { CollapsePanelIcon } from './icons';
import { type RenderRunCard, RunCardContext } from './messages/MessageRow';
import { SessionList, titleOf } from './sessions/SessionList';
import { useSessionMenu } from './sessions/useSessionMenu';
import type { Chat } from './store/chatState';
import { reloadMessages } from './store/replies';
import { sendChatMessage } from './store/sending';
import { viewSession } from './store/sessions';
import { type ChatHost, useChat, useChatState } from './useChat';

/** What the hosting page can ask of its chat, also while that is still starting. */
export interface ChatHandle {
  /** Sends a message for the user and resolves when its reply has ended. `context` carries the message's cards. */
  send(text: string, options?: { context?: AssistantClientContext; skills?: SkillRef[]; newSession?: boolean }): Promise<void>;
  /**
   * Goes to the store at once; unlike `send`, it does not wait until the chat is ready.
   */
  openSession(sessionId: string): void;
  /** Reads the open session's latest messages again. */
  reload(): void;
}

interface AssistantChatWorkspaceProps extends ChatHost {
  ref?: Ref<ChatHandle>;
  /** A narrow panel, with the sessions in a drawer. */
  compact?: boolean;
  /**
   * Used in the compact layout only, and without it the collapse button is left out.
   */
  onCollapse?(): void;
  renderRunCard?: RenderRunCard;
  onBrowserSkillExecute?(skill: SkillRef): void;
}

/** The chat with the assistant: the page of its section, or the panel beside the browser. */
export function AssistantChatWorkspace({
  ref,
  compact = false,
  onCollapse,
  renderRunCard,
  onBrowserSkillExecute,
  ...host
}: AssistantChatWorkspaceProps) {
  const chat = useChat(host);
  const ready = useChatState(chat, state => state.ready);
  // Undefined while no session is viewed, as in a new conversation. The full layout then has no
  // thread header, and the compact one shows 梧宝 with its session menu button disabled.
  const viewed = useChatState(chat, state => chat.sessionOf(state.viewedId));
  // An empty list proves first use only once all session pages are loaded; before that, the layout
  // would jump when sessions arrive. First use hides the sidebar and centres the thread.
  const firstUse = useChatState(
    chat,
    state => !compact && !state.viewedId && state.sessions.length === 0 && state.sessionPages === 'complete',
  );
  const [drawerOpen, setDrawerOpen] = useState(false);
  const input = useRef<HTMLTextAreaElement>(null);
  const { openMenu, overlays } = useSessionMenu(chat);
  // Runs before the loading return below, so the page has its handle while the chat is still
  // starting.
  useImperativeHandle(ref, () => createHandle(chat), [chat]);
  // Shared by the session list and the new session button. Closing the drawer here means that
  // either choice reveals the thread.
  const open = useCallback(
    (sessionId: string) => {
      viewSession(chat, sessionId);
      setDrawerOpen(false);
    },
    [chat],
  );
  // Has to stay below all hooks, because their number may not change once the chat becomes ready.
  if (!ready) return <LoadingBlock height="100%" label="正在加载梧宝" />;

  const closeDrawer = () => setDrawerOpen(false);
  function startNewSession() {
    // An empty id stands for a conversation that does not exist yet.
    open('');
    // After the next render, because an open question hides the composer until then.
    requestAnimationFrame(() => input.current?.focus());
  }
  // Built once for two places: the sidebar of the full layout and the drawer. In the drawer it
  // also needs a button to close it.
  const sessionPanel = (
    <>
      <WorkspaceHead data-chat-session-header="" title={compact ? '会话' : '梧宝'}>
        <HeaderButton label="新建会话" icon={<AddIcon />} onClick={startNewSession} />
        {compact && <HeaderButton label="关闭" icon={<CloseIcon />} onClick={closeDrawer} />}
      </WorkspaceHead>
      <SessionList chat={chat} onOpen={open} onMenu={openMenu} />
    </>
  );
  const panelMarkers = { 'data-chat-session-panel': '', 'data-chat-card': 'sessions' };
  // A group of five adds '（5）' to its title. A count that is missing or zero adds nothing.
  const memberCount = viewed?.isGroup && viewed.memberCount ? `（${viewed.memberCount}）` : '';

  return (
    <Box data-chat-workspace="" data-chat-layout={compact ? 'compact' : 'full'} sx={workspaceLook}>
      {!compact && !firstUse && (
        <Box data-chat-sidebar="" {...panelMarkers} sx={panelLook}>
          {sessionPanel}
        </Box>
      )}
      <Box
        data-chat-thread=""
        data-chat-card="conversation"
        sx={{ ...columnLook, flex: 1, justifyContent: firstUse ? 'center' : undefined }}
      >
        {(compact || viewed) && (
          <WorkspaceHead data-chat-header="" title={viewed ? titleOf(viewed) + memberCount : '梧宝'}>
            {compact && (
              <HeaderButton label="会话列表" icon={<ListIcon />} pressed={drawerOpen} onClick={() => setDrawerOpen(!drawerOpen)} />
            )}
            <HeaderButton label="会话操作" icon={<MoreIcon />} onClick={viewed && (button => openMenu(viewed, button))} />
            {compact && onCollapse && <HeaderButton label="收起面板" icon={<CollapsePanelIcon />} onClick={() => onCollapse()} />}
          </WorkspaceHead>
        )}
        <RunCardContext value={renderRunCard}>
          <ChatThread {...{ chat, compact, firstUse, input, onBrowserSkillExecute }} shown={host.shown !== false} />
        </RunCardContext>
      </Box>
      {drawerOpen && (
        <>
          <Box onClick={closeDrawer} sx={{ position: 'absolute', inset: 0, zIndex: 3, backgroundColor: 'rgba(15, 23, 42, 0.3)' }} />
          <Box data-chat-compact-drawer="" {...panelMarkers} sx={{ ...panelLook, ...drawerLook }}>
            {sessionPanel}
          </Box>
        </>
      )}
      {overlays}
    </Box>
  );
}

/**
 * Wraps the store in the calls offered to the hosting page. It depends on nothing but `chat`, so
 * the handle stays the same across renders until the chat itself changes.
 */
function createHandle(chat: Chat): ChatHandle {
  // Resolves when the store reports readiness. There is no time limit, so a chat that never
  // becomes ready leaves `send` pending.
  const whenReady = () =>
    new Promise<void>(done => {
      // A chat that is ready already must resolve here, or the message would wait for some later
      // change in the store.
      if (chat.get().ready) return done();
      const unsubscribe = chat.subscribe(() => {
        // Other state changes may come before readiness; the subscription stays until that one
        // arrives and is then removed.
        if (!chat.get().ready) return;
        unsubscribe();
        done();
      });
    });
  return {
    // `newSession` is taken out and the rest, `context` and `skills`, passes on with the text. The
    // default `{}` allows a call without options.
    async send(text, { newSession, ...message } = {}) {
      await whenReady();
      // The empty id and undefined differ: '' asks for a new session, while undefined names none
      // and leaves the choice to `sendChatMessage`.
      await sendChatMessage(chat, { text, ...message, sessionId: newSession ? '' : undefined });
    },
    openSession: sessionId => viewSession(chat, sessionId),
    // Does nothing while no session is viewed. `void` drops the promise, so the caller cannot wait
    // for the reload.
    reload: () => void (chat.get().viewedId && reloadMessages(chat, chat.get().viewedId)),
  };
}

/** Disabled without `onClick`. */
function HeaderButton({
  label,
  icon,
  pressed,
  onClick,
}: {
  label: string;
  icon: ReactNode;
  pressed?: boolean;
  /**
   * Receives the button element, which `openMenu` is given along with the session.
   */
  onClick?(button: HTMLElement): void;
}) {
  // A disabled button fires no pointer events, so the span gives the tooltip something to listen
  // on. `describeChild` keeps `aria-label` as the button's name.
  return (
    <Tooltip title={label} describeChild>
      <span>
        <IconButton
          size="small"
          aria-label={label}
          aria-pressed={pressed}
          color={pressed ? 'primary' : 'default'}
          disabled={!onClick}
          onClick={event => onClick?.(event.currentTarget)}
          sx={{ '& svg': { fontSize: 20 } }}
        >
          {icon}
        </IconButton>
      </span>
    </Tooltip>
  );
}

const border = `1px solid ${uiColors.border}`;
/**
 * The zero minimums let a column shrink below the size of its content, so that long lists and
 * texts stay inside the workspace.
 */
const columnLook = { display: 'flex', flexDirection: 'column', minWidth: 0, minHeight: 0, backgroundColor: uiColors.surface } as const;
/**
 * The relative position anchors the drawer and its backdrop, and the hidden overflow clips the
 * drawer while it slides in from the left.
 */
const workspaceLook = {
  position: 'relative',
  display: 'flex',
  flex: 1,
  height: '100%',
  minWidth: 0,
  overflow: 'hidden',
  fontSize: fontSizes.body,
} as const;
const panelLook = { ...columnLook, flexShrink: 0, width: workspaceMetrics.sidebarWidth, borderRight: border } as const;
/**
 * Spread after `panelLook`, so its position takes the panel out of the row. The backdrop has the
 * same `zIndex`, and the drawer covers it by coming later in the markup. The 85% limit leaves a
 * strip of backdrop to click on.
 */
const drawerLook = {
  position: 'absolute',
  inset: '0 auto 0 0',
  zIndex: 3,
  maxWidth: '85%',
  animation: 'chat-drawer-in 160ms ease-out',
  '@keyframes chat-drawer-in': { from: { translate: '-100%' } },
} as const;
