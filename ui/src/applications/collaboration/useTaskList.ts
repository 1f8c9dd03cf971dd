/*
 * Loads root tasks page by page through `usePagedList` and adds sub-tasks of single parents to the
 * same flat array, where `parentTaskId` tells the levels apart. Each parent has its own paging
 * state in `childPaging`. When the root list is replaced, the expanded rows and these states are
 * discarded, and `generation` keeps late sub-task answers out of the new list. Task counts are
 * loaded separately.
 */
import { useCallback, useRef, useState } from 'react';
import { type CollaborationTask, collaborationApi, type TaskCounts, type TaskFilter, type TaskView } from '../../api';
import { readNextPage, readShownPages, sentenceOf, toast, useLatest, useLedger, useReread } from '../../kit';
import { type CollaborationPaging, emptyPaging, failedPaging, mergeById, pagingAfter, usePagedList } from './usePagedList';

export type ChildPagings = ReadonlyMap<string, CollaborationPaging>;
const pageSize = 20;

/** One flat list of the loaded root tasks and sub-tasks, which the table and the detail share. It loads only while it is `shown`. */
export function useTaskList(query: TaskFilter & TaskView, shown: boolean) {
  // Only records which rows are open. `toggle` doesn't fetch anything; the sub-tasks come from
  // `loadChildren`.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const [childPaging, setChildPaging] = useState<ChildPagings>(new Map());
  /** Incremented when the list is replaced, so that sub-tasks requested before that are ignored. */
  const generation = useRef(0);
  // Read at call time, so `fetchLevel` and `loadChildren` keep their identity when the query or
  // the paging changes.
  const latest = useLatest({ query, childPaging });

  const fetchLevel = useCallback(
    async (parentTaskId: string, page: number) => {
      const answer = await collaborationApi.list({ ...latest.current.query, parentTaskId, page, pageSize });
      return { ...answer, items: answer.tasks };
    },
    [latest],
  );
  /** Reads the loaded sub-tasks again. */
  async function withSubtasks(tasks: CollaborationTask[]): Promise<CollaborationTask[]> {
    const askedIn = generation.current;
    // Parents whose sub-tasks were never loaded are left out, so reading again doesn't make the
    // list grow by unopened branches.
    const parents = tasks.filter(({ id }) => latest.current.childPaging.get(id)?.loaded);
    // Parents of one level are read in parallel, but levels one after another, because the next
    // parents are known only from this answer.
    const answers = await Promise.all(
      parents.map(({ id }) => readShownPages(page => fetchLevel(id, page), latest.current.childPaging.get(id)!.page)),
    );
    if (askedIn === generation.current)
      setChildPaging(now => new Map([...now, ...parents.map(({ id }, index) => [id, pagingAfter(answers[index])] as const)]));
    const subtasks = answers.flatMap(({ items }) => items);
    // Recursion ends at a level without loaded sub-tasks. For a root A with loaded child B, which
    // has loaded child C, the result is A, B, C.
    return subtasks.length > 0 ? [...tasks, ...(await withSubtasks(subtasks))] : tasks;
  }
  const list = usePagedList({
    key: shown ? JSON.stringify(query) : undefined,
    fetchPage: page => fetchLevel('root', page),
    failure: '加载任务失败',
    withRelated: withSubtasks,
    onReplaced() {
      // Must change together with the cleared paging: an answer still on its way would otherwise
      // add sub-tasks to the new list and mark their parent as loaded.
      generation.current++;
      setExpanded(new Set());
      setChildPaging(new Map());
    },
  });
  const { setItems } = list;
  const latestItems = useLatest(list.items);
  // While hidden, a reload is skipped; showing the list changes its key from undefined, which
  // loads the first page anyway.
  useReread('collaboration-counts', () => shown && list.reload());

  const loadChildren = useCallback(
    async (id: string) => {
      const paging = latest.current.childPaging.get(id) ?? emptyPaging;
      // Prevents a second request for the same page and stops at the last one. A parent without an
      // entry passes, since `emptyPaging` is neither loading nor loaded.
      if (paging.loading || (paging.loaded && !paging.hasMore)) return;
      const askedIn = generation.current;
      const setPaging = (next: CollaborationPaging) => askedIn === generation.current && setChildPaging(now => new Map(now).set(id, next));
      setPaging({ ...paging, loading: true, failed: false });
      try {
        // An unopened parent has page 0 and so asks for page 1; after that answer, page 2 is next.
        const answer = await readNextPage(page => fetchLevel(id, page), paging.page + 1, latestItems.current);
        if (askedIn === generation.current) setItems(now => mergeById(now, answer.items));
        setPaging(pagingAfter(answer));
      } catch (error) {
        toast.error(sentenceOf(error, '加载子任务失败'));
        // Starts from the state before the request, so the page number hasn't advanced. If page 2
        // failed, the entry still says page 1 with `hasMore` true, and the next call asks for page
        // 2 again.
        setPaging(failedPaging(paging));
      }
    },
    [latest, latestItems, fetchLevel, setItems],
  );

  return {
    ...list,
    expanded,
    childPaging,
    loadChildren,
    toggle: useCallback(
      (id: string) => setExpanded(now => new Set(now.has(id) ? [...now].filter(other => other !== id) : [...now, id])),
      [],
    ),
    change: (id: string, changes: Partial<CollaborationTask>) =>
      setItems(now => now.map(task => (task.id === id ? { ...task, ...changes } : task))),
    /** A new task is shown at once, whatever the view and the filter. */
    add(task: CollaborationTask) {
      const withParentMarked = (other: CollaborationTask) => (other.id === task.parentTaskId ? { ...other, hasChildren: true } : other);
      // Adding N below P to the list P, X gives N, P, X, with P now marked as having children.
      // Filtering by id first prevents a duplicate when the task is already listed.
      setItems(now => [{ ...task, hasChildren: false }, ...now.filter(other => other.id !== task.id).map(withParentMarked)]);
    },
  };
}
export type TaskList = ReturnType<typeof useTaskList>;

const noCounts: TaskCounts = { all: 0, mine: 0, groups: {}, children: {} };

/** The task counts for a filter; saves on `collaboration-counts` reload them. A failure silently keeps the last counts. */
export function useTaskCounts(filter: TaskFilter): TaskCounts {
  // The ledger expects rows, but counts have none, so they travel in `extra` beside an empty
  // `items`.
  const load = async () => ({ items: [], extra: (await collaborationApi.counts(filter)).counts });
  return useLedger('collaboration-counts', load, filter, { failure: 'notice' }).extra ?? noCounts;
}
