/*
 * Joins the shared chat to the app around it. Requests for a place open a session, a pending first
 * question is sent into a new one, and running an automation leads to the browser section.
 */
import { useEffect, useRef } from 'react';
import { useAppRoot, usePlaceRequest } from '../../host/root';
import type { SectionProps } from '../../host/sections';
import { AssistantChatWorkspace, type ChatHandle } from '../../shared/chat';

/** The section 梧宝: the chat, the links that lead into its sessions, and a newcomer's first question. */
export default function ChatSection({ shown }: SectionProps) {
  const { open, initialSend, initialSendConsumed } = useAppRoot();
  const chat = useRef<ChatHandle>(null);
  const sentNonce = useRef<number>(undefined);

  usePlaceRequest('wubao', ({ sessionId }) => sessionId && chat.current?.openSession(sessionId));
  useEffect(() => {
    // The nonce is noted before sending, so an effect that runs again with the same question
    // doesn't send it twice. A new nonce lets the same text through.
    if (!initialSend || initialSend.nonce === sentNonce.current) return;
    sentNonce.current = initialSend.nonce;
    void chat.current?.send(initialSend.text, { newSession: true });
    initialSendConsumed();
  }, [initialSend, initialSendConsumed]);

  return (
    <AssistantChatWorkspace
      ref={chat}
      shown={shown}
      onBrowserSkillExecute={({ id, name }) => open({ section: 'browser', skillId: id, skillName: name })}
    />
  );
}
