import type { WebContents } from 'electron';

/** How many tasks work on each page. */
const tasks = new WeakMap<WebContents, number>();
const listeners = new WeakMap<WebContents, () => void>();

export const isTaskPage = (page: WebContents) => Boolean(tasks.get(page));

/** Calls `onChange` when a task begins or ends to work on the page. */
export const watchTasks = (page: WebContents, onChange: () => void) => void listeners.set(page, onChange);

/**
 * Follows a task from page to page. The page that it works on is drawn at the usual speed, also while the user looks elsewhere: an invisible one
 * gets one frame a second, in which animations take many times as long.
 */
export function createTaskPage() {
  let current: WebContents | undefined;
  function change(page: WebContents, by: 1 | -1) {
    tasks.set(page, (tasks.get(page) ?? 0) + by);
    listeners.get(page)?.();
  }
  return {
    /** Without a page, the task is over. */
    follow(page?: WebContents | null) {
      if (page === current) return;
      if (current) change(current, -1);
      current = page ?? undefined;
      if (current) change(current, 1);
    },
  };
}
