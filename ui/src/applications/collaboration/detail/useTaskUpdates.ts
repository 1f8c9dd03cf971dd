/*
 * Loads a task's updates page by page and keeps the list in step with what the user posts,
 * comments or deletes. The save functions wait for the server and then apply its answer to the
 * loaded list, so a failed call leaves the list as it was. `onProgress` passes a new progress
 * entry on to the caller.
 */
import { type CollaborationTask, collaborationApi, type NewTaskUpdate, type TaskUpdate, type TaskUpdateFeedback } from '../../../api';
import { useReread, useSave } from '../../../kit';
import { mergeById, usePagedList } from '../usePagedList';

export type OnProgress = (progress: NonNullable<CollaborationTask['latestProgress']>) => void;

/** The updates of one task, newest first, and the functions that post to them. A retry after a lost response posts only once. */
export function useTaskUpdates(task: CollaborationTask, currentUserId: string, onProgress: OnProgress) {
  const list = usePagedList({
    key: task.id,
    async fetchPage(page) {
      const answer = await collaborationApi.updates(task.id, page, 10, 'desc');
      return { ...answer, items: answer.updates };
    },
    failure: '加载任务进展失败',
  });
  useReread('collaboration-counts', list.reload);
  // Replaces just the matching update with a copy; the others keep their identity. An id that
  // isn't loaded changes nothing.
  const changeFeedbacks = (updateId: string, change: (feedbacks: TaskUpdateFeedback[]) => TaskUpdateFeedback[]) =>
    list.setItems(now => now.map(update => (update.id === updateId ? { ...update, feedbacks: change(update.feedbacks ?? []) } : update)));

  const post = useSave(
    'collaboration-counts',
    async ({ content, attachments }: Omit<NewTaskUpdate, 'updateType'>, call) => {
      // The type follows from the permission, not from the caller: whoever can't report progress
      // posts a comment.
      const updateType = task.permissions.canProgress ? 'progress' : 'comment';
      const { update } = await collaborationApi.createUpdate(
        task.id,
        { content: content || '上传了附件', attachments, updateType },
        call.requestKey,
      );
      list.setItems(now => mergeById([update], now));
      // Goes by the type the server returned. The author falls back to the current user when the
      // answer has none.
      if (update.updateType === 'progress') onProgress({ ...update, userId: update.userId || currentUserId });
    },
    { failure: '发送失败' },
  );
  // `idOf` tracks a running save by update id, which is what the comment field looks up in
  // `busyIds`. `deleteComment` goes by the comment's own id instead.
  const comment = useSave(
    'collaboration-counts',
    async ({ updateId, content }: { updateId: string; content: string }, call) => {
      const { feedback } = await collaborationApi.createUpdateFeedback(task.id, updateId, content, call.requestKey);
      changeFeedbacks(updateId, feedbacks => mergeById(feedbacks, [feedback]));
    },
    { idOf: ({ updateId }) => updateId, failure: '评论失败' },
  );
  const deleteComment = useSave(
    'task-updates',
    async ({ updateId, feedbackId }: { updateId: string; feedbackId: string }) => {
      await collaborationApi.deleteUpdateFeedback(task.id, updateId, feedbackId);
      changeFeedbacks(updateId, feedbacks => feedbacks.filter(({ id }) => id !== feedbackId));
    },
    { idOf: ({ feedbackId }) => feedbackId, failure: '删除评论失败' },
  );

  // Positive when `other` is later, which puts `one` after it. The copy below is needed because
  // `sort` reorders its array in place.
  const newestFirst = (one: TaskUpdate, other: TaskUpdate) => Date.parse(other.createdAt) - Date.parse(one.createdAt);
  return { ...list, items: [...list.items].sort(newestFirst), post, comment, deleteComment };
}
export type TaskUpdates = ReturnType<typeof useTaskUpdates>;
