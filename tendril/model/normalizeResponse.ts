import { toJsonText } from '../clean';
import { checkAgainst, isRecord, type Schema } from '../schema';
import type { AgentTool } from '../types';
import { InvokeError } from './InvokeError';

interface ToolCall {
  function?: { name?: string; arguments?: unknown };
  [field: string]: unknown;
}
export interface Reply {
  choices?: { finish_reason?: string; message?: { content?: string | null; tool_calls?: ToolCall[]; [field: string]: unknown } }[];
  usage?: Record<string, unknown>;
  [field: string]: unknown;
}

const answerKeys = ['action', 'evaluation_previous_goal', 'memory', 'next_goal', 'thinking'];

/** Normalizes the various ways in which models miss the forced tool into one `AgentOutput` call with a validated action. */
export function normalizeResponse(reply: Reply, tools: ReadonlyMap<string, AgentTool>): Reply {
  const choice = reply.choices?.[0];
  if (!choice) throw new Error('No choices in response');
  const message = choice.message;
  if (!message) throw new Error('No message in choice');
  const call = message.tool_calls?.[0];

  let output = safeJsonParse(readOutput(call, message.content));
  if (isRecord(output)) {
    output = { ...output };
    const answer = output as Record<string, unknown>;
    if (isPresent(answer.action)) answer.action = validateAction(safeJsonParse(answer.action), tools);
    else {
      fixing(5);
      answer.action = { wait: { seconds: 1 } };
    }
  }
  // A value that is still not an object is passed on unchanged, and fails the argument validation.
  const text = typeof output === 'string' ? output : toJsonText(output);
  const onlyCall = { ...call, function: { ...call?.function, name: 'AgentOutput', arguments: text } };
  return { ...reply, choices: [{ ...choice, message: { ...message, tool_calls: [onlyCall] } }] };
}

function readOutput(call: ToolCall | undefined, content: string | null | undefined): unknown {
  const given = call?.function?.arguments;
  if (isPresent(given)) {
    const parsed = safeJsonParse(given);
    const name = call!.function!.name;
    if (!name || name === 'AgentOutput') return parsed;
    fixing(1);
    return { action: parsed };
  }
  if (!content) throw new Error('No tool_call nor message content is present');
  const text = retrieveJsonFromString(String(content).trim());
  if (text === undefined) throw new Error('No tool_call and the message content does not contain valid JSON');

  let output = safeJsonParse(text);
  if (isRecord(output) && output.name === 'AgentOutput') {
    fixing(2);
    output = safeJsonParse(output.arguments);
  }
  if (isRecord(output) && output.type === 'function') {
    fixing(3);
    output = safeJsonParse((output.function as { arguments?: unknown } | undefined)?.arguments);
  }
  const answer = output;
  if (!isRecord(answer) || !answerKeys.some(key => isPresent(answer[key]))) {
    fixing(4);
    output = { action: output };
  }
  return output;
}

/** The action with its input checked and filled in; only its first key counts. */
function validateAction(action: unknown, tools: ReadonlyMap<string, AgentTool>): unknown {
  if (!isRecord(action)) return action;
  const name = Object.keys(action)[0];
  if (name === undefined) return action;
  const tool = tools.get(name);
  if (!tool) throw new InvokeError('INVALID_TOOL_ARGS', `Unknown action "${name}". Available: ${[...tools.keys()].join(', ')}`);

  let input = action[name];
  const field = firstRequired(tool.inputSchema);
  if (field && input !== null && typeof input !== 'object') input = { [field]: input };
  const checked = checkAgainst(tool.inputSchema, input);
  if (!checked.ok) throw new InvokeError('INVALID_TOOL_ARGS', `Invalid input for action "${name}": ${checked.problems.join('; ')}`);
  return { [name]: checked.value };
}

function firstRequired(schema: Schema): string | undefined {
  for (const name of Object.keys(schema.properties ?? {})) if (schema.required?.includes(name)) return name;
}

const isPresent = (value: unknown) => value !== undefined && value !== null && value !== '';

/** The value of a JSON text; anything else comes back unchanged. */
function safeJsonParse(value: unknown): unknown {
  if (typeof value !== 'string') return value;
  try {
    return JSON.parse(value);
  } catch {
    return value; // the caller's validation reports the problem
  }
}

/** The first JSON object in a text: the text itself, or one among other words or in a code block. */
function retrieveJsonFromString(text: string): string | undefined {
  // A malformed reply can contain thousands of braces; the object is expected at one of the first.
  let tries = 0;
  for (let start = text.indexOf('{'); start >= 0 && tries++ < 20; start = text.indexOf('{', start + 1)) {
    const candidate = text.slice(start, endOfObject(text, start));
    if (isRecord(safeJsonParse(candidate))) return candidate;
  }
}

function endOfObject(text: string, start: number): number {
  let depth = 0;
  let isQuoted = false;
  for (let at = start; at < text.length; at++) {
    const sign = text[at];
    if (isQuoted) {
      if (sign === '\\') at++;
      else if (sign === '"') isQuoted = false;
    } else if (sign === '"') isQuoted = true;
    else if (sign === '{') depth++;
    else if (sign === '}' && --depth === 0) return at + 1;
  }
  return text.length;
}

const fixing = (repair: number) => console.warn(`[LLM] #${repair}: fixing tool_call`);
