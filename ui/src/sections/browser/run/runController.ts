import type { BrowserRunCard, BrowserSkill, ReportedRunResult, RunCardAction, RunRow } from '../../../../../common/api/browser';
import type { Qiwu, SkillProgressEvent } from '../../../../../common/bridge';
import { messageOf } from '../../../../../common/looseValues';
import { countRows, withBatch } from '../../../../../common/skill/batch';
import { isAsked, parameterizeRecordedInputs, type RunParamField, skillParamFields } from '../../../../../common/skill/parameters';
import type { SkillBatchItem, SkillRunSummary } from '../../../../../common/skill/run';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { isRecord, listOf, recordOf, textOf } from '../../../../../common/skill/values';
import { endStatusOf, verdictLine, verdictOf } from '../../../../../common/skill/verdict';
import type { AutomationApi } from '../../../api/browser';
import { isTerminal, runCardResultFields, withProgress } from './progress';
import { repeating } from './runPlans';
import { describeFailures, isPathField, type RunRequest, toRunSpec, validateRunRow } from './runRows';

const cardNoticeMs = 500;
const preparing = '正在准备执行…';
const cancelled = '已取消本次执行';

export interface NamedSkill {
  id: string;
  name: string;
}

/** A run that waits for the values of the run dialog. */
export interface PendingRun {
  skill: BrowserSkill;
  spec: BrowserSkillSpec;
  fields: RunParamField[];
  separateWindow: boolean;
  /** The rows that the dialog starts with, instead of those of the current plan. */
  rows?: RunRow[];
  /** Shown above them. */
  hint?: string;
  /** The other rows of the batch that is run again, with their outcomes: the result lists them all. */
  others?: BatchRows;
  card?: CardContext;
}

interface BatchRows {
  rows: RunRow[];
  items: SkillBatchItem[];
}

/** A card in a chat, in its newest state. */
interface CardContext {
  sessionId: string;
  messageId: string;
  card: BrowserRunCard;
}

/** Per-run state, so that concurrent runs can't change each other's card or stop flags. */
interface Run {
  card?: CardContext;
  runId?: string;
  takenOver: Set<string>;
  stopForAnalysis: boolean;
  suppressCompletion: boolean;
}

interface RunControllerDeps {
  browser: Pick<Qiwu['browser'], 'runSkill' | 'runSkillInWindow' | 'skillPause' | 'skillResume' | 'skillStop' | 'stopAiTask'>;
  api: Pick<AutomationApi, 'getBrowserSkill' | 'getBrowserSkillByName' | 'reportBrowserSkillRun'>;
  updateBrowserRunCard(sessionId: string, messageId: string, card: BrowserRunCard): Promise<unknown>;
  /** The browser chat's session; empty when there is none. */
  chatSessionId(): string;
  askForValues(pending: PendingRun): void;
  /** Asks about scripts, files and passwords of somebody else's skill; false if the user refuses. */
  confirmAccess(spec: BrowserSkillSpec): Promise<boolean>;
  /** Remembers a run until the returned function says that its result is reported. */
  noteRun(skillId: string): (isReported: boolean) => void;
  /** A run in the main browser begins. */
  onRunStarted(): void;
  /** Another run is going on, so a run was not started. */
  onRefused(message: string): void;
  onRunCompleted(skill: NamedSkill, result: ReportedRunResult): void;
  onStoppedForAnalysis(skill: NamedSkill, result: ReportedRunResult): void;
  /** A card has a new state; called before the server has it. */
  showCard(messageId: string, card: BrowserRunCard): void;
  onRunCardChanged(): void;
}

/** Throws a user-facing error when the skill has no valid flow. */
export function prepareRun(skill: BrowserSkill, separateWindow = false): PendingRun {
  if (!skill.spec) throw new Error('技能内容为空，无法执行');
  let stored: BrowserSkillSpec;
  try {
    stored = JSON.parse(skill.spec);
  } catch {
    throw new Error('技能内容无法解析，请重新编辑或录制');
  }
  const spec = parameterizeRecordedInputs(stored);
  // Secret fields go last: otherwise a password would precede its account and take the first column of a headerless sheet.
  const fields = skillParamFields(spec).toSorted((one, other) => Number(!!one.secret) - Number(!!other.secret));
  return { skill, spec, fields, separateWindow };
}

