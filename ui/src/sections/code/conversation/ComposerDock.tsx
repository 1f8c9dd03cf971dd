/*
 * Stacks what the user can act on below the messages: notes about the session's state, the
 * assistant's question, the running sub-agents, the queue and the composer. The dock reads the run
 * of the given session and passes its parts to the panels, whose callbacks go back to store
 * functions. The composer works on a draft store of its own, addressed by a key derived from the
 * session, and subscribes to it separately so that typing doesn't go through the workspace state.
 * An input ref is shared between the dock and the composer, which lets the queue move the focus
 * there.
 */
import { type ClipboardEvent, type KeyboardEvent, type Ref, useRef, useState, useSyncExternalStore } from 'react';
import { missingFolderText } from '../../../../../common/codeTask';
import type { CodeProject } from '../../../api';
import { Box, Button, chooseFiles, filesFromTransfer, IconButton, isComposing, Spinner, Tooltip, useFileDrag } from '../../../kit';
import {
  AttachIcon,
  ConversationComposer,
  InteractionCard,
  PendingAttachmentStrip,
  PendingMessageQueue,
  useComposition,
} from '../../../shared/thread';
import { caption, column, row } from '../looks';
import { templateTaskOf } from '../model/assistantTasks';
import { orderCodeMessages } from '../model/messageOrder';
import { enabledPaths } from '../model/workspaces';
import { addComposerAttachments } from '../store/attachments';
import { draftKeyOf } from '../store/drafts';
import { toastFailure } from '../store/failures';
import { heldTexts } from '../store/heldMessages';
import { chooseProjectFolder } from '../store/otherWork';
import { deleteQueuedMessage, sendCodeMessage } from '../store/sending';
import { beginSession } from '../store/sessions';
import { editQueuedMessage, guideQueuedMessage, pauseSubagent, resolveCodeInteraction, stopCodeReply } from '../store/steering';
import { findSession, noRun, type SessionRef } from '../store/workspace';
import { useReplying, useWorkspace, useWorkspaceState } from '../useWorkspace';
import { SubagentPanel } from './SubagentPanel';

/** The composer and the panels above it: the assistant's question, its sub-agents and the queued messages. */
export function ComposerDock(session: SessionRef) {
  const ws = useWorkspace();
  const { sessionId } = session;
  const input = useRef<HTMLTextAreaElement>(null);
  // A session without a run falls back to `noRun`, so the panels below need no check for a missing
  // one.
  const {
    interaction,
    subagents,
    queue,
    stopping = false,
    restored,
    justFinished,
  } = useWorkspaceState(state => state.runs[sessionId] ?? noRun);
  const replying = useReplying(draftKeyOf(session));
  // The session list can say that a reply is running although none runs here. The banner needs
  // that contradiction on a restored run, and `justFinished` keeps it away when a reply has just
  // ended here and the list still has the old status.
  const isListedAsReplying = useWorkspaceState(state => findSession(state, session)?.replyStatus === 'replying');
  return (
    <Box sx={{ ...column, gap: 1 }}>
      {isListedAsReplying && restored && !replying && !justFinished && (
        <Box role="status" sx={{ ...row, ...caption }}>
          这个会话的回复还没有结束，可能正在你的另一台电脑上执行。
          <Button size="small" disabled={stopping} onClick={() => stopCodeReply(ws)}>
            停止回复
          </Button>
        </Box>
      )}
      <TemplateNote projectId={session.projectId} />
      <MissingFolderNote projectId={session.projectId} />
      {interaction && <InteractionCard interaction={interaction} onSubmit={answer => resolveCodeInteraction(ws, answer)} />}
      <SubagentPanel items={subagents} onCancel={id => void pauseSubagent(ws, id)} />
      <PendingMessageQueue
        items={queue.map(entry => ({ ...entry, held: entry.held && heldTexts[entry.held] }))}
        onGuide={id => void guideQueuedMessage(ws, id)}
        onEdit={id => {
          // The message is taken up for editing before the focus moves, so the user lands in the
          // composer with the edit already begun.
          editQueuedMessage(ws, id);
          input.current?.focus();
        }}
        onDelete={id => deleteQueuedMessage(ws, sessionId, id)}
      />
      <Composer draftKey={draftKeyOf(session)} replying={replying} stopping={stopping} inputRef={input} />
    </Box>
  );
}

/** The template's copy is not shown anywhere else, so the user could take it for the application. */
function TemplateNote({ projectId }: { projectId: string }) {
  const ws = useWorkspace();
  // Reduced to a boolean, so a new message that doesn't change the answer gives the same value.
  // The messages are ordered first, as in the thread.
  const isTemplate = useWorkspaceState(state => templateTaskOf(orderCodeMessages(state.messages)) !== undefined);
  if (!isTemplate) return null;
  return (
    <Box role="status" sx={{ ...row, ...caption }}>
      本会话正在整理模板副本，修改不会影响当前应用。
      <Button size="small" onClick={() => beginSession(ws, projectId)}>
        新建会话
      </Button>
    </Box>
  );
}

