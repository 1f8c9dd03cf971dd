/*
 * Alternates between asking a model for its next message and running the tools that message calls,
 * until a message calls none or the turn limit is reached. The message list is the shared state:
 * it grows in place, and each request sends all of it. A tool that fails gives the model an error
 * text to work with, while a failed model request rejects the whole run. A sub-agent is a second
 * loop of the same kind with its own message list, registered as a background task so that the
 * first loop can go on.
 */
import { randomUUID } from 'node:crypto';
import type { BackgroundTasks } from './backgroundTasks';
import { askModel, type Message, type ModelSettings, type ToolCall } from './model';
import { type Input, shorten, type Tool } from './tools';

interface AgentRun {
  settings: ModelSettings;
  tools: Tool[];
  maxTurns: number;
  messages: Message[];
  /**
   * Receives each new message for storage; sub-agents run without it, so their messages stay out
   * of the session.
   */
  remember?(message: Message): void;
  emit(event: { type: string; [field: string]: unknown }): void;
  signal?: AbortSignal;
}

/** Lets the model work until it answers without calling a tool. */
export async function runAgent(run: AgentRun): Promise<{ answer: string; hitTurnLimit: boolean }> {
  const { tools, messages, emit } = run;
  const listener = {
    text: (data: string) => emit({ type: 'text', data }),
    thought: (data: string) => emit({ type: 'thought', data }),
  };
  const add = (message: Message) => {
    messages.push(message);
    run.remember?.(message);
  };
  const definitions = tools.map(({ name, description, parameters }) => ({ name, description, parameters }));
  // With maxTurns 2 and a tool call in both replies, the second reply's tools still run, but no
  // third request follows.
  for (let turn = 1; turn <= run.maxTurns; turn++) {
    const message = await askModel(run.settings, messages, definitions, listener, run.signal);
    add(message);
    emit({ type: 'usage', stopReason: message.tool_calls ? 'tool_use' : 'end_turn' });
    if (!message.tool_calls) return { answer: message.content ?? '', hitTurnLimit: false };
    // Calls run one after another, so their results follow the assistant message in the order of
    // the calls, each tied to its call by id.
    for (const call of message.tool_calls) add({ role: 'tool', tool_call_id: call.id, content: await callTool(call, run) });
  }
  return { answer: '', hitTurnLimit: true };
}

async function callTool({ id, function: { name, arguments: text } }: ToolCall, { tools, emit, signal }: AgentRun) {
  const tool = tools.find(each => each.name === name);
  let input: Input = {};
  // Reads toolName, which is declared further down, so it may be called only from the try block
  // on.
  const finish = (status: string, output: unknown) => {
    emit({ type: 'tool_call_update', toolCallId: id, toolName, status, rawOutput: output });
    return shorten(typeof output === 'string' ? output : JSON.stringify(output));
  };
  // Tools of tool servers go through one wrapper tool, which names them in its input.
  const toolName = tool?.serverTool ? 'use_tool' : name;
  try {
    // Parsed inside the try, so that malformed arguments become a failed result instead of ending
    // the run; empty arguments count as {}.
    input = JSON.parse(text || '{}');
    const rawInput = tool?.serverTool ? { tool_name: name, tool_input: input } : input;
    emit({ type: 'tool_call', toolCallId: id, toolName, status: 'in_progress', rawInput });
    if (!tool) throw new Error(`unknown tool ${name}`);
    return finish('completed', (await tool.run(input, signal)) ?? '');
  } catch (error) {
    return finish('failed', `Error: ${error instanceof Error ? error.message : error}`);
  }
}

/** A tool that lets another agent with the same tools work on a part of the task in the background. */
export function spawnSubagentTool(run: Pick<AgentRun, 'settings' | 'tools' | 'maxTurns' | 'emit'>, tasks: BackgroundTasks): Tool {
  return {
    name: 'spawn_subagent',
    description: 'Starts a sub-agent in the background on a part of the task. Its answer is read with wait_commands_or_subagents.',
    parameters: {
      type: 'object',
      properties: { description: { type: 'string' }, prompt: { type: 'string' }, subagent_type: { type: 'string' } },
      required: ['description', 'prompt'],
    },
    run({ description, prompt, subagent_type = 'general' }) {
      const id = randomUUID();
      const stop = new AbortController();
      const emitSubagent = (type: string, fields: object) => run.emit({ type, subagent_id: id, description, ...fields });
      emitSubagent('subagent_spawned', { subagent_type, model: run.settings.model });
      // Not awaited: the tool returns the id at once and the answer arrives through the promise.
      const done = runAgent({
        ...run,
        messages: [{ role: 'user', content: String(prompt) }],
        signal: stop.signal,
        // Must follow the spread to replace its emit. Only tool calls are passed on, as progress;
        // the sub-agent's text and usage are dropped.
        emit(event) {
          if (event.type === 'tool_call') emitSubagent('subagent_progress', { progress: String(event.toolName) });
        },
      }).then(({ answer }) => answer);
      // The id is handed over so that the task is found under the same id that the events and the
      // tool's result name.
      tasks.add({ kind: 'subagent', description, done, stop: () => stop.abort() }, id);
      return `Subagent started in background.\nsubagent_id: ${id}\ntype: ${subagent_type}\ndescription: ${description}`;
    },
  };
}
