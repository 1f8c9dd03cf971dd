import { useEffect, useState, useSyncExternalStore } from 'react';
import * as client from '../../api/chat';
import { qiwu } from '../../host/desktop';
import { addDesktopNotice } from '../../host/notices/store';
import { useAppRoot } from '../../host/root';
import { accountStorage, jsonStorage, sentenceOf, toast, useLatest } from '../../kit';
import { isAppWindowFocused } from './isAppWindowFocused';
import { type Chat, type ChatState, type ChatSurroundings, createChat } from './store/chatState';
import { createDrafts, type Draft } from './store/drafts';
import { createChatNotices } from './store/notices';
import { runChat } from './store/watching';

export interface ChatHost {
  /** Keeps this page's sessions apart from those of the main chat. */
  scene?: string;
  /** False while the page is kept alive in the background. */
  shown?: boolean;
  /** The page context sent to the assistant with every message. */
  getPageContext?(): client.AssistantClientContext;
  /** The page-storage key under which the open session is remembered. */
  sessionStorageKey?: string;
}

const notices = createChatNotices(addDesktopNotice, isAppWindowFocused);

/** The chat of the signed-in member, running while the component is mounted. */
export function useChat(host: ChatHost): Chat {
  const { session } = useAppRoot();
  const latest = useLatest(host);
  const [chat] = useState(() => {
    const { scene, sessionStorageKey: key } = host;
    const storage = accountStorage();
    const draftsKey = ['qiwu-chat-drafts', session.user.id, session.enterpriseId, scene ?? 'assistant'].join(':');
    // Another tab may have changed other drafts.
    const storedDrafts = () => jsonStorage.get<Record<string, Draft>>(draftsKey, {}) ?? {};
    return createChat({
      client,
      notices,
      toast,
      sentenceOf,
      scene,
      drafts: createDrafts(storedDrafts(), (key, draft) => jsonStorage.set(draftsKey, { ...storedDrafts(), [key]: draft })),
      cache: conversationCache(`${session.enterpriseId}:${session.user.id}`, scene ?? 'assistant'),
      remembered: key
        ? { get: () => String(storage.get(key, '')), set: id => void (id ? storage.set(key, id) : storage.remove(key)) }
        : undefined,
      getPageContext: () => ({ scene, ...latest.current.getPageContext?.() }),
      isInView: () => latest.current.shown !== false,
    });
  });
  useEffect(() => runChat(chat), [chat]);
  return chat;
}

/** One value of the chat's state; the component is rendered again only when that value changes. */
export const useChatState = <Value>(chat: Chat, select: (state: ChatState) => Value): Value =>
  useSyncExternalStore(chat.subscribe, () => select(chat.get()));

function conversationCache(scope: string, scene: string): ChatSurroundings['cache'] {
  const bridge = qiwu;
  const ignore = () => undefined; // the server has the messages too
  return (
    bridge && {
      read: sessionId =>
        bridge
          .conversationCacheRead({ scope, scene, sessionId })
          .then(cached => cached?.messages as client.AssistantMessage[] | undefined, ignore),
      write: (sessionId, messages) => void bridge.conversationCacheWrite({ scope, scene, sessionId, messages }).catch(ignore),
      remove: sessionId => void bridge.conversationCacheRemove({ scope, scene, sessionId }).catch(ignore),
    }
  );
}
