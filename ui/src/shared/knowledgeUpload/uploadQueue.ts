/*
 * Keeps a list of files and takes them through upload and creation one at a time. Every change
 * goes through one function that replaces the state, tells the watchers and starts the processing
 * loop if it is idle, so adding or retrying a file needs no separate start. The loop looks for the
 * first waiting task again after each one, which lets tasks be added or removed while it runs. An
 * upload that fails for lack of a connection goes back to waiting, while other failures end the
 * task with a message. Stopping aborts the current signal and empties the list.
 */
import { RequestKey, type UploadedFile } from '../../api';
import type { FileSourceFields } from '../../api/library';
import { saveErrorOf, sentenceOf } from '../../kit';
import { maxFileBytes, titleFromFileName } from './fileRules';

interface UploadTarget {
  knowledgeBaseId: string;
  spaceId?: string;
  folderId?: string;
  /** Used only for a single file. */
  title?: string;
  tags?: string[];
  /** Whether the assistant may use the items. */
  isActive?: boolean;
}

export interface KnowledgeUploadTask extends UploadTarget {
  id: string;
  file: File;
  fileName: string;
  /** 0 to 100. */
  progress: number;
  status: 'waiting' | 'uploading' | 'creating' | 'done' | 'error';
  error?: string;
}

/**
 * An ended task can still return to waiting through a retry.
 */
export const isEnded = ({ status }: KnowledgeUploadTask) => status === 'done' || status === 'error';

/**
 * What the queue needs from outside, passed in so that tests can replace it. A rejected upload
 * leads to a check of the connection; a rejected create ends the task at once.
 */
export interface UploadServer {
  upload(file: File, onProgress: (percent: number) => void, signal: AbortSignal): Promise<UploadedFile>;
  create(fields: FileSourceFields, requestKey: RequestKey): Promise<unknown>;
  /** Waits until the server responds. True if it didn't at first. */
  untilReachable(isClosed: () => boolean): Promise<boolean>;
}

/** Turns files into library items, strictly one after another. */
export function createUploadQueue(server: UploadServer) {
  // Replaced on every change and not altered in place, so that watchers can compare references.
  let state = { uploadQueue: [] as KnowledgeUploadTask[], expanded: true };
  let processing = false;
  // Its signal covers the tasks started until the next stop, which puts a fresh controller here.
  let life = new AbortController();
  const watchers = new Set<() => void>();
  const completionListeners = new Set<(spaceId?: string) => void>();

  function set(change: Partial<typeof state>) {
    state = { ...state, ...change };
    for (const tell of watchers) tell();
    // The flag keeps a second loop from starting, since the loop's own updates pass through here
    // too.
    if (!processing) void processWaiting();
  }
  // An id that is no longer listed changes no task, so late progress or errors of a removed file
  // do no harm.
  const update = (id: string, change: Partial<KnowledgeUploadTask>) =>
    set({ uploadQueue: state.uploadQueue.map(task => (task.id === id ? { ...task, ...change } : task)) });
  const keep = (stays: (task: KnowledgeUploadTask) => boolean) => set({ uploadQueue: state.uploadQueue.filter(stays) });
  // Searches in list order, so a retried task goes ahead of waiting tasks further down.
  const nextWaiting = () => state.uploadQueue.find(task => task.status === 'waiting');

  async function processWaiting() {
    processing = true;
    for (let task = nextWaiting(); task; task = nextWaiting()) {
      const { id } = task;
      // Read anew for each task: a file added after a stop must not get the aborted signal.
      const { signal } = life;
      await process(task, signal).catch(async error => {
        // Without a connection, the files after this one would fail too.
        update(id, { status: 'waiting', progress: 0 });
        // After a stop the callback returns true, so that the wait can end for a task that is
        // gone.
        const wasAway = await server.untilReachable(() => signal.aborted);
        // If the server had been away, the task stays waiting and the loop takes it again. If it
        // responded at once, the fault lies with this file and the loop moves on.
        if (!wasAway) update(id, { status: 'error', error: sentenceOf(error, '上传失败') });
      });
    }
    processing = false;
  }

  async function process(
    { id, file, knowledgeBaseId, spaceId, folderId, title, tags, isActive }: KnowledgeUploadTask,
    signal: AbortSignal,
  ) {
    if (file.size > maxFileBytes) return update(id, { status: 'error', error: '超过50MB限制' });
    update(id, { status: 'uploading', error: undefined });
    // Progress stops at 95 even when the upload reports 100, which leaves 96 for creating the item
    // and 100 for its success.
    const uploaded = await server.upload(file, percent => update(id, { progress: Math.min(percent, 95) }), signal);
    // An upload may finish although it was aborted; without this check its file would still become
    // an item.
    signal.throwIfAborted();
    update(id, { status: 'creating', progress: 96 });
    const stored = {
      filePath: uploaded.fileUrl,
      originalFileName: uploaded.originalName,
      fileSize: uploaded.fileSize,
      mimeType: uploaded.mimeType || file.type,
    };
    // A title of blanks counts as none, so "甲.pdf" then becomes "甲".
    const described = { title: title?.trim() || titleFromFileName(file.name), tags, isActive };
    try {
      // With the task's id as key, repeating a task whose response was lost makes no second item.
      await server.create({ knowledgeBaseId, spaceId, folderId, ...described, ...stored }, new RequestKey(id));
      update(id, { status: 'done', progress: 100 });
    } catch (error) {
      // Caught here and not in the loop, so a failed creation isn't repeated without the user's
      // retry.
      update(id, { status: 'error', error: saveErrorOf(error, '上传失败') });
    }
    // Also after a failure: the item is there if only the response was lost.
    for (const tell of completionListeners) tell(spaceId);
  }

  // Builds a subscribe function for one set of listeners; what it returns removes the listener
  // again.
  const listenTo =
    <Listener>(listeners: Set<Listener>) =>
    (listener: Listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    };

  return {
    getState: () => state,
    subscribe: listenTo(watchers),
    onUploadComplete: listenTo(completionListeners),
    addFilesToUploadQueue(files: File[], { title, tags = [], ...place }: UploadTarget) {
      // With several files the shared title is dropped and each item is named after its file.
      const target = { ...place, tags, title: files.length === 1 ? title : undefined };
      const added = files.map(
        (file): KnowledgeUploadTask => ({ ...target, id: newTaskId(), file, fileName: file.name, progress: 0, status: 'waiting' }),
      );
      set({ uploadQueue: [...state.uploadQueue, ...added], expanded: true });
    },
    setExpanded: (expanded: boolean) => set({ expanded }),
    // The id stays the same, and with it the request key under which the item is created.
    retryUpload: (id: string) => update(id, { status: 'waiting', progress: 0, error: undefined }),
    removeUploadTask: (id: string) => keep(task => task.id !== id),
    clearCompletedUploads: () => keep(task => task.status !== 'done'),
    /** Drops every task and aborts the running upload, so that no file is added under the next user's account. */
    stop() {
      life.abort();
      life = new AbortController();
      keep(() => false);
    },
  };
}
export type UploadQueue = ReturnType<typeof createUploadQueue>;

/**
 * Files added together can share the millisecond, so the random part tells them apart.
 */
const newTaskId = () => `${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
