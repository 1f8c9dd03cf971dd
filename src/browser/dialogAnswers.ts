import { createHash } from 'node:crypto';
import { join } from 'node:path';
import type { WebContents } from 'electron';
import type { Account } from '../../common/account';
import { isRecord } from '../../common/looseValues';
import { openStateFile } from '../stateFile';
import { type AnswerDialog, answerDialogs, dialogClosed, type PageDialog, showDialog } from './pageDialogs';

/** A dialog that a page has shown during a run, with the answer that it got. */
export interface AnsweredDialog extends PageDialog {
  /** `unknown`: nobody could be asked, so the site got a refusal. */
  answer: 'accepted' | 'refused' | 'unknown';
}

interface Options {
  /** The id of the task. Without one, answers are kept only for the run. */
  task: string;
  /** Whether the user has started the run by hand, and so can be asked. */
  isAttended: boolean;
  signal: AbortSignal;
  /** Called with the time that the user has taken for an answer, before the page goes on. */
  onWaited?(ms: number): void;
}

interface Deps {
  userDataDir: string;
  account(): Account | undefined;
  log(message: string): void;
}

const maxKept = 5000;
const numbers = /\p{Nd}+(?:[.,:/-]\p{Nd}+)*/gu;
/** The same for a question about another record or amount. */
const questionOf = ({ kind, site, text }: PageDialog, ...asker: string[]) =>
  createHash('sha256')
    .update(JSON.stringify([...asker, kind, site, text.replace(numbers, '0').trim()]))
    .digest('base64url');

/**
 * Answers the questions that sites ask with `confirm` while a task runs. The user of a run by hand is asked; the answer is kept for the same
 * question in later rows, and in later runs of the task by the same user.
 */
export function createDialogAnswers({ userDataDir, account, log }: Deps) {
  const file = openStateFile({
    path: join(userDataDir, 'browser-dialog-answers.json'),
    content: '对网页提示的回答',
    onFailure: (_sentence, details) => log(details),
  });
  const known = new Map(Object.entries((file.read(isRecord) ?? {}) as Record<string, boolean>));
  function keep(question: string, isAccepted: boolean) {
    known.delete(question); // the newest are last
    known.set(question, isAccepted);
    for (const oldest of [...known.keys()].slice(0, -maxKept)) known.delete(oldest);
    file.write(Object.fromEntries(known));
  }

  return function answerRun({ task, isAttended, signal, onWaited }: Options) {
    const { enterpriseId = '', userId = '' } = account() ?? {};
    const ofRun = new Map<string, boolean>();
    const releases = new Map<WebContents, () => void>();
    let shown: AnsweredDialog[] = [];
    const asked = new Set<string>();
    const left = new Set<WebContents>();
    let waitedMs = 0;

    async function ask(page: WebContents, dialog: PageDialog, withdrawn: AbortSignal) {
      const since = Date.now();
      try {
        const isOver = AbortSignal.any([withdrawn, signal]);
        const detail = '任务正在等待你的选择。以后执行这个任务时，同样的问题会同样回答。';
        const { response } = await showDialog(page, dialog, { detail, signal: isOver });
        return isOver.aborted ? undefined : response === 0;
      } finally {
        waitedMs += Date.now() - since;
        onWaited?.(Date.now() - since);
      }
    }

    const answer: AnswerDialog = async (dialog, page, withdrawn) => {
      const note = (answer: AnsweredDialog['answer']) => {
        shown.push({ ...dialog, answer });
        return answer === 'accepted';
      };
      if (dialog.kind === 'alert') return note('accepted');
      if (left.has(page)) return false;
      if (dialog.kind === 'prompt') return note('unknown');
      const question = questionOf(dialog, enterpriseId, userId, task);
      let isAccepted = ofRun.get(question) ?? known.get(question);
      // An older version kept one answer for all tasks. Where nobody can be asked, it still counts.
      if (!isAttended) isAccepted ??= known.get(questionOf(dialog));
      // A refusal by mistake would otherwise keep the task from ever being done again.
      if (isAttended && !isAccepted && !asked.has(question)) {
        isAccepted = await ask(page, dialog, withdrawn);
        if (isAccepted !== undefined) ofRun.set(question, isAccepted);
        if (isAccepted !== undefined && task) keep(question, isAccepted);
        asked.add(question);
      }
      return note(isAccepted === undefined ? 'unknown' : isAccepted ? 'accepted' : 'refused');
    };

    return {
      /** Answers the dialogs of this page, and of the windows that it opens, until the end of the run. */
      follow(page: WebContents) {
        if (!releases.has(page)) releases.set(page, answerDialogs(page, answer));
      },
      /** What the pages have told, or else asked, since the last such call. */
      take(what: 'notices' | 'questions') {
        const isWanted = ({ kind }: PageDialog) => (kind === 'alert') === (what === 'notices');
        const taken = shown.filter(isWanted);
        shown = shown.filter(dialog => !isWanted(dialog));
        return taken;
      },
      /** How many questions the pages have asked since the last such call. */
      questions: () => shown.filter(({ kind }) => kind !== 'alert').length,
      /**
       * Call before the page of a finished row is left. The user still answers what it is asking; what it asks from then on is refused, and not
       * reported. That ends with the next document, or with a call of the returned function if none has come.
       */
      async leave(page: WebContents) {
        await dialogClosed(page);
        const end = () => {
          left.delete(page);
          page.off('did-navigate', end);
        };
        left.add(page);
        page.on('did-navigate', end);
        return end;
      },
      /** How long the run has waited for its user so far. */
      waitedMs: () => waitedMs,
      end() {
        for (const release of releases.values()) release();
        releases.clear();
      },
    };
  };
}
export type DialogAnswers = ReturnType<typeof createDialogAnswers>;
export type RunDialogs = ReturnType<DialogAnswers>;
