/*
 * Runs a script conversation between the server and the dialog. Opening restores the transcript;
 * if the server is still writing, polling waits for the answer, and if a new conversation has no
 * reply yet, the first one is requested. Each streamed reply is shown while it arrives and joins
 * the transcript when the stream closes, which may also mark the script as ready. Confirming turns
 * the final script into a video task and hands that to the caller. One busy flag spans restoring,
 * waiting, streaming and confirming.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { enterpriseApi, streamVideoConversation } from '../../../api';
import type { VideoConversationEvent, VideoCreationConversation, VideoGenerationTask, VideoScriptMessage } from '../../../api/creation';
import { sentenceOf, toast, useSave, useStream, useTaskPolling } from '../../../kit';
import { hashFnv1aBase36 } from '../../../shared/thread';
import { requestFrom } from '../videoRecords';
import { awaitedReply, emptyReply, withEvent } from './scriptReply';

interface Transcript {
  conversation?: VideoCreationConversation;
  messages: VideoScriptMessage[];
  /** The message that carries the confirm button. */
  readyId?: string;
}

type Restored = Awaited<ReturnType<typeof enterpriseApi.getVideoCreationConversation>>;

/** One conversation about a script, from restoring it to the task that is made of it. */
export function useScriptConversation(conversationId: string, onCreated: (task: VideoGenerationTask) => void) {
  const [transcript, setTranscript] = useState<Transcript>({ messages: [] });
  const [reply, setReply] = useState(emptyReply);
  const [error, setError] = useState('');
  const [restoring, setRestoring] = useState(true);
  /** The server is still writing a reply that was requested before this dialog was opened. */
  const [awaiting, setAwaiting] = useState(false);

  async function readReply(
    message: { content: string; retry: boolean },
    onEvent: (event: VideoConversationEvent) => void,
    signal: AbortSignal,
  ) {
    // The events are folded twice: into this local copy, whose text is needed when the stream
    // closes, and through the stream's callback into the state that is drawn. The state can't be
    // read back here, since this call only sees the values of the render it began in.
    let streamed = emptyReply;
    setError('');
    setReply(streamed);
    const follow = (event: VideoConversationEvent) => {
      streamed = withEvent(streamed, event);
      onEvent(event);
    };
    // Only a retry asks the server first. If the user's last text never arrived there, it is sent
    // as a new message in place of the retry.
    const missing = message.retry && (await missingText(conversationId, transcript.messages));
    const closing = await streamVideoConversation(conversationId, missing ? { content: missing } : message, follow, signal);
    // The streamed text is passed along as the last resort, for a closing event that carries no
    // text itself.
    setTranscript(known => withReply(known, closing, streamed.content));
  }
  const stream = useStream(readReply, event => setReply(known => withEvent(known, event)), '脚本生成失败，请重试');
  const confirmation = useSave(
    [],
    async (held: Transcript, call) => {
      const conversation = await finishedScript(conversationId, held);
      // Without a final script this ends in a notice, and no task is requested.
      if (!conversation) return void toast.info('脚本尚未准备完成，请稍后重试');
      const request = { ...requestFrom(conversation, conversation.finalPrompt!), creationConversationId: conversation.id };
      // The request key is named after the script, so confirming the same script again uses the
      // same name.
      const { task } = await enterpriseApi.createVideoGenerationTask(request, call.requestKey.named(keyOf(conversation)));
      onCreated(task);
    },
    { report: 'caller', failure: '创建视频任务失败' },
  );
  const busy = restoring || awaiting || stream.running || confirmation.busy;

  async function streamScriptReply(content: string, retry = false) {
    const outcome = await stream.run({ content, retry });
    if (!outcome.ok) setError(outcome.error);
  }

  function takeOver({ conversation, messages = [], replying }: Restored) {
    // Starts or ends the polling, which depends on this flag.
    setAwaiting(replying);
    const lastReply = messages.findLast(({ role }) => role === 'assistant');
    setTranscript({ conversation, messages, readyId: conversation.status === 'prompt_ready' ? lastReply?.id : undefined });
    // A conversation without any reply, and with none being written, was just begun or lost its
    // first request, so the opening reply is requested with an empty text.
    if (conversation.status === 'chatting' && !lastReply && !replying) void streamScriptReply('');
  }
  async function readAwaited(signal: AbortSignal) {
    if (!awaiting) return [];
    const answer = await enterpriseApi.getVideoCreationConversation(conversationId);
    // An answer that comes after the polling was stopped must not overwrite a newer transcript.
    signal.throwIfAborted();
    // Until the reply is finished the transcript stays as it is; then the whole answer replaces it
    // and the waiting ends.
    if (!answer.replying) takeOver(answer);
    return [{ id: conversationId, replying: answer.replying }];
  }
  useTaskPolling(readAwaited, {
    resetKey: `${conversationId} ${awaiting}`,
    everyMs: 2500,
    isActive: ({ replying }) => replying,
    failureText: false,
  });

  // Lets the effect below call the current function without depending on it; as a dependency it
  // would restore the conversation after every render.
  const restore = useEffectEvent(takeOver);
  useEffect(() => {
    // Set to false on closing or on a change of conversation, so a late answer changes no state.
    let isOpen = true;
    enterpriseApi
      .getVideoCreationConversation(conversationId)
      .then(answer => isOpen && restore(answer))
      .catch(cause => isOpen && setError(sentenceOf(cause, '无法恢复创作会话')))
      .finally(() => isOpen && setRestoring(false));
    return () => {
      isOpen = false;
    };
  }, [conversationId]);

  function send(content: string) {
    // The local id only serves until the transcript is read from the server again.
    const message = { id: `local-${Date.now()}`, role: 'user' as const, content, createdAt: new Date().toISOString() };
    // A new message outdates the finished script: its final prompt is emptied, and the ready id is
    // left out, so the confirm button goes until a reply brings one again.
    setTranscript(({ conversation, messages }) => ({
      conversation: conversation && { ...conversation, status: 'chatting', finalPrompt: '' },
      messages: [...messages, message],
    }));
    void streamScriptReply(content);
  }

  async function confirmScript() {
    // Keeps a second click, or one during a running reply, from starting another confirmation.
    if (busy) return;
    const outcome = await confirmation.run(transcript);
    if (!outcome.ok) setError(outcome.error);
  }

  return {
    ...transcript,
    arriving: stream.running ? reply : awaiting ? awaitedReply : undefined,
    error,
    busy,
    /** A dialog that only waits for the server can be closed. */
    closable: restoring || awaiting || !busy,
    restoring,
    send,
    confirmScript,
    retry: () => streamScriptReply('', true),
    toggleReasoning: () => setReply(known => ({ ...known, reasoningCollapsed: !known.reasoningCollapsed })),
  };
}
export type ScriptConversation = ReturnType<typeof useScriptConversation>;