export function readRunReply(reply: { error?: string; result?: string }, stopped = false): ReportedRunResult {
  const nothing = { ok: false, status: stopped ? 'stopped' : 'failed', aborted: stopped, runTrace: [] };
  if (!reply.result) return { ...nothing, error: reply.error || '执行器没有返回执行结果' };
  try {
    return recordOf<ReportedRunResult>(JSON.parse(reply.result));
  } catch {
    return { ...nothing, error: '执行结果无法解析', rawResult: reply.result };
  }
}

/** The result of rows that were run again, together with the other rows of their batch. */
function withOthers(result: ReportedRunResult, { items }: BatchRows, rerun: RunRow[]): ReportedRunResult {
  const missing = rerun.map((_, place) => ({ index: place + 1, ok: false, error: result.error }) as SkillBatchItem);
  const again = (result.batch?.items ?? missing).map(item => ({ ...item, index: items.length + item.index }));
  const batch = countRows([...items.map((item, place) => ({ ...item, index: place + 1 })), ...again]);
  const ended = { ...result.summary, status: endStatusOf(result), outcome: { note: '', ...result.summary?.outcome } };
  const summary = withBatch(ended as SkillRunSummary, batch);
  const status = ended.status === 'stopped' ? ended.status : summary.status;
  return { ...result, ok: status === 'success', status, summary: { ...summary, status }, batch };
}

/** Writes cards one after the other, so that the server sees their states in order. */
function createCardWriter({ updateBrowserRunCard, showCard, onRunCardChanged }: RunControllerDeps) {
  let queue = Promise.resolve();
  let noticedAt = 0;
  return (context: CardContext | undefined, change: Partial<BrowserRunCard>): Promise<void> => {
    if (!context) return Promise.resolve();
    const card = { ...context.card, ...change };
    context.card = card;
    showCard(context.messageId, card);
    queue = queue
      .then(async () => {
        await updateBrowserRunCard(context.sessionId, context.messageId, card);
        const isOpen = ['awaiting_confirmation', 'awaiting_parameters', 'running'].includes(card.status);
        if (isOpen && Date.now() - noticedAt < cardNoticeMs) return;
        noticedAt = Date.now();
        onRunCardChanged();
      })
      .catch(error => console.warn('[browser-run-card] 更新失败', error));
    return queue;
  };
}

