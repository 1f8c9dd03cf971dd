/*
 * Supplies a sample session and its two messages, a question and the answer to it. They belong
 * together through the shared session id, and their times count back from the moment of the call,
 * so the conversation is always two days old when it is created.
 */
import { company } from '../../company';
import type { ServerKit } from '../../kit';
import type { StoredMessage, StoredSession } from './projects';

const sessionId = 'store-inspection-first';
const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();
const twoDays = 2 * 24 * 60;

/** The conversation in which the company's owner had 门店巡检 built. */
export function seededSessions(kit: ServerKit): StoredSession[] {
  const owner = company(kit).members.find(({ role }) => role === 'owner');
  // Its time is that of the answer, 2880 - 6 = 2874 minutes ago.
  const session = {
    id: sessionId,
    projectId: 'store-inspection',
    title: '巡店清单与打分',
    updatedAt: minutesAgo(twoDays - 6),
    hasUnread: false,
  };
  // Without an owner there is nobody to give the session to, so none is made.
  return owner ? [{ ...session, userId: owner.userId }] : [];
}

export function seededMessages(): StoredMessage[] {
  // The answer refers to the question by this id, in `key` and in `sourceExecutionId`.
  const id = `${sessionId}-question`;
  const processSteps = ['分析需求与应用', '写入文件', '运行命令'].map((label, at) => ({
    id: `step-${at}`,
    kind: at === 0 ? 'thinking' : 'tool',
    runText: `正在${label}`,
    doneText: label,
    status: 'done',
  }));
  const common = { sessionId, status: 'completed' } as const;
  return [
    {
      ...common,
      id,
      role: 'user',
      content: '做一个巡店应用：按清单打分，不合格的项目要拍照，并指派给店长整改。',
      metadata: {},
      createdAt: minutesAgo(twoDays),
    },
    {
      ...common,
      id: `${sessionId}-answer`,
      key: id,
      role: 'assistant',
      content:
        '巡店应用已经做好：\n\n- **巡店清单**：陈列、卫生、茶叶储存三类，逐项打分\n- **拍照留证**：不合格的项目必须附照片\n- **整改跟踪**：指派给店长，完成后复查\n\n构建已通过，可以打开预览查看。',
      metadata: { sourceExecutionId: id, executionStatus: 'completed', contentFormat: 'final_answer_v2', processSteps },
      createdAt: minutesAgo(twoDays - 6),
    },
  ];
}