/** Offers another folder after a task or the preview has failed because the application's own is gone. */
function MissingFolderNote({ projectId }: { projectId: string }) {
  const ws = useWorkspace();
  // Id of the failed message for which the user has already chosen a folder. Empty means none so
  // far.
  const [answeredId, setAnsweredId] = useState('');
  // Gives the id of the failed message and not just a yes, so that an answer can be tied to that
  // one failure. Only the last message counts: once anything follows it, the failure no longer
  // asks for a folder.
  const failedId = useWorkspaceState(state => {
    const last = orderCodeMessages(state.messages).at(-1);
    return last?.status === 'failed' && last.content.includes(missingFolderText) ? last.id : '';
  });
  // Suppose message m1 fails and a folder is chosen: `answeredId` becomes m1 and the note goes,
  // though m1 is still last and failed. If m2 then fails the same way, the ids differ and the note
  // returns. A matching page error shows the note regardless of the answered id.
  const hasFailed = useWorkspaceState(state => state.error.includes(missingFolderText)) || (failedId !== '' && failedId !== answeredId);
  // With several folders, nobody knows which one is missing.
  const hasOneFolder = useWorkspaceState(state => enabledPaths(state.workspaces[projectId]).length === 1);
  const project = ws.projectOf(projectId);
  // Choosing a folder goes through the desktop bridge, so the note is left out where there is
  // none.
  if (!project || !ws.bridge || !hasFailed || !hasOneFolder) return null;
  // Takes the project as a parameter because TypeScript doesn't carry the check above into a
  // function declaration, where `project` could still be undefined.
  async function choose(of: CodeProject) {
    try {
      // Marks the failure as answered only when a folder was really chosen. After a falsy result
      // or an error the note stays and the user can try again.
      if (await chooseProjectFolder(ws, of)) setAnsweredId(failedId);
    } catch (error) {
      toastFailure(error, '无法选择文件夹');
    }
  }
  return (
    <Box role="status" sx={{ ...row, ...caption }}>
      找不到这个应用的文件夹，可能已被移动或删除。
      <Button size="small" onClick={() => choose(project)}>
        选择文件夹
      </Button>
    </Box>
  );
}

interface ComposerProps {
  draftKey: string;
  replying: boolean;
  stopping: boolean;
  inputRef: Ref<HTMLTextAreaElement>;
}

function Composer({ draftKey, replying, stopping, inputRef }: ComposerProps) {
  const ws = useWorkspace();
  // The subscription is what renders the composer again when a draft changes, as `drafts.of` below
  // is a plain read. The revision is passed on to the input together with the draft key.
  const { revision, uploadingTo } = useSyncExternalStore(ws.drafts.subscribe, ws.drafts.get);
  // True for an upload to any draft, not only the one shown, so attaching by button or dragging
  // and the send button wait for it in every session.
  const uploading = uploadingTo !== '';
  // The strip below shows the entries in this order, so the index it reports on removal is also
  // the index in the draft.
  const { text, attachments } = ws.drafts.of(draftKey);
  const box = useRef<HTMLDivElement>(null);
  const attach = (files: File[]) => void addComposerAttachments(ws, files);
  // Files can be dropped anywhere on the page, not just on the composer, except during an upload.
  const dragging = useFileDrag(box, 'page', !uploading, attach);

  function sendOnEnter(event: KeyboardEvent<HTMLTextAreaElement>) {
    // Shift+Enter keeps its normal effect of a new line. During composition, as with Chinese input
    // methods, Enter confirms the candidate and must not send a half-typed message.
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return;
    event.preventDefault();
    // Sends the value of the text field itself, which is what the user sees at the moment of the
    // key press.
    void sendCodeMessage(ws, event.currentTarget.value);
  }
  function attachPasted(event: ClipboardEvent) {
    const files = filesFromTransfer(event.clipboardData);
    // A paste without files is left to the browser, so text goes in as usual. One with files is
    // taken over completely, and any text that came along is not inserted.
    if (files.length === 0) return;
    event.preventDefault();
    attach(files);
  }
  const attachButton = (
    <Tooltip title="添加图片或文件" describeChild>
      <span>
        <IconButton
          aria-label="添加图片或文件"
          size="small"
          disabled={uploading}
          onClick={async () => attach(await chooseFiles({ multiple: true }))}
        >
          {uploading ? <Spinner placement="inline" aria-hidden /> : <AttachIcon fontSize="small" />}
        </IconButton>
      </span>
    </Tooltip>
  );
  return (
    <Box ref={box} {...useComposition(ws.drafts)}>
      <PendingAttachmentStrip
        attachments={attachments.map(({ attachment }) => attachment)}
        onRemove={index => ws.drafts.change(draftKey, { attachments: attachments.toSpliced(index, 1) })}
      />
      <ConversationComposer
        inputRef={inputRef}
        valueKey={draftKey}
        valueRevision={revision}
        value={text}
        placeholder="描述你想构建或修改的内容"
        minRows={2}
        running={replying}
        stopping={stopping}
        dragging={dragging}
        sendDisabled={uploading || (!text.trim() && attachments.length === 0)}
        leadingActions={attachButton}
        onChange={keptAlready}
        onValueChangeImmediate={typed => ws.drafts.change(draftKey, { text: typed })}
        onSend={typed => void sendCodeMessage(ws, typed)}
        onStop={() => void stopCodeReply(ws)}
        onKeyDown={sendOnEnter}
        onPaste={attachPasted}
      />
    </Box>
  );
}

/** The draft stores each keystroke immediately, so that sending or switching sessions never loses the last one. */
const keptAlready = () => {};
