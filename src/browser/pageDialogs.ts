import { BrowserWindow, type WebContents, type WebFrameMain } from 'electron';
import { showMessageBox } from '../showMessageBox';
import { isPress } from './userInput';

/** What a page shows with `alert`, `confirm` or `prompt`. The page stands still until it has an answer. */
export interface PageDialog {
  kind: 'alert' | 'confirm' | 'prompt';
  text: string;
  /** The origin of the frame that shows it. */
  site: string;
}
/** Resolves to whether the dialog is accepted. `withdrawn` is aborted when the page no longer waits for the answer. */
export type AnswerDialog = (dialog: PageDialog, page: WebContents, withdrawn: AbortSignal) => Promise<boolean>;

interface PageDialogs {
  /** Answers in place of the user. */
  answer?: AnswerDialog;
  /** Those of the page that has opened this one. */
  opener?: PageDialogs;
  /** Settles when the present dialog is closed. */
  open?: Promise<unknown>;
}
interface Shown {
  frame: WebFrameMain;
  dialogType: PageDialog['kind'];
  messageText: string;
}

const pages = new WeakMap<WebContents, PageDialogs>();

const answerOf = ({ answer, opener }: PageDialogs): AnswerDialog | undefined => answer ?? (opener && answerOf(opener));

/**
 * Replaces the runtime's own dialogs of a page. Those have English buttons, and once the user has silenced them, the site gets a refusal to
 * every question that it asks later.
 */
export function handlePageDialogs(page: WebContents): PageDialogs {
  const known = pages.get(page);
  if (known) return known;
  const dialogs: PageDialogs = {};
  pages.set(page, dialogs);
  const askUser = createUserDialogs(page);
  let withdrawal = new AbortController();
  const events: NodeJS.EventEmitter = page;
  events.removeAllListeners('-run-dialog');
  events.on('-run-dialog', async ({ frame, dialogType, messageText }: Shown, reply: (isAccepted: boolean, text: string) => void) => {
    const withdrawn = new AbortController();
    withdrawal = withdrawn;
    const dialog = { kind: dialogType, text: messageText, site: frame.origin };
    const answer = (answerOf(dialogs) ?? askUser)(dialog, page, withdrawn.signal).catch(() => false); // without an answer the page would stand still for good
    dialogs.open = answer;
    const isAccepted = await answer;
    if (dialogs.open === answer) dialogs.open = undefined;
    if (!withdrawn.signal.aborted && !page.isDestroyed()) reply(isAccepted, '');
  });
  events.on('-cancel-dialogs', () => withdrawal.abort());
  return dialogs;
}

/** Reports the dialogs that a page shows, whoever answers them, until the returned function is called. */
export function hearDialogs(page: WebContents, hear: (dialog: Pick<PageDialog, 'kind' | 'text'>) => void) {
  const events: NodeJS.EventEmitter = page;
  const listener = ({ dialogType, messageText }: Shown) => hear({ kind: dialogType, text: messageText });
  events.on('-run-dialog', listener);
  return () => void events.off('-run-dialog', listener);
}

/** Settles when the dialog that a page shows is closed; undefined if it shows none. */
export const dialogClosed = (page: WebContents) => pages.get(page)?.open;

/** Has the dialogs of a page, and of the windows that it opens, answered until the returned function is called. */
export function answerDialogs(page: WebContents, answer: AnswerDialog) {
  const dialogs = handlePageDialogs(page);
  dialogs.answer = answer;
  return () => {
    if (dialogs.answer === answer) dialogs.answer = undefined;
  };
}
/** Call for a window that a page has opened, before it loads. */
export function answerLikeOpener(opened: WebContents, opener: WebContents) {
  handlePageDialogs(opened).opener = handlePageDialogs(opener);
}

/** Shows a page's dialogs to the user, who can silence a series of them until they use the page again. */
function createUserDialogs(page: WebContents): AnswerDialog {
  const shown = new Set<string>();
  const silenced = new Set<string>();
  page.on('input-event', (_event, { type }) => {
    if (!isPress(type)) return;
    shown.clear();
    silenced.clear();
  });
  return async ({ kind, text, site }, _page, signal) => {
    if (kind === 'prompt' || silenced.has(site)) return false; // the runtime has no box in which a text can be typed
    const checkboxLabel = shown.has(site) ? '不再显示此网页的对话框' : undefined;
    shown.add(site);
    const { response, checkboxChecked } = await showDialog(page, { kind, text }, { checkboxLabel, signal });
    if (checkboxChecked) silenced.add(site);
    return response === 0;
  };
}

/** The first button accepts the dialog. */
export function showDialog(
  page: WebContents,
  { kind, text }: Pick<PageDialog, 'kind' | 'text'>,
  more: { checkboxLabel?: string; detail?: string; signal: AbortSignal },
) {
  const buttons = kind === 'alert' ? ['确定'] : ['确定', '取消'];
  const question = { message: text, buttons, defaultId: 0, cancelId: buttons.length - 1, noLink: true, ...more };
  return showMessageBox(question, BrowserWindow.fromWebContents(page) ?? undefined);
}
