import type { AssistantReplyState } from '../../../../../common/assistantReply';
import { newRequestKey } from '../../../api';
import type * as client from '../../../api/chat';
import type {
  AssistantClientContext,
  AssistantInteraction,
  AssistantMessage,
  AssistantPendingMessage,
  AssistantProfile,
  AssistantSession,
  SessionMember,
} from '../../../api/chat';
import { createStore } from '../../thread/createStore';
import type { Drafts } from './drafts';
import type { ChatNotices } from './notices';

/** A reply that this page streams or follows. Only events with its trace id are applied. */
interface LiveReply {
  traceId: string;
  reply: AssistantReplyState;
  /** The connection to a followed reply is down. */
  recovering?: boolean;
}

interface PerSession {
  /** The list that was last shown; it outlives switching between sessions. */
  messages: AssistantMessage[];
  live: LiveReply;
  stopping: boolean;
  interaction: AssistantInteraction;
  queue: AssistantPendingMessage[];
  /** A reply has ended, or a member has written, while another session was open. */
  unseen: boolean;
}

export type ChatState = { [Name in keyof PerSession]: Record<string, PerSession[Name] | undefined> } & {
  ready: boolean;
  assistant: AssistantProfile;
  sessions: AssistantSession[];
  /** `more`: the server has older sessions. */
  sessionPages: 'more' | 'loading' | 'failed' | 'complete';
  /** Empty for a new conversation. */
  viewedId: string;
  loadingMessages: boolean;
  /** Why the viewed session's messages couldn't be loaded. */
  loadError: string;
  /** `reached`: the last older page has just arrived. */
  history: 'more' | 'loading' | 'reached' | 'complete';
  /** The members of the viewed group. */
  members: SessionMember[];
  /** Whether they are still unknown. */
  loadingMembers: boolean;
  pinToken: number;
  /** A queued message is being claimed or guided. */
  claiming: boolean;
  /** The queued message whose text is being edited; it isn't sent until then. */
  editedId: string;
};

/** The chat's external dependencies. */
export interface ChatSurroundings {
  client: Pick<
    typeof client,
    'assistantApi' | 'streamAssistantMessage' | 'attachAssistantStream' | 'subscribeAssistantSession' | 'createAssistantTraceId'
  >;
  drafts: Drafts;
  notices: ChatNotices;
  toast: Record<'info' | 'error', (text: string) => void>;
  /** The server's error message, else the fallback. */
  sentenceOf(error: unknown, fallback: string): string;
  scene?: string;
  getPageContext?(): AssistantClientContext;
  /** False while the page is kept alive in the background. */
  isInView(): boolean;
  /** Where the hosting page remembers its session. */
  remembered?: { get(): string; set(sessionId: string): void };
  /** Message lists on this computer's disk. */
  cache?: {
    read(sessionId: string): Promise<AssistantMessage[] | undefined>;
    write(sessionId: string, messages: AssistantMessage[]): void;
    remove(sessionId: string): void;
  };
}

export const messagePageSize = 30;
const cachedMessages = 60;

/** The state of one chat workspace, which the functions of this folder work on. */
export function createChat(surroundings: ChatSurroundings) {
  const store = createStore<ChatState>({
    ready: false,
    assistant: { name: '梧宝', avatarUrl: '' },
    sessions: [],
    sessionPages: 'complete',
    viewedId: '',
    loadingMessages: false,
    loadError: '',
    history: 'complete',
    members: [],
    loadingMembers: true,
    pinToken: 0,
    claiming: false,
    editedId: '',
    messages: {},
    live: {},
    stopping: {},
    interaction: {},
    queue: {},
    unseen: {},
  });

  function put<Name extends keyof PerSession>(name: Name, sessionId: string, value: PerSession[Name] | undefined) {
    if (store.get()[name][sessionId] !== value) store.set({ [name]: { ...store.get()[name], [sessionId]: value } });
  }

  return {
    ...surroundings,
    ...store,
    put,
    api: surroundings.client.assistantApi,
    /** The streamed send of each session. */
    sends: new Map<string, AbortController>(),
    /** The function that stops following each session's reply. */
    followers: new Map<string, () => void>(),
    /** The local id of the user message that started a reply, until the server is known to have it. */
    unconfirmed: new Map<string, string>(),
    /** Replies that the server has reported as ended; a message page loaded earlier still lists them as running. */
    endedTraces: new Set<string>(),
    /** How often the server has answered `disconnected` for each reply. */
    disconnects: new Map<string, number>(),
    /** The queued messages that this page delivers: they are shown in the thread. */
    delivering: new Set<string>(),
    /** The texts that wait for a stop, a new session or the queue; they are still in the composer. */
    accepting: new Set<string>(),
    /** Aborted when the user leaves the viewed session. */
    visit: new AbortController(),
    /** The idempotency key of the next new session: a lost response must not leave an empty one behind. */
    newSessionKey: newRequestKey(),
    /** A session that this page has just made has nothing to load. */
    justCreatedId: '',
    followsBottom: true,
    /** Set once the workspace is unmounted; late responses are then ignored. */
    closed: false,

    report: (error: unknown, fallback: string) => surroundings.toast.error(surroundings.sentenceOf(error, fallback)),
    sessionOf: (sessionId: string) => store.get().sessions.find(({ id }) => id === sessionId),
    isCurrent: (sessionId: string, traceId: string) => store.get().live[sessionId]?.traceId === traceId,

    changeSession(sessionId: string, fields: Partial<AssistantSession>) {
      store.set({ sessions: store.get().sessions.map(session => (session.id === sessionId ? { ...session, ...fields } : session)) });
    },

    changeMessages(sessionId: string, change: (messages: AssistantMessage[]) => AssistantMessage[]) {
      const known = store.get().messages[sessionId];
      const messages = change(known ?? []);
      if (known?.length === messages.length && messages.every((message, index) => message === known[index])) return;
      put('messages', sessionId, messages);
      surroundings.cache?.write(sessionId, messages.slice(-cachedMessages));
    },
  };
}
export type Chat = ReturnType<typeof createChat>;

/** The server reports a reply that this page neither streams nor follows. */
export function isBusyOnServer({ live, messages, sessions }: ChatState, sessionId: string): boolean {
  if (live[sessionId]) return false;
  return (
    messages[sessionId]?.at(-1)?.metadata?.replyStatus === 'running' || sessions.some(({ id, replying }) => id === sessionId && replying)
  );
}

export const isBusy = (state: ChatState, sessionId: string) => Boolean(state.live[sessionId]) || isBusyOnServer(state, sessionId);
export const waitingMessages = (queue: AssistantPendingMessage[] = []) => queue.filter(({ status }) => status === 'pending');

/** Marks a session in the list until it is opened. */
export function markUnseen(chat: Chat, sessionId: string): void {
  if (chat.get().viewedId !== sessionId) chat.put('unseen', sessionId, true);
}

export function changeMetadata(chat: Chat, sessionId: string, messageId: string, fields: AssistantMessage['metadata']) {
  chat.changeMessages(sessionId, messages =>
    messages.map(message => (message.id === messageId ? { ...message, metadata: { ...message.metadata, ...fields } } : message)),
  );
}
