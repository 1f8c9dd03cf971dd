import { isRecord, recordOf } from '../../common/looseValues';
import { firstText, metaToolName, toolCallId, toolInput, unwrapZaruEvent, type ZaruEvent } from './zaruEvent';

export interface ZaruSubagentEvent {
  stream: 'subagent';
  action: 'spawned' | 'progress' | 'finished';
  subagentId: string;
  description: string;
  subagentType?: string;
  model?: string;
  progress?: string;
  status?: string;
  output?: string;
}

const outputTools = new Set(['get_command_or_subagent_output', 'wait_commands_or_subagents', 'get_task_output', 'wait_tasks']);
const killTools = new Set(['kill_command_or_subagent', 'kill_task']);
const closingStatus = /completed|failed|error|cancelled|canceled/i;
const terminalStatus = /completed|failed|error|cancelled|canceled|stopped|terminated|timed_out/i;
const maxProgressLength = 500;

/** Tracks sub-agents through one engine run's events: their start, progress and outcome. */
export function createZaruSubagentEventTracker() {
  const openCalls = new Map<string, { name: string; input: ZaruEvent }>();
  const spawned = new Map<string, ZaruSubagentEvent>();

  function spawn(subagentId: string, description: string, subagentType: string, model: string) {
    const event: ZaruSubagentEvent = {
      stream: 'subagent',
      action: 'spawned',
      subagentId,
      description: description || '子任务',
      subagentType,
      model,
    };
    spawned.set(subagentId, event);
    return [event];
  }

  function direct(kind: string, event: ZaruEvent): ZaruSubagentEvent[] | undefined {
    const subagentId = firstText(event.subagent_id, event.subagentId, event.child_session_id, event.childSessionId);
    if (!subagentId) return undefined;
    const description = firstText(event.description);
    const start = { stream: 'subagent', subagentId, description } as const;
    if (kind === 'subagent_spawned')
      return spawn(subagentId, description, firstText(event.subagent_type, event.subagentType), firstText(event.model));
    if (kind === 'subagent_progress')
      return [{ ...start, action: 'progress', progress: firstText(event.progress, event.event_text, event.last_event_detail) }];
    if (kind === 'subagent_finished')
      return [{ ...start, action: 'finished', status: firstText(event.status) || 'completed', output: firstText(event.output) }];
    return undefined;
  }

  function spawnResult(input: ZaruEvent, output: unknown) {
    const text = textOf(output);
    const subagentId = firstText(
      recordOf(output).subagent_id,
      recordOf(output).subagentId,
      /(?:^|\n)subagent_id:\s*(\S+)/i.exec(text)?.[1],
    );
    if (!subagentId) return [];
    return spawn(
      subagentId,
      firstText(input.description, valueOfLine(text, 'description')),
      firstText(input.subagent_type, input.subagentType, valueOfLine(text, 'type')),
      firstText(input.model),
    );
  }

  function taskResult(result: unknown): ZaruSubagentEvent[] {
    const { task_id, taskId, subagent_id, subagentId, ...rest } = recordOf(result);
    const known = spawned.get(firstText(task_id, taskId, subagent_id, subagentId));
    if (!known) return []; // not a sub-agent: shell commands use the same tools
    const text = textOf(result);
    const status = firstText(rest.status);
    const start = { stream: 'subagent', subagentId: known.subagentId, description: known.description } as const;
    if (terminalStatus.test(status)) return [{ ...start, action: 'finished', progress: '', status, output: text }];
    return [{ ...start, action: 'progress', progress: text.slice(-maxProgressLength), status: status || 'running', output: '' }];
  }

  function killed(input: ZaruEvent): ZaruSubagentEvent[] {
    const ids = Array.isArray(input.task_ids) ? input.task_ids : [input.task_id ?? input.subagent_id];
    return ids.flatMap(id => {
      const known = spawned.get(firstText(id));
      if (!known) return [];
      const { subagentId, description } = known;
      return [{ stream: 'subagent', action: 'finished', subagentId, description, status: 'cancelled', output: '' } as const];
    });
  }

  return {
    accept(rawEvent: unknown): ZaruSubagentEvent[] {
      const event = unwrapZaruEvent(rawEvent);
      const kind = firstText(event.type, event.sessionUpdate);
      const reported = direct(kind, event);
      if (reported) return reported;

      const id = toolCallId(event);
      if (kind === 'tool_call' && id) openCalls.set(id, { name: nameOfTool(event), input: toolInput(event) });
      if (kind !== 'tool_call_update' || !closingStatus.test(String(event.status ?? ''))) return [];

      const call = openCalls.get(id);
      openCalls.delete(id);
      const name = nameOfTool(event) || call?.name || '';
      const ownInput = toolInput(event);
      const input = Object.keys(ownInput).length > 0 ? ownInput : (call?.input ?? {});
      const output = event.rawOutput ?? event.raw_output ?? event.output;
      if (name === 'spawn_subagent') return spawnResult(input, output);
      if (outputTools.has(name)) return taskResults(output).flatMap(taskResult);
      return killTools.has(name) ? killed(input) : [];
    },
  };
}

function nameOfTool(event: ZaruEvent) {
  return firstText(event.name, event.toolName, event.tool_name, event.tool, recordOf(event.tool).name, event.title, metaToolName(event));
}

const valueOfLine = (text: string, key: string) => new RegExp(`(?:^|\\n)${key}:\\s*([^\\n]+)`, 'i').exec(text)?.[1];

function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  const { text, output, output_for_prompt } = recordOf(value);
  return firstText(text, output, output_for_prompt);
}

function taskResults(output: unknown): unknown[] {
  const { Result, MultiResult, multiResult, multi_result, results } = recordOf(output);
  if (isRecord(Result)) return [Result];
  const list = recordOf(MultiResult ?? multiResult ?? multi_result).results ?? results;
  return Array.isArray(list) ? list : [];
}