/** Executes runs and writes their progress to their cards. */
function createRuns(deps: RunControllerDeps) {
  const { browser, api } = deps;
  const writeCard = createCardWriter(deps);
  /** Runs started in the main browser. Only the first is executing; the runner refuses the others. */
  const inMainBrowser: Run[] = [];
  /** Kept per result, so that a later or refused batch of the same skill can't change which rows a retry runs. */
  const batches = new WeakMap<ReportedRunResult, { pending: PendingRun; rows: RunRow[] }>();

  /** False when nothing was done: the browser was busy with another run, or the user refused. */
  async function runAndFinish(pending: PendingRun, { mode, rows }: RunRequest): Promise<boolean> {
    const { skill, spec, separateWindow, card, others } = pending;
    const request: RunRequest = { mode: others ? 'batch' : mode, rows };
    const run: Run = { card, takenOver: new Set(), stopForAnalysis: false, suppressCompletion: false };
    const runSpec = toRunSpec(spec, request, skill);
    // If the question fails, the runner refuses the flow and gives the reason.
    const isAllowed = await deps.confirmAccess(runSpec).catch(() => true);
    if (!isAllowed) {
      await writeCard(card, { status: 'stopped', outcomeNote: cancelled });
      return false;
    }
    const specJson = JSON.stringify(runSpec);
    void writeCard(card, { status: 'running', startedAt: new Date().toISOString(), currentIntent: preparing, tendrilActive: false });
    if (!separateWindow) {
      inMainBrowser.push(run);
      deps.onRunStarted();
    }
    const endNote = skill.id ? deps.noteRun(skill.id) : () => {};
    const started = separateWindow
      ? browser.runSkillInWindow(specJson, { skillId: skill.id, canManageSkill: skill.canManage === true })
      : browser.runSkill(specJson);
    const reply = await started.catch(error => ({ error: messageOf(error) }));
    if (!separateWindow) inMainBrowser.splice(inMainBrowser.indexOf(run), 1);

    const read = readRunReply(reply, run.stopForAnalysis);
    const isRefused = 'isBusy' in reply && reply.isBusy === true;
    const reported = skill.id && !isRefused ? await api.reportBrowserSkillRun(skill.id, read).catch(() => undefined) : {};
    endNote(reported !== undefined); // otherwise it is reported later, from the local history
    const own = { ...read, ...reported };
    const result = others ? withOthers(own, others, rows) : own;
    if (request.mode === 'batch')
      batches.set(result, { pending: { ...pending, card: undefined }, rows: [...(others?.rows ?? []), ...rows] });
    const finishedAt = card?.card.finishedAt ?? new Date().toISOString();
    await writeCard(card, {
      ...runCardResultFields(result),
      status: endStatusOf(result),
      finishedAt,
      // Also replaces the note of a stop in progress.
      outcomeNote: verdictLine(verdictOf(result)) || undefined,
      currentIntent: undefined,
      tendrilActive: false,
    });
    if (isRefused) deps.onRefused(textOf(read.error));
    else if (!separateWindow && !run.suppressCompletion)
      (run.stopForAnalysis ? deps.onStoppedForAnalysis : deps.onRunCompleted)({ id: skill.id, name: skill.name }, result);
    return !isRefused;
  }

  /** Handles a progress event of the main browser. */
  function follow(event: SkillProgressEvent) {
    const [run] = inMainBrowser;
    if (!run) return;
    if (!isTerminal(event)) run.runId ??= event.runId;
    if (!run.card || (event.runId && event.runId !== run.runId)) return;
    if (event.stage === 'escalate' && event.stepId) run.takenOver.add(textOf(event.stepId));
    void writeCard(run.card, withProgress(run.card.card, event, run.takenOver.size));
  }

  async function stopRun(forAnalysis = false, suppressCompletion = false) {
    const [run] = inMainBrowser;
    if (run) Object.assign(run, { stopForAnalysis: forAnalysis, suppressCompletion: run.suppressCompletion || suppressCompletion });
    void writeCard(run?.card, {
      status: 'running',
      currentIntent: forAnalysis ? '正在停止，并整理执行过程交给 AI 分析…' : '正在停止执行…',
      outcomeNote: forAnalysis ? '停止完成后会把本次完整执行轨迹交给 AI 分析' : '正在等待执行器安全停止',
    });
    await Promise.all([browser.skillStop(), browser.stopAiTask()]);
  }

  return { runAndFinish, follow, stopRun, writeCard, batches, current: (): Run | undefined => inMainBrowser[0] };
}

