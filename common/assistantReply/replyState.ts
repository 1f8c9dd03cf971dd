/*
 * Builds the state of one assistant reply by folding stream events over it, one at a time and
 * without mutating the old state. `freshReply` gives the start, `applyAssistantStreamEvent`
 * computes each next state, and `replayStreamSnapshot` runs both over a stored event list.
 * `replyToSnapshotEvents` goes the other way and condenses a state into a few events that can be
 * replayed. Event order matters, because thoughts, reasoning and tool starts discard the answer
 * text collected before them.
 */
import type { AssistantMessage, AssistantStreamEvent, AssistantStreamSnapshot, ProcessStep } from '../api/chat';
import { addReasoningChunk, addThinkingStep, appendStep, closeOpenSteps, reasoningStep, toolStep } from './processSteps';

type ReplyStatus = 'idle' | 'running' | 'done' | 'aborted' | 'loop_limit' | 'error';

/** The state of one reply, built from the events received so far. */
export interface AssistantReplyState {
  status: ReplyStatus;
  /** The latest progress line. */
  thinking: string;
  reasoning: string;
  /** The text since the last thought or tool call; earlier text is not part of the answer. */
  content: string;
  tools: { id: string; name?: string; label?: string; done: boolean }[];
  processSteps: ProcessStep[];
  errorMessage?: string;
  /** The reply as stored by the server, if the stream included it. */
  serverMessage?: AssistantMessage;
}

export const freshReply = (thinking = ''): AssistantReplyState => ({
  status: 'running',
  thinking,
  reasoning: '',
  content: '',
  tools: [],
  processSteps: [],
});

/**
 * Not the same as a final status: `assistant_message` sets `done` without being listed here, while
 * `disconnected` is listed but leaves the state as it was.
 */
const terminalTypes = new Set(['done', 'aborted', 'loop_limit', 'timeout', 'error', 'disconnected']);
export const isTerminalEvent = (event: AssistantStreamEvent) => terminalTypes.has(event.type);

export function applyAssistantStreamEvent(state: AssistantReplyState, event: AssistantStreamEvent): AssistantReplyState {
  const steps = state.processSteps;
  switch (event.type) {
    case 'thinking':
      // An empty message clears the progress line, but the step still needs a visible text and
      // gets the fallback.
      return { ...state, content: '', thinking: event.message ?? '', processSteps: addThinkingStep(steps, event.message || '思考中') };
    case 'reasoning': {
      const text = event.text ?? '';
      // Reasoning accumulates over the whole reply, whereas the answer text restarts with each
      // chunk.
      return { ...state, content: '', reasoning: state.reasoning + text, processSteps: addReasoningChunk(steps, text) };
    }
    case 'delta':
      // With the events delta "A", tool_start, delta "B", the content ends as "B".
      return { ...state, content: state.content + (event.text ?? ''), processSteps: closeOpenSteps(steps) };
    case 'tool_start': {
      const { id, name, label } = event;
      // Dropping a step with the same id first keeps a repeated start from showing the tool twice.
      const others = steps.filter(step => step.id !== id);
      const processSteps = appendStep(others, { ...toolStep(id, label || name || '', 'running'), detail: '' });
      return { ...state, content: '', processSteps, tools: [...state.tools, { id, name, label, done: false }] };
    }
    case 'tool_done':
      // An unknown id changes no entry. The content is kept, so text that arrived while the tool
      // ran survives.
      return {
        ...state,
        processSteps: steps.map(step => (step.id === event.id ? { ...step, status: 'done' } : step)),
        tools: state.tools.map(tool => (tool.id === event.id ? { ...tool, done: true } : tool)),
      };
    case 'assistant_message': {
      const serverMessage = event.assistantMessage;
      return {
        ...state,
        status: 'done',
        content: serverMessage?.content || state.content,
        processSteps: closeOpenSteps(steps),
        serverMessage,
      };
    }
    case 'done':
      // The final text replaces the streamed text instead of being appended: "Hel" followed by
      // done with "Hello" gives "Hello". An empty one keeps what was streamed.
      return { ...state, status: 'done', content: event.text || state.content, processSteps: closeOpenSteps(steps) };
    case 'aborted':
      // A message stored by an earlier event survives when this one carries none.
      return { ...state, status: 'aborted', serverMessage: event.assistantMessage ?? state.serverMessage };
    case 'loop_limit':
      return { ...state, status: 'loop_limit', errorMessage: event.message };
    case 'timeout':
    case 'error':
      return { ...state, status: 'error', errorMessage: event.message, serverMessage: event.assistantMessage ?? state.serverMessage };
    default:
      // The same object is returned, so a comparison by reference sees no change.
      return state;
  }
}

export const replayStreamSnapshot = (snapshot: Pick<AssistantStreamSnapshot, 'events'>): AssistantReplyState =>
  snapshot.events.reduce(applyAssistantStreamEvent, freshReply());

/** Events that rebuild a state, for resuming a reply from what is on screen. */
export function replyToSnapshotEvents({ thinking, tools, reasoning, content }: AssistantReplyState): AssistantStreamEvent[] {
  const events: AssistantStreamEvent[] = [];
  if (thinking) events.push({ type: 'thinking', message: thinking });
  for (const { done, ...tool } of tools) {
    events.push({ type: 'tool_start', ...tool });
    if (done) events.push({ type: 'tool_done', ...tool });
  }
  if (reasoning) events.push({ type: 'reasoning', text: reasoning });
  // Must come last, since replaying any of the events above empties the content.
  if (content) events.push({ type: 'delta', text: content });
  return events.map(event => ({ ...event, seq: 0 }));
}

/** The steps to show or store for a reply. */
export function replyProcessSteps({ processSteps, tools, reasoning, status, content }: AssistantReplyState): ProcessStep[] {
  // Recorded steps win, as they keep the order of thoughts and tools; the rest rebuilds an
  // approximation for states without them.
  if (processSteps.length > 0) return processSteps;
  const steps = tools.map(
    (tool): ProcessStep => ({ ...toolStep(tool.id, tool.label || tool.name || '', tool.done ? 'done' : 'running'), detail: '' }),
  );
  if (!reasoning) return steps;
  // `every` is true for an empty list, so a running reply with only reasoning shows it as running.
  // One unfinished tool or any answer text makes it done.
  const stillReasoning = status === 'running' && !content && tools.every(tool => tool.done);
  return [...steps, reasoningStep('reasoning', reasoning, stillReasoning ? 'running' : 'done')];
}

const statusWords: [ReplyStatus, string[]][] = [
  ['running', ['pending', 'replying', 'running']],
  ['done', ['completed', 'complete', 'success', 'done']],
  ['aborted', ['stopped', 'cancelled', 'canceled', 'aborted']],
  ['loop_limit', ['loop-limit', 'loop_limit']],
  ['error', ['failed', 'failure', 'error']],
];

/** Converts the status string of a stored message or of the server to a reply status. */
export function normalizeReplyStatus(value: unknown, stopped = false): ReplyStatus {
  if (stopped) return 'aborted';
  // Null and undefined become an empty word, which matches nothing and gives `idle`; "CANCELED"
  // gives `aborted`.
  const word = String(value ?? '').toLowerCase();
  return statusWords.find(([, words]) => words.includes(word))?.[0] ?? 'idle';
}
