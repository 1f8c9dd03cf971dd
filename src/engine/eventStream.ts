/*
 * Turns the output of one engine process into progress events and, once it has exited, into a
 * result or an exception. Standard output is cut into lines: a line that parses as JSON feeds the
 * answer and the sub-agent tracker and may be reported, while any other line goes to a throttled
 * plain-text reporter. Error output is throttled likewise and also gathered for the final
 * diagnosis. The handlers share one mutable `RunState`, from which `outcome` is derived, so ask
 * for it only after the last output has been fed in.
 */
import { recordOf } from '../../common/looseValues';
import { createOutputLines } from './outputLines';
import { createPlainOutput } from './plainOutput';
import { readableFailure } from './readableErrors';
import type { Log, ZaruProgressEvent, ZaruRunOutcome } from './types';
import { firstPresent, metaToolName, toolCallId, toolInput, unwrapZaruEvent, type ZaruEvent } from './zaruEvent';
import { createZaruResponseTextCollector, summarizeZaruFailure } from './zaruStreamText';
import { createZaruSubagentEventTracker } from './zaruSubagentEvents';

/** The supervisor's timers that the engine's events start and stop. */
interface StreamGuards {
  cancelFinish(): void;
  armFinish(stopReason: string): void;
  armTurnLimit(): void;
}

interface EventStreamOptions {
  maxTurns: number;
  sessionId: string;
  onProgress?(event: ZaruProgressEvent): void;
  guards: StreamGuards;
  log: Log;
}

/** What the engine's output has shown so far. */
interface RunState extends Pick<EventStreamOptions, 'maxTurns' | 'sessionId' | 'guards'> {
  report(event: ZaruProgressEvent): void;
  plainOutput: ReturnType<typeof createPlainOutput>;
  answer: ReturnType<typeof createZaruResponseTextCollector>;
  subagents: ReturnType<typeof createZaruSubagentEventTracker>;
  errorText: ReturnType<typeof createErrorText>;
  tools: Map<string, { name: string; rawName: string }>;
  /**
   * Tasks that were sent to the background and haven't been seen to end; `turn_completed` depends
   * on whether any are left.
   */
  backgroundTaskIds: Set<string>;
  /**
   * Once set it stays set, and it outranks the exit code in `toOutcome`.
   */
  hitTurnLimit: boolean;
  lastActivity: string;
}

const TOOL_EVENT_TYPES = new Set([
  'tool_call',
  'tool_use',
  'tool_start',
  'tool',
  'tool_execution',
  'function_call',
  'toolCall',
  'toolUse',
  'tool_call_update',
]);
const rememberedTools = 1000;
/**
 * Tested against error text only, so an answer that merely mentions a context window doesn't count
 * as an overflow.
 */
const overflowPhrases =
  /context length|maximum context|context window|context_length_exceeded|too many tokens|prompt is too long|exceeds? the (model|maximum)/i;

/** Converts an engine process's output into progress events and, on exit, into the run's outcome. */
export function createEventStream({ maxTurns, sessionId, onProgress, guards, log }: EventStreamOptions) {
  const report = createReporter(onProgress, log);
  // A reporter of its own, because each one keeps only its newest text: with a shared one, build
  // output could displace an error.
  const errorOutput = createPlainOutput(text => report({ stream: 'stderr', text }));
  const run: RunState = {
    maxTurns,
    sessionId,
    guards,
    report,
    plainOutput: createPlainOutput(text => report({ stream: 'stdout', text })),
    answer: createZaruResponseTextCollector(),
    subagents: createZaruSubagentEventTracker(),
    errorText: createErrorText(),
    tools: new Map(),
    backgroundTaskIds: new Set(),
    hitTurnLimit: false,
    lastActivity: '执行引擎启动',
  };

  return {
    /** A chunk of standard output, which may be split anywhere. */
    stdout: createOutputLines(line => {
      const text = line.trim();
      if (text) handleLine(run, text);
    }),

    // Unlike a line of standard output, error text doesn't cancel the finish timer.
    stderr(text: string) {
      run.lastActivity = '终端错误输出';
      run.errorText.add(text);
      errorOutput.add(text);
    },

    /** Reports what is still held back when the engine has ended. */
    end() {
      run.plainOutput.end();
      errorOutput.end();
    },

    /** Takes a record of the session's `updates.jsonl`, or any other raw event. Returns the number of sub-agent events emitted. */
    emitSubagentEvents: (rawEvent: unknown) => emitSubagentEvents(run, rawEvent),

    /** Takes a record of the session's `events.jsonl`, the only place where some engine versions report the turn limit. */
    onLifecycleEvent(event: unknown) {
      const { type, cancellation_context } = recordOf(event);
      if (type !== 'turn_ended' || recordOf(cancellation_context).reason !== 'max_turns_reached') return;
      run.hitTurnLimit = true;
      run.lastActivity = `已达到最大循环次数 ${maxTurns}`;
      // The answer collector is told of the end here because standard output may bring no such
      // event.
      run.answer.accept({ type: 'end', stopReason: 'max_turn_requests' });
      guards.armTurnLimit();
    },

    lastActivity: () => run.lastActivity,
    sessionId: () => run.sessionId,
    answerText: () => run.answer.finalText(),

    /** The run's outcome; throws on an abnormal exit, with the error text as `stderr`. */
    outcome: (exitCode: number | null) => toOutcome(run, exitCode),
  };
}

