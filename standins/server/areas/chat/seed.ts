/*
 * Turns scripted conversations into the sessions and messages that a company's chat starts with.
 * Times are counted back from the moment of the call, so the conversations look recent whenever
 * they are created. People are matched to accounts by display name, and the assistant's lines
 * become completed replies. The function only returns the data; the chat store puts it into the
 * records.
 */
import type { Company } from '../../company';
import type { StoredMessage, StoredSession } from './store';

type Line = [speaker: string, content: string];

const launchPlan = `新品「桂花乌龙」建议分三步上市：

| 阶段 | 时间 | 重点 |
| --- | --- | --- |
| 预热 | 上市前 7 天 | 西湖店、滨江店试饮，收集口味反馈 |
| 首发 | 上市当周 | 直播间首发礼盒，门店第二杯半价 |
| 复购 | 上市后 30 天 | 向试饮会员发放复购券 |

**需要先确认**：礼盒包材的到货时间，以及首批备货量。`;

/** A seeded scheduled task refers to this conversation too. */
export const launchConversation = {
  id: 'chat-autumn-launch',
  hoursAgo: 26,
  question: '帮我排一下新品桂花乌龙的上市节奏',
  answer: launchPlan,
};

const conversations: { id: string; title: string; hoursAgo: number; people: string[]; lines: Line[] }[] = [
  {
    id: launchConversation.id,
    title: '桂花乌龙上市节奏',
    hoursAgo: launchConversation.hoursAgo,
    people: ['林晓'],
    lines: [
      ['林晓', launchConversation.question],
      ['梧宝', launchConversation.answer],
    ],
  },
  {
    id: 'chat-gift-boxes',
    title: '礼盒备货讨论',
    hoursAgo: 3,
    people: ['林晓', '周远', '韩东升'],
    lines: [
      ['林晓', '礼盒首批备多少合适？'],
      ['周远', '去年同期卖了 3200 盒，今年直播场次更多，我估计 4000 盒。'],
      ['韩东升', '包材交期 12 天，本周五前定下来就来得及。'],
      ['林晓', '@梧宝 帮我们记一下结论'],
      ['梧宝', '- 首批备货 **4000 盒**\n- 包材交期 12 天，**本周五前**下单，由韩东升跟进'],
    ],
  },
];

/** The conversations that the company starts with, all of them read. */
export function seedChat({ accounts, teams }: Company): { session: StoredSession; messages: StoredMessage[] }[] {
  const idOf = (name: string) => accounts.find(account => account.displayName === name)?.id ?? '';
  return conversations.map(({ id, title, hoursAgo, people, lines }) => {
    const timeOf = (line: number) => new Date(Date.now() - hoursAgo * 3_600_000 + line * 60_000).toISOString();
    const messages = lines.map(([speaker, content], line): StoredMessage => {
      const written = { id: `${id}-${line}`, content, createdAt: timeOf(line) };
      if (speaker !== '梧宝') return { ...written, role: 'user', senderId: idOf(speaker), metadata: {} };
      // The trace id is derived from the conversation alone, so it identifies a reply only as long
      // as the assistant has a single line there.
      return { ...written, role: 'assistant', metadata: { traceId: `as-${id}`, replyStatus: 'completed' } };
    });
    const updatedAt = messages.at(-1)!.createdAt;
    // Reading up to the last message leaves nothing unread for any member.
    const members = people.map(name => ({ userId: idOf(name), readAt: updatedAt }));
    // The first person listed becomes the owner.
    const owned = { id, teamId: teams[0].id, ownerId: members[0].userId, members };
    return { messages, session: { ...owned, title, scene: '', isGroup: people.length > 1, createdAt: timeOf(0), updatedAt } };
  });
}
