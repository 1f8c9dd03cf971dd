/*
 * Joins the stored messages, the live reply and the composer into one scrolling conversation. The
 * outer component ties the scroll position to a conversation id and builds the context for the
 * rows, and the thread turns messages into list entries with a key, a version and a size estimate.
 * Stored entries are memoised, and the live reply is added after them from a separate store, so
 * progress events don't rebuild the rows above. Actions in the rows travel back through the
 * context to the store, and scrolling near the top loads older messages.
 */
import { useCallback, useMemo, useState, useSyncExternalStore } from 'react';
import type { CodeProject, CodeSessionMessage } from '../../../api';
import { Box, CenteredLoading, fontSizes, uiColors } from '../../../kit';
import { MediaPreviewDialog, type PreviewMedia } from '../../../shared/media/MediaPreviewDialog';
import {
  type ConversationEntry,
  ConversationHistoryStatus,
  ConversationList,
  ScrollJumpButton,
  threadColumn,
  useThreadScroll,
} from '../../../shared/thread';
import { heading } from '../looks';
import { orderCodeMessages } from '../model/messageOrder';
import { loadOlderMessages, loadProcessDetails } from '../store/messages';
import { setAutoContinue } from '../store/projects';
import { continueCodeReply } from '../store/sending';
import { useReplying, useWorkspace, useWorkspaceState } from '../useWorkspace';
import { CodeMessage, LiveReply, type RowContext } from './CodeMessage';
import { ComposerDock } from './ComposerDock';

/** The messages of the selected session, with the composer below them. */
export function Conversation({ project, shown }: { project: CodeProject; shown: boolean }) {
  const ws = useWorkspace();
  const sessionId = useWorkspaceState(state => state.sessionId);
  const pinToken = useWorkspaceState(state => state.pinToken);
  // Follows the end of the list only, so loading older messages at the top leaves it unchanged.
  const tailKey = useWorkspaceState(state => state.messages.at(-1)?.id ?? '');
  const [preview, setPreview] = useState<PreviewMedia>();
  // A new session has no id yet, so the project's id stands in and each project's empty
  // conversation gets its own identity.
  const conversationId = `code:${sessionId || project.id}`;
  const scroll = useThreadScroll({ conversationId, tailKey, pinToken, shown, onNearTop: () => void loadOlderMessages(ws) });
  const context = useRowContext(project, scroll.isUserScrolling, setPreview);
  return (
    <>
      <Thread projectId={project.id} sessionId={sessionId} context={context} listProps={scroll.listProps} />
      <Box sx={{ ...threadColumn, position: 'relative', flexShrink: 0, pb: 2 }}>
        <ScrollJumpButton kind={scroll.jumpKind} onClick={scroll.jumpToBottom} />
        <ComposerDock projectId={project.id} sessionId={sessionId} />
      </Box>
      <MediaPreviewDialog media={preview} onClose={() => setPreview(undefined)} />
    </>
  );
}

function useRowContext({ id, localPath }: CodeProject, isUserScrolling: boolean, onPreview: (media: PreviewMedia) => void): RowContext {
  const ws = useWorkspace();
  const continuesItself = useWorkspaceState(state => state.autoContinue.includes(id));
  const onImageClick = useCallback((url: string, displayUrl: string) => onPreview({ type: 'image', url, displayUrl }), [onPreview]);
  // The identity matters: the thread's memoised entries and the memoised rows both depend on it,
  // so each dependency listed here renders all the rows again when it changes.
  return useMemo(() => {
    const onContinue = (replyId: string) => void continueCodeReply(ws, replyId);
    // The setting is switched on before the reply continues, so it already holds for the run that
    // starts here.
    function enableAutoContinue(replyId: string) {
      setAutoContinue(ws, id, true);
      onContinue(replyId);
    }
    return {
      projectRoot: localPath,
      isUserScrolling,
      onPreview,
      onImageClick,
      onContinue,
      onEnableAutoContinue: continuesItself ? undefined : enableAutoContinue,
      onRequestProcessDetails: message => loadProcessDetails(ws, message),
    };
  }, [ws, id, localPath, isUserScrolling, continuesItself, onPreview, onImageClick]);
}

interface ThreadProps {
  projectId: string;
  sessionId: string;
  context: RowContext;
  listProps: ReturnType<typeof useThreadScroll>['listProps'];
}