/** Starts skills, for the library, the chat's cards and the server. */
export function createRunController(deps: RunControllerDeps) {
  const { browser, api } = deps;
  const { runAndFinish, follow, stopRun, writeCard, batches, current } = createRuns(deps);

  async function startFromCard(context: CardContext, values: RunRow | undefined, inDialog: boolean) {
    const { skillId, skillName, parameters = [] } = context.card;
    const skill = await (skillId ? api.getBrowserSkill(skillId) : api.getBrowserSkillByName(skillName));
    const pending = { ...prepareRun(skill), card: context };
    const { fields, spec } = pending;
    const isSecret = (name: string) => fields.some(field => field.secret && field.name === name);
    const shown = parameters.map(entry => ({ ...entry, value: isSecret(entry.name) ? '' : (values?.[entry.name] ?? entry.value) }));
    // Passwords and required files can be given only in the run dialog.
    const needsDialog = fields.some(field => (field.secret || (field.required && isPathField(field))) && !values?.[field.name]);
    const startsAtOnce = values && fields.some(isAsked) && !needsDialog && !inDialog;
    const [problem] = startsAtOnce ? validateRunRow({ ...spec.params, ...values }, fields) : [];
    if (problem) throw new Error(problem);
    context.card = { ...context.card, parameters: shown };
    if (startsAtOnce) return void runAndFinish(pending, { mode: 'single', rows: [values] });
    void writeCard(context, { status: 'awaiting_parameters', currentIntent: undefined });
    const row = Object.fromEntries(shown.map(({ name, value }) => [name, value]));
    // Only values that were chosen for this run replace those of the saved plan.
    const isChosen = shown.some(({ name, value }) => textOf(value) !== '' && textOf(value) !== textOf(spec.params?.[name]));
    deps.askForValues({ ...pending, ...(isChosen && { rows: [{ ...spec.params, ...row }] }) });
  }

  /** The failed rows of a batch, or those that it didn't reach, ready to run again. */
  function toRepeat(skillId: string, result: ReportedRunResult, unreached: boolean): (PendingRun & { rows: RunRow[] }) | undefined {
    const batch = batches.get(result);
    if (batch?.pending.skill.id !== skillId) return undefined;
    const isWanted = ({ ok, notBegun }: SkillBatchItem) => ok === false && (notBegun === true) === unreached;
    const rowOf = ({ index }: SkillBatchItem) => batch.rows[index - 1];
    const items = listOf<SkillBatchItem>(result.batch?.items).filter(item => isRecord(item) && rowOf(item));
    const [wanted, others] = [items.filter(isWanted), items.filter(item => !isWanted(item))];
    if (wanted.length === 0) return undefined;
    return {
      ...batch.pending,
      rows: wanted.map(item => repeating(rowOf(item), item)),
      hint: describeFailures(wanted, others),
      others: { items: others, rows: others.map(rowOf) },
    };
  }

  async function setPaused(context: CardContext | undefined, paused: boolean) {
    const { ok } = await (paused ? browser.skillPause() : browser.skillResume());
    if (ok) await writeCard(context, { paused });
  }

  return {
    follow,
    stopRun,
    runPreparedSkill: runAndFinish,

    /** Fetches a skill where that is needed, and asks for its values. */
    async runSkill(wanted: string | (NamedSkill & Partial<BrowserSkill>), { separateWindow = false } = {}) {
      const { id, name, spec } = typeof wanted === 'string' ? { id: '', name: wanted, spec: '' } : wanted;
      try {
        const load = () => (id ? api.getBrowserSkill(id, { manualRun: true }) : api.getBrowserSkillByName(name));
        deps.askForValues(prepareRun(spec ? (wanted as BrowserSkill) : await load(), separateWindow));
      } catch (error) {
        deps.onRunCompleted({ id, name }, { ok: false, status: 'failed', error: messageOf(error) });
      }
    },

    /**
     * Opens the run dialog with the failed rows: unchanged, they might fail again. False when the result is not from a batch of this skill,
     * or has no failed rows.
     */
    retryFailedBatch(skillId: string, result: ReportedRunResult): boolean {
      const failed = toRepeat(skillId, result, false);
      if (failed) deps.askForValues(failed);
      return failed !== undefined;
    },
    /** Runs the rows that a stopped batch didn't reach. False when nothing was done, undefined when their values are gone. */
    async continueBatch(skillId: string, result: ReportedRunResult): Promise<boolean | undefined> {
      const left = toRepeat(skillId, result, true);
      return left && runAndFinish(left, { mode: 'batch', rows: left.rows });
    },

    /** A run that is started with values begins at once, unless `inDialog` is set or it needs others. */
    async handleRunCardAction(messageId: string, card: BrowserRunCard, action: RunCardAction, values?: RunRow, inDialog = false) {
      const sessionId = deps.chatSessionId();
      const context = sessionId ? { sessionId, messageId, card } : undefined;
      if (action === 'start') return context && startFromCard(context, values, inDialog);
      if (action === 'cancel') return writeCard(context, { status: 'stopped', outcomeNote: cancelled });
      const run = current();
      const isOwn = run?.card?.messageId === messageId;
      // After a reload, a card can be "running" for a run unknown to this page. It must not control another card's run.
      const controlsRunner = isOwn || !run;
      if (action === 'pause' || action === 'resume')
        return controlsRunner ? setPaused(run?.card ?? context, action === 'pause') : undefined;
      if (controlsRunner) await stopRun(action === 'stop_and_analyze');
      if (!isOwn) await writeCard(context, { status: 'stopped', currentIntent: undefined, finishedAt: new Date().toISOString() });
    },
  };
}
export type RunController = ReturnType<typeof createRunController>;
