import { useEffect, useRef, useState } from 'react';
import { sentenceOf } from '../data/errorTexts';
import { useLatest } from '../data/useLatest';
import { toast } from '../layout';
import { chooseFiles } from './chooseFiles';

interface IntakeFile<Stored> {
  key: string;
  name: string;
  state: 'waiting' | 'uploading' | 'stored' | 'failed';
  percent: number;
  file?: File;
  stored?: Stored;
  error?: string;
  /** An address for showing a chosen image before it is stored. */
  previewUrl?: string;
}

export interface FileIntake<Stored> {
  files: IntakeFile<Stored>[];
  stored: Stored[];
  busy: boolean;
  error?: string;
  add(files: File[]): Promise<void>;
  choose(): Promise<void>;
  remove(key: string): void;
  retry(key: string): void;
  uploadAll(): Promise<Stored[]>;
  /** The current files, for use after an `await`. */
  now(): IntakeFile<Stored>[];
  clear(): void;
}

export interface FileIntakeOptions<Stored> {
  upload(file: File, call: { signal: AbortSignal; onProgress(percent: number): void }): Promise<Stored>;
  /** Files that are stored already. */
  start?: Stored[];
  /** Called with the newly stored files once a selection has been uploaded. */
  onStored?(stored: Stored[]): void;
  /** Passes stored files to `onStored` and removes them from the list. */
  handOver?: boolean;
  when?: 'chosen' | 'asked';
  accept?: string;
  /** With `false`, `accept` only narrows the file chooser; dropped and pasted files may be of any type. */
  checkType?: boolean;
  max?: number;
  maxBytes?: number;
  /** For files over the limit: `cut` drops them, `warn` warns only when the list is full, and `refuse` rejects the whole selection. */
  tooMany?: 'cut' | 'warn' | 'refuse';
  /** Whether one bad file drops the whole selection or only itself. The former is the default for files uploaded on selection. */
  onFailure?: 'dropBatch' | 'keepRest';
  together?: boolean;
  /** Where errors are reported: in `error`, for the caller to show, or in a toast. */
  report?: 'error' | 'toast';
  texts?: { type?: string; size?: string; tooMany?: string; failed?: string };
}

interface State<Stored> {
  files: IntakeFile<Stored>[];
  busy: boolean;
  error?: string;
}

/** Files to upload: chosen, dropped and pasted files are all checked, listed and uploaded the same way. */
export function useFileIntake<Stored>(options: FileIntakeOptions<Stored>): FileIntake<Stored> {
  const rules = withDefaults(options);
  const { when, accept, max, tooMany, countText } = rules;
  const list = useIntakeList(options);
  const { state, latest, update, reportError, drop } = list;
  const upload = useUploads(rules, list);

  async function add(chosen: File[]): Promise<void> {
    if (!chosen.length || latest.current.busy) return;
    const entries = acceptedFiles(chosen, rules, list).map(newEntry<Stored>);
    if (!entries.length) return;
    update({ files: [...latest.current.files, ...entries] });
    if (when === 'chosen') await upload(({ key }) => entries.some(entry => entry.key === key));
  }

  return {
    ...state,
    stored: state.files.filter(entry => entry.state === 'stored').map(entry => entry.stored!),
    add,
    async choose() {
      if (latest.current.busy) return;
      const free = max - latest.current.files.length;
      if (free > 0) await add(await chooseFiles({ accept, multiple: free > 1 }));
      else if (tooMany === 'warn') toast.warning(countText);
      else reportError(countText);
    },
    remove: key => drop([key]),
    retry: key => void upload(entry => entry.key === key && entry.state === 'failed'),
    async uploadAll() {
      await upload(entry => entry.state === 'waiting' || entry.state === 'failed');
      return latest.current.files.filter(entry => entry.state === 'stored').map(entry => entry.stored!);
    },
    now: () => latest.current.files,
    clear() {
      drop(latest.current.files.map(({ key }) => key));
      update({ error: undefined });
    },
  };
}

