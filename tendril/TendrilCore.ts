/*
 * Runs tasks one at a time by looping over steps. Each step reads the page, adds pending
 * observations to the history, builds the prompts from both and sends them to the model with one
 * combined tool; the model's call to that tool runs the chosen action before the request resolves.
 * The history, the wait total and the abort controller belong to the current task and are replaced
 * when the next one starts. Listeners learn of progress through events, and a stop or disposal
 * reaches the running step through the abort signal.
 */
import { isAbort, now, sleep } from './clean';
import { LLM, type RetryDetail } from './model/LLM';
import { normalizeResponse } from './model/normalizeResponse';
import type { CallTool } from './model/OpenAIClient';
import type { BrowserState, PageController } from './PageController';
import type { Schema } from './schema';
import { tools as builtInTools } from './tools';
import type { AgentActivity, AgentHistoryEntry, AgentStatus, AgentTool, ExecutionResult, Reflection, TendrilConfig } from './types';
import { buildSystemPrompt, buildUserPrompt } from './userPrompt';

declare global {
  interface Window {
    __TENDRIL_IDS__?: string[];
  }
}

interface MacroInput extends Reflection {
  /**
   * Maps the chosen tool's name to its input, as in { click_element_by_index: { index: 3 } }; only
   * the first key is read.
   */
  action: Record<string, Record<string, unknown>>;
}

/**
 * The agent's loop: read the page, ask the model for one action, run it, until the model calls `done`.
 * Dispatches `statuschange`, `historychange`, `activity` and `dispose`.
 */
export class TendrilCore extends EventTarget {
  readonly id = uid();
  readonly config: TendrilConfig & { maxSteps: number };
  readonly tools: Map<string, AgentTool>;
  readonly pageController: PageController;
  task = '';
  taskId = '';
  history: AgentHistoryEntry[] = [];
  disposed = false;
  /**
   * Has to be set before a task starts: without it, execute deletes ask_user from the tool table,
   * and later tasks do not put it back.
   */
  onAskUser?: (question: string, options: { signal: AbortSignal }) => Promise<string>;

  #status: AgentStatus = 'idle';
  #lastResult: ExecutionResult | null = null;
  #llm: LLM;
  #abort = new AbortController();
  #observations: string[] = [];
  /**
   * Resolves once the current task has cleaned up; it starts out resolved because no task is
   * running yet.
   */
  #finished: Promise<void> = Promise.resolve();
  /**
   * Per-task memory between steps. The empty lastURL makes the first page count as a navigation.
   */
  #step = { totalWaitTime: 0, lastURL: '', browserState: null as BrowserState | null };

  constructor(config: TendrilConfig & { pageController: PageController }) {
    super();
    this.config = { ...config, maxSteps: config.maxSteps ?? 40 };
    this.#llm = new LLM(this.config);
    // A copy, so that one agent's added or removed tools do not change the built-in table for
    // others.
    this.tools = new Map(builtInTools);
    this.pageController = config.pageController;
    this.#llm.addEventListener('retry', event => this.#recordRetry((event as CustomEvent<RetryDetail>).detail));
    const customTools = config.customTools ?? {};
    for (const name of Object.keys(customTools)) {
      const tool = customTools[name];
      // Setting an existing name replaces the tool in its old position, a new name goes to the
      // end, and null removes the tool.
      if (tool) this.tools.set(name, tool);
      else this.tools.delete(name);
    }
    // Comes after the custom tools, so without the flag even a custom tool of this name is
    // removed.
    if (config.experimentalScriptExecutionTool !== true) this.tools.delete('execute_javascript');
  }

  get status() {
    return this.#status;
  }

  get lastResult() {
    return this.#lastResult;
  }

  /** Adds a text that the model sees on its next step. */
  pushObservation(text: string) {
    this.#observations.push(text);
  }

