/*
 * Keeps a registry of work that goes on beside the model's turns and builds the tools with which
 * the model reads, awaits or ends it. A task enters as running and leaves that state once, when
 * its promise settles or when the model kills it, whichever comes first. Ended tasks stay in the
 * map, so their output can still be read later.
 */
import { randomUUID } from 'node:crypto';
import type { Input, Tool } from './tools';

interface NewTask {
  kind: 'command' | 'subagent';
  description: string;
  done: Promise<string>;
  stop(): void;
}

interface BackgroundTask extends NewTask {
  id: string;
  status: 'running' | 'completed' | 'failed' | 'cancelled';
  output: string;
}

export type BackgroundTasks = ReturnType<typeof createBackgroundTasks>;

/** Commands and sub-agents that run in the background while the model continues. */
export function createBackgroundTasks(emit: (event: { type: string; [field: string]: unknown }) => void) {
  const tasks = new Map<string, BackgroundTask>();

  // Ids come from the model, so an unknown one throws, and the agent loop reports that as a failed
  // tool call.
  const find = (id: unknown) => {
    const task = tasks.get(String(id));
    if (!task) throw new Error(`unknown task ${id}`);
    return task;
  };
  const result = ({ id, status, output }: BackgroundTask) => ({ task_id: id, status, output });

  function finish(task: BackgroundTask, status: BackgroundTask['status'], output: string) {
    // The first end counts: a killed task's promise may still settle afterwards, and must neither
    // replace 'cancelled' nor emit a second event.
    if (task.status !== 'running') return;
    Object.assign(task, { status, output });
    if (task.kind === 'command') emit({ type: `task_${status}`, task_id: task.id });
    else emit({ type: 'subagent_finished', subagent_id: task.id, description: task.description, status, output });
  }

  function add(start: NewTask, id: string = randomUUID()): string {
    const task: BackgroundTask = { ...start, id, status: 'running', output: '' };
    tasks.set(id, task);
    // Attached before any tool can wait for the task, so its status is already updated when such a
    // wait resolves.
    task.done.then(
      output => finish(task, 'completed', output),
      error => finish(task, 'failed', String(error.message)),
    );
    // Only commands are announced here; the spawning tool emits the event for a sub-agent itself.
    if (task.kind === 'command') emit({ type: 'task_backgrounded', task_id: id });
    return `task_id: ${id}`;
  }

  // Accepts a single id as well: { subagent_id: 'x' } gives ['x']. With no id at all, the lookup
  // fails for undefined.
  const idsOf = ({ task_ids, task_id, subagent_id }: Input): unknown[] => task_ids ?? [task_id ?? subagent_id];
  const parameters = {
    type: 'object',
    properties: { task_ids: { type: 'array', items: { type: 'string' } }, timeout_sec: { type: 'number' } },
    required: ['task_ids'],
  };
  const tools: Tool[] = [
    {
      name: 'get_command_or_subagent_output',
      description: 'Tells how far background tasks are.',
      parameters,
      run: input => ({ MultiResult: { results: idsOf(input).map(find).map(result) } }),
    },
    {
      name: 'wait_commands_or_subagents',
      description: 'Waits until background tasks have ended, at most timeout_sec seconds (60).',
      parameters,
      async run(input) {
        const waited = idsOf(input).map(find);
        let timer: NodeJS.Timeout | undefined;
        const limit = new Promise(resolve => (timer = setTimeout(resolve, (input.timeout_sec ?? 60) * 1000)));
        // Reaching the limit is no error: tasks that haven't ended are returned as running with
        // empty output. A rejected task counts as ended too.
        await Promise.race([limit, Promise.allSettled(waited.map(task => task.done))]);
        clearTimeout(timer);
        return { MultiResult: { results: waited.map(result) } };
      },
    },
    {
      name: 'kill_command_or_subagent',
      description: 'Ends background tasks.',
      parameters,
      run(input) {
        // All ids are looked up before the loop starts, so one unknown id leaves every task
        // untouched.
        for (const task of idsOf(input).map(find)) {
          task.stop();
          // Recorded at once, without waiting for the stopped work to settle.
          finish(task, 'cancelled', '');
        }
        return 'cancelled';
      },
    },
  ];
  return {
    add,
    tools,
    stopAll() {
      for (const task of tasks.values()) if (task.status === 'running') task.stop();
    },
  };
}
