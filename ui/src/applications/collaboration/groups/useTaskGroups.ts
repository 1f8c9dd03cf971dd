/*
 * Keeps the paged list of task groups in step with what the user does to it. Saved, removed and
 * reordered groups are written into the loaded items directly instead of fetching the list again,
 * and the owner is told about creations and removals after the list has changed.
 */
import { type CollaborationGroup, collaborationApi } from '../../../api';
import { moveKey, sentenceOf, toast, useReread } from '../../../kit';
import { mergeById, usePagedList } from '../usePagedList';

/** The loaded groups in the user's order. */
export function useTaskGroups({ onCreated, onRemoved }: { onCreated(id: string): void; onRemoved(id: string): void }) {
  const list = usePagedList({
    key: 'groups',
    async fetchPage(page) {
      const answer = await collaborationApi.groups(page, 20);
      return { ...answer, items: answer.groups };
    },
    failure: '加载任务分组失败',
  });
  const { items, setItems } = list;
  // Ties a reload of this list to the shared 'collaboration-counts' key.
  useReread('collaboration-counts', list.reload);

  return {
    ...list,
    /** The new order is shown immediately and reverted if the server rejects it. */
    async moveGroup(draggedId: string, targetId: string) {
      // Both ids must belong to loaded groups; an unknown id, or a drop onto the group itself,
      // changes nothing and sends nothing.
      const [dragged, target] = [draggedId, targetId].map(id => items.find(group => group.id === id));
      if (!dragged || !target || dragged === target) return;
      const moved = moveKey(items, dragged, target, 'there');
      setItems(moved);
      try {
        await collaborationApi.reorderGroups(moved.map(group => group.id));
      } catch (error) {
        // items still holds the order from before the move. Groups that have left the list during
        // the request are filtered out so the rollback cannot bring them back, and the current
        // list is merged in so that newer entries are not lost.
        setItems(now =>
          mergeById(
            items.filter(group => now.some(({ id }) => id === group.id)),
            now,
          ),
        );
        toast.error(sentenceOf(error, '分组排序保存失败'));
      }
    },
    showSaved(group: CollaborationGroup, isNew: boolean) {
      setItems(now => mergeById(now, [group]));
      if (isNew) onCreated(group.id);
    },
    showRemoved(id: string) {
      list.remove(id);
      onRemoved(id);
    },
  };
}
export type TaskGroups = ReturnType<typeof useTaskGroups>;
