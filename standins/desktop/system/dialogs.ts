/*
 * Keeps the application's dialogs as entries in a map until something answers them. A call of
 * `dialog` adds an entry and returns a promise; `answerDialog` checks the choice, turns it into
 * Electron's result and passes it to the entry's `answer`, which removes the entry and settles the
 * promise. The desktop is told both when a dialog opens and when it is answered.
 */
import { statSync } from 'node:fs';
import type {
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from 'electron';
import { deskChanged } from '../window/changes';

interface Kinds {
  open: { options: OpenDialogOptions; answer: OpenDialogReturnValue };
  save: { options: SaveDialogOptions; answer: SaveDialogReturnValue };
  message: { options: MessageBoxOptions; answer: MessageBoxReturnValue };
}

/** A dialog that is waiting for the user, or for a test. */
export interface OpenDialog<Kind extends keyof Kinds = keyof Kinds> {
  id: number;
  kind: Kind;
  options: Kinds[Kind]['options'];
  /** The window it belongs to. */
  window?: unknown;
  answer(answer: Kinds[Kind]['answer']): void;
}

let lastId = 0;
const open = new Map<number, OpenDialog>();
export const openDialogs = (): OpenDialog[] => [...open.values()];

function show<Kind extends keyof Kinds>(kind: Kind, rest: unknown[]): Promise<Kinds[Kind]['answer']> {
  // The options come last and the window before them is optional, so a single argument means a
  // dialog without a window.
  const options = (rest.at(-1) ?? {}) as Kinds[Kind]['options'];
  const window = rest.length > 1 ? rest[0] : undefined;
  return new Promise(resolve => {
    const id = ++lastId;
    const answer = (value: Kinds[Kind]['answer']) => {
      // The first answer wins: `delete` returns false once the entry is gone, and later answers do
      // nothing.
      if (!open.delete(id)) return;
      deskChanged();
      resolve(value);
    };
    open.set(id, { id, kind, options, window, answer } as OpenDialog);
    // An abort answers like a user who dismisses the dialog, so a message box reports its
    // `cancelId`. The signal can also fire after the answer, when `answerDialog` would throw,
    // hence the look into `open`.
    (options as MessageBoxOptions).signal?.addEventListener('abort', () => open.has(id) && answerDialog(id, {}));
    deskChanged();
  });
}

export const dialog = {
  showOpenDialog: (...rest: unknown[]) => show('open', rest),
  showSaveDialog: (...rest: unknown[]) => show('save', rest),
  showMessageBox: (...rest: unknown[]) => show('message', rest),
  showErrorBox: (title: string, content: string) => void show('message', [{ type: 'error', title, message: title, detail: content }]),
};

export interface DialogAnswer {
  /** Chosen files or folders; none cancels. */
  paths?: string[];
  /** The pressed button, by index or label. */
  button?: number | string;
  checked?: boolean;
}

/** Answers a dialog as a user would; choices that a user couldn't make are rejected. */
export function answerDialog(id: number, { paths = [], button, checked = false }: DialogAnswer) {
  const asked = open.get(id);
  if (!asked) throw new Error('This dialog is not open');
  if (asked.kind === 'message') {
    const { buttons = [], cancelId = 0 } = asked.options as MessageBoxOptions;
    const labels = buttons.length ? buttons : ['确定'];
    // With the buttons Yes and No and a `cancelId` of 1, the label Yes gives 0 and no button gives
    // 1. An unknown label gives -1, which the next check rejects while the dialog stays open.
    const response = typeof button === 'string' ? labels.indexOf(button) : (button ?? cancelId);
    if (response < 0 || response >= labels.length) throw new Error(`The dialog has the buttons ${labels.join(', ')}`);
    return (asked as OpenDialog<'message'>).answer({ response, checkboxChecked: checked });
  }
  // A save dialog has one target, so further paths are ignored and no path cancels.
  if (asked.kind === 'save') return (asked as OpenDialog<'save'>).answer({ canceled: !paths[0], filePath: paths[0] ?? '' });
  const { properties = ['openFile'] } = asked.options as OpenDialogOptions;
  // The paths must exist, because `statSync` throws otherwise. Without `properties` files can be
  // chosen but folders can't.
  for (const path of paths) {
    const isFolder = statSync(path).isDirectory();
    if (!properties.includes(isFolder ? 'openDirectory' : 'openFile')) throw new Error(`Not to be chosen here: ${path}`);
  }
  (asked as OpenDialog<'open'>).answer({ canceled: paths.length === 0, filePaths: paths });
}