/** The only component that renders again for each batch of progress events. */
function Thread({ projectId, sessionId, context, listProps }: ThreadProps) {
  const ws = useWorkspace();
  const messages = useWorkspaceState(state => state.messages);
  const continued = useWorkspaceState(state => state.continued);
  const history = useWorkspaceState(state => state.history);
  const replying = useReplying(sessionId);
  const { reply, sessionId: liveSessionId } = useSyncExternalStore(ws.live.subscribe, ws.live.get);
  // None of the dependencies changes with a progress event, so a long conversation isn't ordered
  // and mapped again while text streams in.
  const stored = useMemo(() => messageEntries(messages, continued, replying, context), [messages, continued, replying, context]);

  // A copy, because the pushes below would otherwise change the memoised array and add one more
  // live row on each render.
  const entries = [...stored];
  // The live store holds one reply together with its session. Without the comparison, switching
  // sessions during a reply would show it in the wrong conversation.
  if (liveSessionId === sessionId && reply.status === 'running') {
    // Grows with the stream: 120 characters and 3 steps give "120:3:running", and the next
    // character changes it.
    const version = `${reply.content.length}:${reply.processSteps.length}:${reply.status}`;
    entries.push({ key: 'live-reply', version, estimateSize: 220, render: () => <LiveReply reply={reply} context={context} /> });
  }
  // Checked after the live reply was added, so a first message being answered doesn't show the
  // invitation beside it. An empty list means an empty session only once the history has loaded.
  if (entries.length === 0) {
    const render = () => (history.loaded ? <Invitation /> : <CenteredLoading label="正在加载消息" minHeight={420} />);
    entries.push({ key: 'empty', version: projectId, estimateSize: 420, render });
  }
  // The end of the history is announced from 40 messages on: with 39 nothing is said, even if all
  // of them are loaded.
  const isComplete = history.current && !history.hasOlder && messages.length >= longHistory;
  const top = <ConversationHistoryStatus kind="code" loading={history.loadingOlder} complete={isComplete} />;
  return <ConversationList {...listProps} threadKind="code" entries={entries} topContent={top} />;
}

/** A shorter conversation obviously has no older pages. */
const longHistory = 40;

function messageEntries(
  messages: CodeSessionMessage[],
  continuedHere: string[],
  replying: boolean,
  context: RowContext,
): ConversationEntry[] {
  const ordered = orderCodeMessages(messages);
  // Combines the continuations started here with those recorded in the stored messages, so a reply
  // counts as continued before its successor is stored and also after a reload. Messages without
  // `continuationOf` add undefined, which matches no id.
  const continued = new Set([...continuedHere, ...ordered.map(({ metadata }) => metadata.continuationOf)]);
  // For the statuses completed, failed, completed, failed this is 2: the failure at 1 is
  // overtaken, the one at 3 is not. If all have failed it is -1 and none is overtaken.
  const lastNotFailed = ordered.findLastIndex(({ status }) => status !== 'failed');
  // A reply's size estimate grows with its length: 1000 characters give 140 + 120 = 260, and from
  // about 4,830 characters on it stays at 720. User messages are estimated at a flat 100.
  return ordered.map((message, at) => {
    const place = { isNewest: at === ordered.length - 1, continued: continued.has(message.id), isOvertaken: at < lastNotFailed };
    return {
      key: `message:${message.id}`,
      version: `${message.content.length}:${message.status}:${message.metadata.processDetailsDeferred ? 1 : 0}`,
      estimateSize: message.role === 'user' ? 100 : Math.min(720, 140 + message.content.length * 0.12),
      render: () => <CodeMessage message={message} context={context} replying={replying} {...place} />,
    };
  });
}

/**
 * The minimum height equals the size estimate of the placeholder entry and the height of the
 * loading view, so the list doesn't jump when one replaces the other.
 */
function Invitation() {
  return (
    <Box sx={{ display: 'grid', placeContent: 'center', gap: 1, minHeight: 420, textAlign: 'center' }}>
      <Box component="h2" sx={{ ...heading, fontSize: fontSizes.metric }}>
        描述要构建的应用
      </Box>
      <Box sx={{ maxWidth: 560, color: uiColors.subtle, textWrap: 'balance' }}>
        AI 会直接修改当前本地应用。应用需要提供 npm run dev，预览才能实时运行和热更新。
      </Box>
    </Box>
  );
}
