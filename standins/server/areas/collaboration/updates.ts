/*
 * Serves the updates and comments of a task, and the feedback below them. Comments are updates of
 * the type `comment` and share one list, so `post` creates both and `comments` filters them out
 * again. Text passes through `written`, which refuses blank content and stamps author and time. A
 * change is saved before members are notified.
 */
import { randomUUID } from 'node:crypto';
import { collaborationTable, type NewTaskUpdate } from '../../../../common/api/collaboration';
import { Refusal, type ServerKit } from '../../kit';
import { pageOf } from '../../paging';
import { openBoard, participantsOf } from './board';

type Call = { token: string; params: Record<string, string> };

export function serveTaskUpdates(kit: ServerKit): void {
  // Blank text is refused, but accepted text is stored as sent, without trimming.
  const written = (userId: string, content = '') => {
    if (!content.trim()) throw new Refusal(400, '请填写内容', 'FIELD_REQUIRED');
    return { id: randomUUID(), userId, content, createdAt: new Date().toISOString() };
  };

  function post(call: Call, { content, attachments = [], updateType = 'progress' }: Partial<NewTaskUpdate> = {}) {
    const board = openBoard(kit, call);
    // The type decides the permission. `createUpdate` passes the request body on, so a comment can
    // arrive by that route too and is then held to `canComment`.
    const task = board.find(call.params.id, { needs: updateType === 'comment' ? 'canComment' : 'canProgress' });
    const update = { ...written(board.user.id, content), attachments, updateType, feedbacks: [] };
    // Newest first; `updates` and `comments` rely on this order and do not sort.
    task.updates.unshift(update);
    kit.records.save();
    // A completion summary sends no notice; completing the task does.
    if (updateType !== 'completion_summary')
      board.notifyMembers(participantsOf(task), updateType === 'comment' ? '评论了任务' : '更新了任务进展', task);
    return update;
  }

  function findUpdate(call: Call) {
    const board = openBoard(kit, call);
    const task = board.find(call.params.id);
    // Searched within the given task alone, so an update id that belongs to another task ends in
    // the 404 below.
    const update = task.updates.find(entry => entry.id === call.params.updateId);
    if (!update) throw new Refusal(404, '任务动态不存在', 'NOT_FOUND');
    return { board, task, update };
  }

  kit.serve(collaborationTable, {
    updates(call) {
      const { updates } = openBoard(kit, call).find(call.params.id);
      // The list is copied before reversing, because `reverse` works in place and would turn the
      // stored order round.
      const { items, page, pagination } = pageOf(call.filters.order === 'asc' ? [...updates].reverse() : updates, call, 10);
      return { updates: items, page, hasMore: pagination.hasMore };
    },
    createUpdate: call => ({ update: post(call, call.body) }),
    comments: call => ({
      comments: openBoard(kit, call)
        .find(call.params.id)
        .updates.filter(update => update.updateType === 'comment'),
    }),
    // Takes just the content from the body, so attachments sent with a comment are dropped.
    comment: call => ({ comment: post(call, { content: call.body?.content, updateType: 'comment' }) }),

    createUpdateFeedback(call) {
      const { board, task, update } = findUpdate(call);
      const feedback = written(board.user.id, call.body?.content);
      // Feedback is appended and so reads oldest first, unlike the updates themselves.
      update.feedbacks.push(feedback);
      kit.records.save();
      // The update's author is told, provided they still take part in the task.
      board.notifyMembers(
        [update.userId].filter(userId => participantsOf(task).includes(userId)),
        '评论了你的任务动态',
        task,
      );
      return { feedback };
    },
    deleteUpdateFeedback(call) {
      const { board, task, update } = findUpdate(call);
      const feedback = update.feedbacks.find(entry => entry.id === call.params.feedbackId);
      // Feedback by others can be removed by those who may view the history. If the id is not
      // found, nothing is refused or removed, so repeating a deletion succeeds.
      if (feedback && feedback.userId !== board.user.id && !board.permissionsOf(task).canViewHistory)
        throw new Refusal(403, '只能删除自己的评论', 'FORBIDDEN');
      update.feedbacks = update.feedbacks.filter(entry => entry !== feedback);
      kit.records.save();
      return {};
    },
  });
}