  /**
   * Resolves after the task's hooks and cleanup, not merely after the abort. A hook must not await
   * it, since the task is itself waiting for that hook.
   */
  async stop(): Promise<void> {
    if (this.#status !== 'running') return;
    this.#abort.abort();
    await this.#finished;
  }

  dispose() {
    if (this.disposed) return;
    console.log('[Tendril] Disposing');
    // Set before anything is called, so a dispose from one of the listeners below returns at once.
    // A running task is not awaited; it ends through its signal.
    this.disposed = true;
    this.pageController.dispose();
    this.#abort.abort();
    this.dispatchEvent(new Event('dispose'));
    this.config.onDispose?.(this);
  }

  /** Runs one task. Errors are returned in the result; only a failing hook rejects. */
  async execute(task: string): Promise<ExecutionResult> {
    // All three checks come before any state is touched, so a refused call leaves a running task
    // undisturbed.
    if (this.disposed) throw new Error('Tendril has been disposed. Create a new instance.');
    if (this.#status === 'running') throw new Error('A task is already running.');
    if (!task) throw new Error('Task is required');

    this.task = task;
    this.taskId = uid();
    // A new array rather than a cleared one, because the previous result still holds the old
    // array.
    this.history = [];
    this.#observations = [];
    this.#step = { totalWaitTime: 0, lastURL: '', browserState: null };
    // An aborted signal cannot be reset, and every task leaves its controller aborted, so each
    // needs a new one.
    this.#abort = new AbortController();
    let finish!: () => void;
    this.#finished = new Promise(resolve => (finish = resolve));
    this.#setStatus('running');
    this.dispatchEvent(new Event('historychange'));
    if (!this.onAskUser) this.tools.delete('ask_user');

    const { onBeforeTask, onAfterTask } = this.config;
    // Holds if a hook throws, even onAfterTask, which runs when lastResult is already set.
    let finalStatus: AgentStatus = 'error';
    try {
      await quietly('Showing the mask', () => this.pageController.showMask());
      await onBeforeTask?.(this);
      const outcome = await this.#runSteps();
      await onAfterTask?.(this, outcome.result);
      finalStatus = outcome.status;
      return outcome.result;
    } catch (error) {
      this.#emitActivity({ type: 'error', message: String(error) });
      throw error;
    } finally {
      await quietly('Clearing the highlights', () => this.pageController.cleanUpHighlights());
      await quietly('Hiding the mask', () => this.pageController.hideMask());
      this.#abort.abort();
      // Whoever awaits the promise continues in a later microtask, by which time the status below
      // has been set.
      finish();
      this.#setStatus(finalStatus);
    }
  }

  async #runSteps(): Promise<{ result: ExecutionResult; status: AgentStatus }> {
    const { onBeforeStep, onAfterStep, maxSteps } = this.config;
    const end = (status: AgentStatus, success: boolean, data: string) => {
      this.#lastResult = { success, data, history: this.history };
      return { result: this.#lastResult, status };
    };
    // An error inside a step becomes an activity, a history entry and a result, so execute
    // resolves instead of rejecting.
    const fail = (status: AgentStatus, message: string, failure?: { rawResponse: unknown }) => {
      this.#emitActivity({ type: 'error', message });
      this.#recordHistory({ type: 'error', message, ...failure });
      return end(status, false, message);
    };

    // The bound is inclusive: a limit of 40 allows indexes 0 to 40, which is 41 steps.
    for (let stepIndex = 0; stepIndex <= maxSteps; stepIndex++) {
      // Outside the try block, so an error from this hook rejects the task instead of becoming its
      // result.
      await onBeforeStep?.(this, stepIndex);
      let outcome: ReturnType<typeof end> | undefined;
      try {
        const { name, input } = await this.#runStep(stepIndex);
        // The status is completed even when the model reports failure; success needs exactly true,
        // and an empty text is replaced.
        if (name === 'done') outcome = end('completed', input?.success === true, String(input?.text || 'no text provided'));
      } catch (error) {
        outcome = isAbort(error)
          ? fail('stopped', 'Task aborted', { rawResponse: error })
          : fail('error', String(error), { rawResponse: error });
      } finally {
        // Runs after failed steps too, once their error is in the history.
        await onAfterStep?.(this, this.history);
      }
      if (outcome) return outcome;
    }
    return fail('error', 'Step count exceeded maximum limit');
  }

  async #runStep(stepIndex: number) {
    // Taken once, so the whole step keeps to its own task's signal.
    const { signal } = this.#abort;
    if (stepIndex > 0) await sleep(this.config.stepDelay ?? 0.4, signal);
    // The first step has no delay that could notice an abort, so it is checked here.
    signal.throwIfAborted();

    const page = await this.pageController.getBrowserState();
    this.#step.browserState = page;
    // Must come before the user prompt is built, because observations reach the model through the
    // history.
    await this.#collectObservations(stepIndex, page.url);
    const { task, history } = this;
    const system = buildSystemPrompt(this.config);
    const user = await buildUserPrompt(this.config, { task, history, maxSteps: this.config.maxSteps, page });

    this.#emitActivity({ type: 'thinking' });
    const reply = await this.#llm.invoke(
      [
        { role: 'system', content: system },
        { role: 'user', content: user },
      ],
      new Map([['AgentOutput', this.#buildMacroTool(signal)]]),
      signal,
      { toolChoiceName: 'AgentOutput', normalizeResponse: received => normalizeResponse(received, this.tools) },
    );

    const { input, output } = reply.toolResult as { input: MacroInput; output: unknown };
    const { evaluation_previous_goal, memory, next_goal } = input;
    // The action has already run by now: toolResult is what #runAction returned. A step that
    // throws gets no step entry, only the error recorded by #runSteps.
    const name = Object.keys(input.action)[0]!;
    const action = { name, input: input.action[name]!, output };
    const { usage, rawResponse, rawRequest } = reply;
    const reflection = { evaluation_previous_goal, memory, next_goal };
    this.#recordHistory({ type: 'step', stepIndex, reflection, action, usage, rawResponse, rawRequest });
    return action;
  }

  /** The single tool offered to the model: its reasoning, plus one action from the table. */
  #buildMacroTool(signal: AbortSignal): CallTool {
    // Rebuilt on each step, so a change to the tool table shows in the next request. Every
    // alternative requires its own tool's name as a property, which makes the model choose one.
    const anyOf: Schema[] = [];
    for (const [name, { description, inputSchema }] of this.tools)
      anyOf.push({ type: 'object', description, properties: { [name]: inputSchema }, required: [name] });
    const thought: Schema = { type: 'string' };
    return {
      description: 'You MUST call this tool on every step.',
      inputSchema: {
        type: 'object',
        properties: { evaluation_previous_goal: thought, memory: thought, next_goal: thought, action: { anyOf } },
        required: ['action'],
      },
      execute: (input: MacroInput) => this.#runAction(input, signal),
    };
  }

  async #runAction(input: MacroInput, signal: AbortSignal) {
    signal.throwIfAborted();
    for (const [sign, thought] of [
      ['✅', input.evaluation_previous_goal],
      ['💾', input.memory],
      ['🎯', input.next_goal],
    ])
      if (thought) console.log(`${sign} ${thought}`);

    const name = Object.keys(input.action)[0]!;
    const toolInput = input.action[name]!;
    const tool = this.tools.get(name);
    if (!tool) throw new Error(`Tool ${name} not found`);
    this.#emitActivity({ type: 'executing', tool: name, input: toolInput });
    const started = now();
    const output = await tool.execute.call(this, toolInput, { signal });
    // A tool may finish despite an abort; its output is then dropped and the step ends as aborted.
    signal.throwIfAborted();
    this.#emitActivity({ type: 'executed', tool: name, input: toolInput, output, duration: now() - started });
    // Adds up the requested seconds of consecutive waits: 2 and then 2 give 4, and any other
    // action resets the total to 0. Input that is not a number counts as 0.
    this.#step.totalWaitTime = name === 'wait' ? this.#step.totalWaitTime + (Number(toolInput.seconds) || 0) : 0;
    return { input, output };
  }

  async #collectObservations(stepIndex: number, url: string) {
    const { totalWaitTime, lastURL } = this.#step;
    if (totalWaitTime >= 3)
      this.pushObservation(
        `You have waited ${totalWaitTime} seconds accumulatively. DO NOT wait any longer unless you have a good reason.`,
      );
    if (url !== lastURL) {
      this.pushObservation(`Page navigated to → ${url}`);
      this.#step.lastURL = url;
      await sleep(0.5);
    }
    const remaining = this.config.maxSteps - stepIndex;
    // Equality makes each warning appear once per task; with a limit of 40 they come at indexes 35
    // and 38.
    if (remaining === 5) this.pushObservation('⚠️ Only 5 steps remaining. Consider wrapping up or calling done with partial results.');
    if (remaining === 2) this.pushObservation('⚠️ Critical: Only 2 steps left! You must finish the task or call done immediately.');
    if (!this.#observations.length) return;
    // Added together and announced by one event afterwards.
    for (const content of this.#observations) this.history.push({ type: 'observation', content });
    this.#observations = [];
    this.#recordHistory();
  }

  #recordRetry({ attempt, maxAttempts, lastError }: RetryDetail) {
    this.#emitActivity({ type: 'retrying', attempt, maxAttempts });
    const { rawResponse } = (lastError ?? {}) as { rawResponse?: unknown };
    // Pushed silently, because recording the retry entry next announces both.
    this.history.push({ type: 'error', message: String(lastError), rawResponse });
    this.#recordHistory({ type: 'retry', message: `LLM retry attempt ${attempt} of ${maxAttempts}`, attempt, maxAttempts });
  }

  #setStatus(status: AgentStatus) {
    if (status === this.#status) return;
    this.#status = status;
    this.dispatchEvent(new Event('statuschange'));
  }

  #recordHistory(entry?: AgentHistoryEntry) {
    if (entry) this.history.push(entry);
    this.dispatchEvent(new Event('historychange'));
  }

  #emitActivity(detail: AgentActivity) {
    this.dispatchEvent(new CustomEvent<AgentActivity>('activity', { detail }));
  }
}

/** A random id that is unique among this page's agents, even across repeated loads of the script. */
function uid(): string {
  const ids = (window.__TENDRIL_IDS__ ??= []);
  let id: string;
  // Drops the leading "0." and keeps up to ten base-36 characters, drawing again on a collision.
  do id = Math.random().toString(36).slice(2, 12);
  while (ids.includes(id));
  ids.push(id);
  return id;
}

async function quietly(what: string, work: () => Promise<unknown>) {
  try {
    // Called inside the try block, so a synchronous throw is logged just like a rejection.
    await work();
  } catch (error) {
    console.warn(`[Tendril] ${what} failed:`, error);
  }
}