/**
 * Appends the finished reply. Its text is the server's message, else the final prompt, else what
 * was streamed; an empty string falls through to the next as well.
 */
function withReply({ conversation, messages }: Transcript, closing: VideoConversationEvent, streamed: string): Transcript {
  const finalPrompt = typeof closing.finalPrompt === 'string' ? closing.finalPrompt : '';
  const { id = `stream-${Date.now()}`, content, createdAt } = closing.assistantMessage ?? {};
  const all = [...messages, { id, role: 'assistant' as const, content: content || finalPrompt || streamed, createdAt }];
  // With neither the ready mark nor a final prompt the script is still in discussion, and no
  // message carries the confirm button.
  if (closing.promptReady !== true && !finalPrompt) return { conversation, messages: all };
  // When the event only marks the script as ready, the prompt already held is kept; if that is
  // empty too, confirming asks the server for it.
  const ready = conversation && { ...conversation, status: 'prompt_ready' as const, finalPrompt: finalPrompt || conversation.finalPrompt };
  return { conversation: ready, messages: all, readyId: id };
}

/** The user's last text, if the server doesn't hold it because its request failed: the script would be written without it. */
async function missingText(id: string, shown: VideoScriptMessage[]): Promise<string | undefined> {
  const last = shown.at(-1);
  if (last?.role !== 'user') return;
  const { messages = [] } = await enterpriseApi.getVideoCreationConversation(id);
  // Counts equal texts instead of looking for one, because a user may send the same words twice:
  // shown twice but stored once gives 1 < 2, so the last one is missing.
  const timesIn = (texts: VideoScriptMessage[]) => texts.filter(({ role, content }) => role === 'user' && content === last.content).length;
  return timesIn(messages) < timesIn(shown) ? last.content : undefined;
}

/** Returns nothing while the server has no final script. */
async function finishedScript(id: string, { conversation: held }: Transcript): Promise<VideoCreationConversation | undefined> {
  // The server is asked only when the held conversation has no final prompt.
  const conversation = held?.finalPrompt ? held : (await enterpriseApi.getVideoCreationConversation(id)).conversation;
  return conversation.finalPrompt ? conversation : undefined;
}

/** Derived from the script, so that a server that honours keys charges it once, even if the draft is resumed another day. */
const keyOf = ({ id, finalPrompt = '' }: VideoCreationConversation) => `script-${hashFnv1aBase36(id)}-${hashFnv1aBase36(finalPrompt)}`;