type IntakeRules<Stored> = ReturnType<typeof withDefaults<Stored>>;

function withDefaults<Stored>(options: FileIntakeOptions<Stored>) {
  const { when = 'chosen', checkType = true, max = Infinity, maxBytes = Infinity, tooMany = 'cut', texts = {} } = options;
  const dropBatch = (options.onFailure ?? (when === 'chosen' ? 'dropBatch' : 'keepRest')) === 'dropBatch';
  const countText = texts.tooMany ?? `最多上传 ${max} 个文件`;
  return { ...options, when, checkType, max, maxBytes, tooMany, texts, dropBatch, countText };
}

type IntakeList<Stored> = ReturnType<typeof useIntakeList<Stored>>;

/** The listed files. A file's upload and preview end when it is dropped or the component unmounts. */
function useIntakeList<Stored>(options: FileIntakeOptions<Stored>) {
  const [state, setState] = useState<State<Stored>>(() => ({ files: (options.start ?? []).map(storedEntry), busy: false }));
  const latest = useRef(state);
  const calls = useRef(new Map<string, AbortController>());
  const left = useRef(false);

  const update = (change: Partial<State<Stored>>) => {
    latest.current = { ...latest.current, ...change };
    setState(latest.current);
  };
  const reportError = (error: string | undefined) => {
    if (options.report !== 'toast') update({ error });
    else if (error) toast.error(error);
  };
  const patch = (key: string, change: Partial<IntakeFile<Stored>>) =>
    update({ files: latest.current.files.map(entry => (entry.key === key ? { ...entry, ...change } : entry)) });
  const drop = (keys: string[]) => {
    for (const entry of latest.current.files.filter(({ key }) => keys.includes(key))) release(entry, calls.current);
    update({ files: latest.current.files.filter(({ key }) => !keys.includes(key)) });
  };

  useEffect(() => {
    left.current = false;
    return () => {
      left.current = true;
      for (const entry of latest.current.files) release(entry, calls.current);
    };
  }, []);

  return { state, latest, calls, left, update, reportError, patch, drop };
}

/** Returns the acceptable files of a selection, and reports the problems with the others. */
function acceptedFiles<Stored>(chosen: File[], rules: IntakeRules<Stored>, { latest, reportError }: IntakeList<Stored>): File[] {
  const { accept, checkType, max, maxBytes, tooMany, texts, dropBatch, countText } = rules;
  const free = max - latest.current.files.length;
  if (free <= 0 && tooMany === 'warn') toast.warning(countText);
  if (tooMany === 'refuse' && chosen.length > free) {
    reportError(countText);
    return [];
  }
  const typeText = texts.type ?? (dropBatch ? '文件格式不支持' : '部分文件格式不支持，已跳过');
  const sizeText = texts.size ?? `单个文件不能超过 ${Math.floor(maxBytes / 1024 / 1024)}MB`;
  const faultOf = (file: File) => (checkType && !isAccepted(file, accept) ? typeText : file.size > maxBytes ? sizeText : undefined);
  if (dropBatch) {
    const kept = chosen.slice(0, Math.max(0, free));
    const fault = kept.map(faultOf).find(Boolean);
    reportError(fault);
    return fault ? [] : kept;
  }
  const known = (file: File) => latest.current.files.some(entry => entry.file?.name === file.name && entry.file.size === file.size);
  const fitting = chosen.filter(file => !faultOf(file) && !known(file));
  const leftOut = tooMany === 'cut' && fitting.length > free ? [countText] : [];
  reportError([...new Set([...chosen.map(faultOf).filter(Boolean), ...leftOut])].join('；') || undefined);
  return fitting.slice(0, Math.max(0, free));
}

