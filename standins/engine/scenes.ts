import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import type { Session } from './session';

/** What a scene may do; it ends the process by returning an exit code. */
interface Stage {
  session: Session;
  isResumed: boolean;
  emit(event: { type: string; [field: string]: unknown }): void;
  /** Resolves once all output so far has been flushed. */
  drained(): Promise<void>;
  fail(text: string): void;
  /** The variables of the code task's tool server. */
  taskTools: Record<string, string>;
}

const forever = () => new Promise<never>(() => setInterval(() => {}, 60_000));

const stubborn = "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000); process.send('ready')";

/** Starts a long-running child that ignores SIGTERM and holds the engine's output open. Returns its process id. */
async function stubbornChild() {
  const child = spawn(process.execPath, ['-e', stubborn], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  await new Promise(resolve => child.once('message', resolve));
  child.disconnect();
  return child.pid;
}

function answer({ emit, session }: Stage, text = '完成') {
  emit({ type: 'text', data: text });
  emit({ type: 'usage', stopReason: 'end_turn' });
  emit({ type: 'end', sessionId: session.id, stopReason: 'end_turn' });
  return 0;
}

/** Scripted engine behaviours, faulty or just fast, that need no model. */
const scenes: Record<string, (stage: Stage) => number | Promise<number>> = {
  answer,
  subagent(stage) {
    stage.session.update({ sessionUpdate: 'subagent_spawned', subagent_id: 'a1', description: '查资料' });
    return answer(stage);
  },
  silence: forever,
  'silent-resume': stage => (stage.isResumed ? forever() : answer(stage)),
  linger(stage) {
    answer(stage);
    return forever();
  },
  'turn-limit'({ emit, session }) {
    emit({ type: 'thought', data: '继续' });
    emit({ type: 'tool_call', toolCallId: 'read', toolName: 'read_file', status: 'in_progress' });
    // Reported only in the session's file; the process then keeps writing noise instead of exiting.
    session.lifecycle({ type: 'turn_ended', cancellation_context: { reason: 'max_turns_reached' } });
    setInterval(() => process.stderr.write('still here\n'), 50);
    return forever();
  },
  overflow({ emit, fail }) {
    emit({ type: 'text', data: '写到一半' });
    emit({ type: 'usage', stopReason: 'end_turn' });
    fail('This request exceeds the model context window');
    return 1;
  },
  'unknown-session'(stage) {
    if (!stage.isResumed) return answer(stage);
    stage.fail('No Such Session');
    return 1;
  },
  async flood(stage) {
    for (let index = 0; index < 50_000; index++) {
      const toolCallId = `call-${index}`;
      stage.emit({ type: 'tool_call', toolCallId, toolName: 'read_file', rawInput: { path: 'x'.repeat(200) } });
      stage.emit({ type: 'tool_call_update', toolCallId, status: 'completed', rawOutput: 'y'.repeat(200) });
      if (index % 500 === 0) await stage.drained();
    }
    return answer(stage);
  },
  /** 20 MB of plain text, half of it as errors. */
  async noise(stage) {
    const lines = `${'npm warn deprecated '.repeat(4)}\n`.repeat(1000);
    for (let written = 0; written < 20_000_000; written += 2 * lines.length) {
      process.stdout.write(lines);
      process.stderr.write(lines);
      await stage.drained();
    }
    process.stderr.write('last line');
    return answer(stage);
  },
  /** Silent until the user has answered. */
  async question(stage) {
    const { QIWU_CODE_INTERACTION_URL: url, QIWU_CODE_PUBLISH_SECRET: secret, ...task } = stage.taskTools;
    const response = await fetch(`${url}/interaction`, {
      method: 'POST',
      headers: { authorization: `Bearer ${secret}` },
      body: JSON.stringify({ kind: 'plan', sessionId: task.QIWU_CODE_SESSION_ID, executionId: task.QIWU_CODE_EXECUTION_ID }),
    });
    return answer(stage, await response.text());
  },
  identity: stage => answer(stage, stage.taskTools.QIWU_CODE_EXECUTION_ID),
  'full-disk'() {
    writeFileSync('/dev/full', 'x');
    return 0;
  },
  async death({ emit, fail, drained }) {
    emit({ type: 'text', data: '刚开始' });
    fail('engine crashed');
    await drained();
    process.stdout.write('{"type":"te', () => process.kill(process.pid, 'SIGKILL'));
    return forever();
  },
  async deaf({ emit }) {
    process.on('SIGTERM', () => {});
    emit({ type: 'text', data: `pids ${process.pid} ${await stubbornChild()}` });
    return forever();
  },
  async 'child-stays'(stage) {
    return answer(stage, `pids ${await stubbornChild()}`);
  },
  async 'stubborn-child'({ emit }) {
    emit({ type: 'text', data: `pids ${process.pid} ${await stubbornChild()}` });
    return forever();
  },
};

/** The scene that the environment or the task's text asks for, as `zaru-scene:flood`. */
export function findScene(prompt: string) {
  const name = process.env.ZARU_SCENE || /zaru-scene:([a-z-]+)/.exec(prompt)?.[1];
  if (name && !Object.hasOwn(scenes, name)) throw new Error(`unknown scene ${name}; there are ${Object.keys(scenes).join(', ')}`);
  return name ? scenes[name] : undefined;
}