/** A listener that throws must not end the run; its failure is logged once. */
function createReporter(onProgress: EventStreamOptions['onProgress'], log: Log) {
  let isSinkBroken = false;
  return (event: ZaruProgressEvent) => {
    try {
      onProgress?.(event);
    } catch (error) {
      // The listener is still called for later events; only the logging stops after the first
      // failure.
      if (!isSinkBroken) log('error', `[zaru] 进度上报失败：${error instanceof Error ? error.message : error}`);
      isSinkBroken = true;
    }
  };
}

/**
 * Feeds both standard output and the session's records into the same tracker. The count tells
 * `handleEvent` whether the event has already been reported in this form.
 */
function emitSubagentEvents(run: RunState, rawEvent: unknown): number {
  const events = run.subagents.accept(rawEvent);
  for (const event of events) {
    const state = event.action === 'finished' ? '子任务结束' : '子任务进行中';
    run.lastActivity = `${state} ${event.description || event.subagentId}`.trim();
    run.report(event);
  }
  return events.length;
}

function handleToolEvent(run: RunState, event: ZaruEvent, type: string) {
  const { tools, report } = run;
  const id = toolCallId(event);
  const known = tools.get(id);
  // Updates of a call may carry only its id, so the remembered name comes before the title.
  // Example: a call `use_tool` with `tool_name` "search" is stored as "search"; a later update
  // with just the id finds `use_tool` as raw name, no input, and so shows "search" again.
  const rawName = zaruToolName(event) || metaToolName(event) || known?.rawName || firstPresent(event.title);
  // The engine calls MCP tools through a wrapper tool; show the wrapped tool's name.
  const name = rawName === 'use_tool' ? firstPresent(toolInput(event).tool_name) || known?.name || rawName : rawName;
  // Calls without an id aren't stored, otherwise they would inherit each other's names.
  if (id && name) tools.set(id, { name, rawName });
  // A Map keeps insertion order, so the first key is the call first seen longest ago. At most one
  // entry is added per event, so removing one is enough.
  if (tools.size > rememberedTools) tools.delete(tools.keys().next().value!);
  run.lastActivity = `工具调用 ${name}`;
  const stream = type === 'tool_call_update' ? type : 'tool_call';
  report({ stream, name, toolCallId: id, status: firstPresent(event.status) });
}

function handleEvent(run: RunState, rawEvent: unknown) {
  const { answer, errorText, backgroundTaskIds, guards, report } = run;
  // Any event shows that the engine is still working, so a pending finish is called off first;
  // `end` and `turn_completed` may arm it again below.
  guards.cancelFinish();
  const event = unwrapZaruEvent(rawEvent);
  const type = firstPresent(event.type);
  answer.accept(event);
  const hadSubagentEvents = emitSubagentEvents(run, rawEvent) > 0;
  if (TOOL_EVENT_TYPES.has(type)) return handleToolEvent(run, event, type);
  if (hadSubagentEvents) return;

  const text = typeof event.data === 'string' ? event.data : '';
  switch (type) {
    // Dropped here so that it neither reaches the default report nor changes the last activity.
    case 'available_commands':
      return;
    case 'task_backgrounded': {
      const id = firstPresent(event.task_id, event.taskId);
      if (id) backgroundTaskIds.add(id);
      run.lastActivity = '后台命令运行中';
      return report({ stream: 'engine_event', name: type });
    }
    case 'task_completed':
    case 'task_failed':
    case 'task_cancelled':
      // The id may be at the top level or inside a snapshot, in either spelling. If it isn't
      // found, the task keeps counting as running.
      backgroundTaskIds.delete(
        firstPresent(event.task_id, event.taskId, recordOf(event.task_snapshot).task_id, recordOf(event.taskSnapshot).taskId),
      );
      run.lastActivity = '后台命令结束';
      return report({ stream: 'engine_event', name: type });
    case 'text':
      run.lastActivity = '模型文本输出';
      return report({ stream: 'text', text });
    case 'thought':
      run.lastActivity = '模型思考输出';
      return report({ stream: 'thought', text });
    case 'usage':
      run.lastActivity = '模型响应结束';
      return report({ stream: 'response_end', stopReason: firstPresent(event.stopReason) });
    case 'error':
      run.lastActivity = '执行引擎错误输出';
      // Joins the same buffer as standard error, so it is also searched for overflow phrases; the
      // line break separates successive messages.
      return errorText.add(`${firstPresent(event.message)}\n`);
    case 'max_turns_reached':
      run.lastActivity = '达到最大循环次数';
      run.hitTurnLimit = true;
      return;
    case 'end':
      run.lastActivity = '执行引擎结束';
      run.sessionId = firstPresent(event.sessionId) || run.sessionId;
      if (event.stopReason === 'max_turn_requests') run.hitTurnLimit = true;
      return guards.armFinish(firstPresent(event.stopReason));
    case 'turn_completed': {
      run.lastActivity = '模型任务轮次结束';
      const stopReason = firstPresent(event.stop_reason, event.stopReason);
      answer.accept({ type: 'end', stopReason });
      // With background tasks left, the finish timer is armed at the end of the turn; otherwise
      // that is left to an `end` event.
      if (stopReason.toLowerCase() === 'end_turn' && backgroundTaskIds.size > 0) guards.armFinish(stopReason);
      return;
    }
    default:
      run.lastActivity = `执行事件 ${type || 'unknown'}`;
      return report({ stream: 'engine_event', name: type || 'unknown' });
  }
}

