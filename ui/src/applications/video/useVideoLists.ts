/*
 * Loads the video catalogue together with the first page of tasks, then extends or refreshes that
 * list. The catalogue goes to the caller through a callback, while the list stays here with its
 * scope and page number. Requests may overlap, so a counter records the state of the list: a
 * further page or a refresh notes the number when it starts and is dropped if the number has
 * changed by the time it answers.
 */
import { useRef, useState } from 'react';
import { enterpriseApi } from '../../api';
import type { RecordsScope, VideoGenerationTask, VideoGenerationTemplate, VideoModelOption, VideoScenario } from '../../api/creation';
import { sentenceOf, toast, useOncePerRequest } from '../../kit';

type VideoRecordsMode = 'tasks' | 'gallery';

export interface VideoCatalogue {
  templates: VideoGenerationTemplate[];
  models: VideoModelOption[];
  defaultModelId?: string;
  scenario: VideoScenario;
}

interface TaskList {
  scope: RecordsScope;
  tasks: VideoGenerationTask[];
  page: number;
  hasMore: boolean;
}

async function readTasks(scope: RecordsScope, page: number, view: VideoRecordsMode): Promise<TaskList> {
  const { tasks = [], hasMore = false } = await enterpriseApi.listVideoGenerationTasksPaged({ page, pageSize: 36, view, scope });
  // The scope and page are kept with the tasks, so the next page is asked for with the values that
  // this one was read with.
  return { scope, tasks, page, hasMore };
}

async function readCatalogue(): Promise<VideoCatalogue> {
  const [{ templates = [] }, { models = [], defaultModelId }, { scenario }] = await Promise.all([
    enterpriseApi.listVideoGenerationTemplates(),
    enterpriseApi.getVideoGenerationOptions(),
    enterpriseApi.getScenario(),
  ]);
  // Without settings for the mini program the scenario is an empty object, so callers can read its
  // fields without a check.
  return { templates, models, defaultModelId, scenario: scenario?.miniProgram ?? {} };
}

/** The catalogue and the pages of tasks. They are loaded together, and a failed load changes neither. */
export function useVideoLists(firstScope: RecordsScope, onCatalogue: (catalogue: VideoCatalogue) => void) {
  const [list, setList] = useState<TaskList>({ scope: firstScope, tasks: [], page: 1, hasMore: false });
  const [mode, setMode] = useState<VideoRecordsMode>('tasks');
  const [loading, setLoading] = useState(true);
  const [loadingMore, setLoadingMore] = useState(false);
  /** Changes whenever a load begins to replace the list or has replaced it; pages requested before that are ignored. */
  const edition = useRef(0);

  // Called without a scope, it loads the one now shown again.
  async function loadVideoApp(scope = list.scope) {
    edition.current++;
    setLoading(true);
    try {
      // Both must succeed before either is used, so new templates never appear beside a list that
      // failed to load.
      const [catalogue, firstPage] = await Promise.all([readCatalogue(), readTasks(scope, 1, 'tasks')]);
      onCatalogue(catalogue);
      setList(firstPage);
    } catch (error) {
      toast.error(sentenceOf(error, '加载视频应用失败'));
    } finally {
      setLoading(false);
    }
  }
  useOncePerRequest('start', loadVideoApp);

  async function loadMoreVideoTasks() {
    // Guards against a second request for the same page and against reading past the end.
    if (loadingMore || !list.hasMore) return;
    const askedIn = edition.current;
    setLoadingMore(true);
    try {
      const next = await readTasks(list.scope, list.page + 1, mode);
      // Pages shift when tasks are added in between: with 36 to a page, one new task at the front
      // pushes the last of page 1 onto page 2, where it would be listed twice.
      const added = next.tasks.filter(({ id }) => !list.tasks.some(known => known.id === id));
      if (askedIn === edition.current) setList({ ...next, tasks: [...list.tasks, ...added] });
    } catch (error) {
      toast.error(sentenceOf(error, '加载更多任务失败'));
    } finally {
      setLoadingMore(false);
    }
  }

  /** After a failure the list stays as it is, without a message. */
  async function refreshTasks() {
    // Counting up first outdates the pages under way and any earlier refresh, so of several
    // refreshes only the latest may set the list.
    const askedIn = ++edition.current;
    const firstPage = await readTasks(list.scope, 1, mode).catch(() => undefined);
    if (!firstPage || askedIn !== edition.current) return;
    edition.current++; // a page requested meanwhile continues the old list
    setList(firstPage);
  }

  return { ...list, mode, setMode, loading, loadingMore, loadVideoApp, loadMoreVideoTasks, refreshTasks };
}
export type VideoLists = ReturnType<typeof useVideoLists>;
