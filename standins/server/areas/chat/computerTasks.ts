/*
 * Hands work to the user's own computer through the device hub. A task is sent once, then the
 * hub's events are followed and translated into events of the run until a result, an error, a stop
 * or a lost connection ends it. Prompts for the built-in browser are only sent, with no wait for
 * an outcome.
 */
import { randomUUID } from 'node:crypto';
import { toolLabel } from '../../../../common/assistantReply';
import { deviceHub } from '../device/hub';
import type { Run } from './run';
import type { Turn } from './turn';

const reconnectMs = 2 * 60_000;
const offline = '你的电脑现在不在线。请打开栖梧AI 电脑助手并登录，然后再试一次。';

function onlineDevice({ kit, caller }: Turn) {
  const hub = deviceHub(kit);
  // With several computers online, the last one in the hub's list is used.
  return hub.devices.findLast(device => device.userId === caller.user.id && hub.isOnline(device.id));
}

/** Sends the request to the user's computer. Its progress becomes the reply's steps and its result the answer. */
export async function runOnComputer(turn: Turn, channel: 'desktop' | 'browser'): Promise<void> {
  const { kit, run, session, text, metadata } = turn;
  const hub = deviceHub(kit);
  const device = onlineDevice(turn);
  if (!device) throw new Error(offline); // a scheduled run would otherwise count as successful
  const taskId = randomUUID();
  metadata.resourceDeviceId = device.id;
  run.emit({ type: 'thinking', message: `正在连接电脑「${device.name}」` });
  hub.send(device.id, { type: 'execute', taskId, task: text, conversationId: session.id, channel });
  // Read right after the send with no await between, so that older events are skipped and an
  // answer from the computer cannot be.
  const started = hub.events.at(-1)!.number;

  // The computer goes on without a connection and reports what it has done once it is back.
  const lost = new AbortController();
  let lostTimer: NodeJS.Timeout | undefined;
  // Without this the timer could outlast the reply.
  run.signal.addEventListener('abort', () => clearTimeout(lostTimer));
  for await (const { number, deviceId, message } of hub.follow(AbortSignal.any([run.signal, lost.signal]))) {
    if (number <= started || deviceId !== device.id) continue;
    if (message.type === 'offline') {
      run.emit({ type: 'thinking', message: '电脑暂时断开了连接，正在等它恢复' });
      // Restarting the timer leaves one countdown of two minutes from the latest disconnection.
      // Only an event of this task cancels it: progress after 90 seconds does, a connection
      // without news does not.
      clearTimeout(lostTimer);
      lostTimer = setTimeout(() => lost.abort(), reconnectMs);
    }
    if (message.taskId !== taskId) continue;
    clearTimeout(lostTimer);
    if (message.type === 'progress') showProgress(run, message.event as Record<string, string | undefined>);
    if (message.type === 'error') throw new Error(String(message.message || '电脑没有完成任务'));
    if (message.type !== 'result') continue;
    run.emit({ type: 'thinking', message: '正在整理结果' });
    return run.emit({ type: 'delta', text: String(message.data || '任务已完成。') });
  }
  // The loop ends without a return only when a signal aborts: either the computer stayed away too
  // long, or the run was stopped and the computer has to be told.
  if (lost.signal.aborted) throw new Error('电脑已断开连接，任务可能没有完成，请在电脑上核对');
  hub.send(device.id, { type: 'stop', taskId });
}

function showProgress(run: Run, { stream, stage, text, name = '', toolCallId: id = '', status = '' }: Record<string, string | undefined>) {
  if (stream === 'text') run.emit({ type: 'delta', text });
  if (stream === 'thought') run.emit({ type: 'reasoning', text });
  if (stream === 'tool_call') run.emit({ type: 'tool_start', id, name, label: toolLabel(name) ?? `调用 ${name}` });
  // A failed or cancelled tool call also closes its step, which would otherwise stay open.
  if (stream === 'tool_call_update' && /completed|failed|cancel/.test(status)) run.emit({ type: 'tool_done', id });
  if (stage) run.emit({ type: 'thinking', message: '正在操作网页' });
}

/** Opens a dialog of the built-in browser on the user's computer. */
export function promptOnComputer(turn: Turn, prompt: Record<string, string>, answer: string): Promise<void> {
  const device = onlineDevice(turn);
  if (device) deviceHub(turn.kit).send(device.id, prompt);
  return turn.run.say(device ? answer : offline);
}