/** Returns the function that uploads some of the listed files. */
function useUploads<Stored>(rules: IntakeRules<Stored>, list: IntakeList<Stored>) {
  const { when, together, texts, dropBatch } = rules;
  const { latest, calls, left, update, reportError, patch, drop } = list;
  const running = useRef<Promise<void>>(undefined);
  // Use the latest callback: the list that the files join may change during the upload.
  const onStored = useLatest(rules.onStored);

  async function send({ key, file }: IntakeFile<Stored>): Promise<void> {
    const call = new AbortController();
    calls.current.set(key, call);
    patch(key, { state: 'uploading', percent: 0, error: undefined });
    try {
      const onProgress = (percent: number) => call.signal.aborted || patch(key, { percent: Math.round(percent) });
      const stored = await rules.upload(file!, { signal: call.signal, onProgress });
      if (!call.signal.aborted) patch(key, { state: 'stored', percent: 100, stored });
    } catch (failure) {
      if (!call.signal.aborted) patch(key, { state: 'failed', error: sentenceOf(failure, texts.failed || '上传失败') });
    } finally {
      calls.current.delete(key);
    }
  }

  async function uploadEntries(keys: string[]): Promise<void> {
    const now = () => latest.current.files.filter(({ key }) => keys.includes(key));
    const failed = () => now().find(entry => entry.state === 'failed');
    update({ busy: true });
    if (together) await Promise.all(now().map(send));
    else
      for (const key of keys) {
        const entry = now().find(file => file.key === key);
        if (entry && !left.current && !(dropBatch && failed())) await send(entry);
      }
    if (left.current) return;
    const fault = dropBatch ? failed() : undefined;
    // Files waiting for a later upload are kept for a retry; a selection that is uploaded immediately is dropped entirely.
    if (fault && when === 'chosen') drop(keys);
    const stored = now()
      .filter(entry => entry.state === 'stored')
      .map(entry => entry.stored!);
    update({ busy: false });
    if (fault) reportError(fault.error);
    if (stored.length && !fault) onStored.current?.(stored);
    if (rules.handOver)
      drop(
        now()
          .filter(entry => entry.state === 'stored')
          .map(({ key }) => key),
      );
  }

  /** One upload at a time; a second call waits for the first. */
  return function upload(choose: (entry: IntakeFile<Stored>) => boolean): Promise<void> {
    const work = async () => {
      await running.current?.catch(() => {}); // the previous upload's caller has already received its error
      const keys = latest.current.files.filter(choose).map(({ key }) => key);
      if (keys.length) await uploadEntries(keys);
    };
    const current = work();
    running.current = current;
    return current;
  };
}

function newEntry<Stored>(file: File): IntakeFile<Stored> {
  const previewUrl = file.type.startsWith('image/') ? URL.createObjectURL(file) : undefined;
  return { key: crypto.randomUUID(), name: file.name || '附件', state: 'waiting', percent: 0, file, previewUrl };
}

/** Stored files are addresses, or records with one of the common file fields. */
function storedEntry<Stored>(stored: Stored): IntakeFile<Stored> {
  const record = (typeof stored === 'object' ? stored : {}) as Record<string, unknown>;
  const name =
    record.name ??
    record.originalName ??
    record.fileName ??
    (typeof stored === 'string' ? stored.split(/[?#]/)[0].split('/').pop() : undefined);
  return { key: crypto.randomUUID(), name: String(name || '附件'), state: 'stored', percent: 100, stored };
}

function release<Stored>(entry: IntakeFile<Stored>, calls: Map<string, AbortController>): void {
  calls.get(entry.key)?.abort();
  if (entry.previewUrl) URL.revokeObjectURL(entry.previewUrl);
}

/** Whether a file fits the types of a file chooser: `image/*`, `application/pdf`, `.docx`. */
export function isAccepted(file: File, accept: string | undefined): boolean {
  const types = (accept ?? '').split(',').map(type => type.trim().toLowerCase());
  if (!types.some(Boolean)) return true;
  const name = file.name.toLowerCase();
  const type = file.type.toLowerCase();
  return types.some(wanted =>
    wanted.startsWith('.')
      ? name.endsWith(wanted)
      : wanted.endsWith('/*')
        ? type.startsWith(wanted.slice(0, -1))
        : !!wanted && type === wanted,
  );
}