function handleLine(run: RunState, text: string) {
  const event = parseEvent(text);
  // Compared with undefined, because a line `null` or `0` is valid JSON and counts as an event.
  if (event !== undefined) return handleEvent(run, event);
  run.guards.cancelFinish();
  run.lastActivity = '终端标准输出';
  run.plainOutput.add(text);
}

/** Undefined for plain text, which is recognized by its beginning because failing to parse it is slow. */
function parseEvent(text: string): unknown {
  // Lets through whatever could begin a JSON value. A log line such as `[info] done` passes too,
  // fails to parse and is still treated as plain text.
  if (!/^(?:[{["\d-]|(?:true|false|null)$)/.test(text)) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/**
 * The order of the cases matters: the turn limit comes first, whatever the exit code; then
 * success; then an overflow, which is returned and not thrown, so callers must look at `overflow`.
 * Anything else throws, including a null exit code, which Node.js gives for a process ended by a
 * signal.
 */
function toOutcome({ answer, errorText, hitTurnLimit, sessionId, maxTurns }: RunState, exitCode: number | null): ZaruRunOutcome {
  const text = answer.finalText();
  if (hitTurnLimit) return { text: text || '（本轮尚未产生最终结果）', sessionId, overflow: false, status: 'loop_limit', maxTurns };
  if (exitCode === 0) return { text: text || '（任务完成，无文本输出）', sessionId, overflow: false };
  const stderr = errorText.text();
  if (errorText.hasOverflow()) return { text: text || summarizeZaruFailure(stderr), sessionId, overflow: true };
  const reason = summarizeZaruFailure(stderr);
  const summary = readableFailure(reason) || '未收到执行引擎错误详情';
  // Keeps the original reason only if the readable summary replaced it.
  const cause = summary === reason ? undefined : new Error(reason);
  throw Object.assign(new Error(`AI 执行引擎异常退出（${exitCode}）：${summary}`, { cause }), { stderr });
}

/**
 * The name may stand directly in a field or as `name` inside an object such as `function`; direct
 * fields are tried first.
 */
function zaruToolName(event: ZaruEvent) {
  const nested = [event.tool, event.toolUse, event.tool_use, event.function].map(value => recordOf(value).name);
  return firstPresent(event.name, event.toolName, event.tool_name, event.tool, ...nested);
}

const maxPartLength = 200_000;

/** Collects the engine's error text, keeping only its beginning and its end. */
function createErrorText() {
  let start = '';
  let end = '';
  let tail = '';
  let hasOverflow = false;
  return {
    add(text: string) {
      // Checked as the text arrives, because the phrase may be in the part that is dropped.
      hasOverflow ||= overflowPhrases.test(tail + text);
      // Carries the last 100 characters over to the next chunk, more than the longest phrase
      // needs, so "prompt is too" followed by " long" is still recognized.
      tail = (tail + text).slice(-100);
      // Once `start` is full this is 0, and the whole text goes to `end`.
      const free = maxPartLength - start.length;
      start += text.slice(0, free);
      end += text.slice(free);
      // Cut only at twice the limit, so that a long stream isn't copied for every chunk. The kept
      // text can thus reach 600,000 characters: 200,000 of `start` and 400,000 of `end`.
      if (end.length > 2 * maxPartLength) end = end.slice(-maxPartLength);
    },
    hasOverflow: () => hasOverflow,
    text: () => start + end,
  };
}
