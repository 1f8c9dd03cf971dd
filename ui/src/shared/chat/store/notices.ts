/*
 * Builds the notices for chat events and hands them to the `addDesktopNotice` callback. An event
 * first passes its key through one shared set of seen keys, under a prefix for its kind; then its
 * texts are shortened and `post` adds the session that the notice points to. A reply or group
 * message that is being viewed in a focused window raises nothing, except for a failed reply.
 */
import type { NewNotice } from '../../../host/notices/store';
import { cleanMessageMarkup } from '../../thread/markdown/messageMarkup';
import { summaryLine } from '../../thread/markdown/summaryLine';

interface ChatEvent {
  /** An event is announced once, however often it is reported under this key. */
  key: string;
  sessionId: string;
}

interface ReplyEvent extends ChatEvent {
  sessionTitle?: string;
  assistantName: string;
  status: 'completed' | 'stopped' | 'failed';
  content?: string;
  errorMessage?: string;
  viewing: boolean;
}

interface GroupMessageEvent extends ChatEvent {
  groupTitle?: string;
  senderName?: string;
  content?: string;
  mentioned: boolean;
  viewing: boolean;
}

const noticeSeenKeyLimit = 500;

/**
 * Spreading into an array counts code points, so a surrogate pair is never cut in half. The
 * ellipsis comes on top of `limit`: 70 letters become 60 and the mark.
 */
function truncateNoticeText(text: string | undefined, limit = 60): string {
  const letters = [...(text ?? '').replace(/\s+/g, ' ').trim()];
  return letters.slice(0, limit).join('') + (letters.length > limit ? '…' : '');
}

/** Decides which finished replies and which group messages raise a notice. */
export function createChatNotices(addDesktopNotice: (notice: NewNotice) => void, isAppWindowFocused: () => boolean) {
  const seenKeys = new Set<string>();

  function markNoticeKeySeen(key: string): boolean {
    if (seenKeys.has(key)) return false;
    // Keeps the set bounded: the 501st new key empties it and becomes its first entry.
    if (seenKeys.size >= noticeSeenKeyLimit) seenKeys.clear();
    seenKeys.add(key);
    return true;
  }
  const post = ({ sessionId }: ChatEvent, title: string, body: string, system: boolean) =>
    addDesktopNotice({ title, body, type: 'message', system, target: { section: 'wubao', sessionId } });
  const groupName = (title?: string) => truncateNoticeText(title, 16) || '群聊';

  return {
    notifyAssistantReply(event: ReplyEvent): void {
      if (event.status === 'stopped' || !markNoticeKeySeen(`reply:${event.key}`)) return;
      const viewed = event.viewing && isAppWindowFocused();
      const failed = event.status === 'failed';
      if (viewed && !failed) return;
      const text = failed
        ? truncateNoticeText(event.errorMessage) || '请打开会话查看详情'
        : truncateNoticeText(summaryLine(cleanMessageMarkup(event.content))) || '点击查看回复';
      const body = [truncateNoticeText(event.sessionTitle, 16), text].filter(Boolean).join(' · ');
      // Only a failure gets here while viewed, and it is then posted with `system` false.
      post(event, failed ? 'AI 回复失败' : `${event.assistantName} 回复完成`, body, !viewed);
    },

    notifyGroupMessage(event: GroupMessageEvent): void {
      // The key is recorded even if the message is on screen, so a later report of it stays silent
      // after the window has lost focus.
      if (!markNoticeKeySeen(`group:${event.key}`) || (event.viewing && isAppWindowFocused())) return;
      const body = `${event.senderName || '群成员'}：${truncateNoticeText(event.content) || '[新消息]'}`;
      post(event, groupName(event.groupTitle) + (event.mentioned ? ' · 有人@你' : ''), body, event.mentioned);
    },

    notifyGroupUnread(event: ChatEvent & { groupTitle?: string; count: number }): void {
      if (markNoticeKeySeen(`unread:${event.key}`)) post(event, groupName(event.groupTitle), `有 ${event.count} 条新消息`, false);
    },
  };
}
export type ChatNotices = ReturnType<typeof createChatNotices>;
