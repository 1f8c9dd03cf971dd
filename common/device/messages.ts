// The messages of a bound computer's WebSocket, in both directions: one JSON object with a `type` per text frame. Both parsers accept any
// text: an unknown message yields undefined, and a field of the wrong type counts as absent.

import { isRecord, recordOf } from '../looseValues';

const record = (value: unknown): Record<string, unknown> => recordOf(value);
const text = (value: unknown) => (typeof value === 'string' ? value : '');
/** Distinguishes a missing id from an invalid one. */
const optionalId = (value: unknown) =>
  value === undefined || value === null ? '' : typeof value === 'object' ? '[invalid]' : String(value);
const flag = (value: unknown) => value === true;
const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
const texts = (value: unknown) => (Array.isArray(value) ? value.filter(entry => typeof entry === 'string') : []);
const any = (value: unknown) => value;

const fromServer = {
  welcome: { deviceName: text },
  capabilities_request: {},
  ping: {},
  unauthorized: {},
  /** `task` is natural language, or a record (also as JSON text) for the structured channels. */
  execute: { taskId: text, task: any, conversationId: text, channel: text, browserExecution: record },
  stop: { taskId: optionalId },
  teach_prompt: { reason: text, intentHint: text },
  run_skill_prompt: { name: text },
  code_task_state: { taskId: text, sessionId: text },
  code_stop_task: { taskId: text, sessionId: text, executionId: text },
  code_project_deleted: { projectId: text, projectName: text, deletedAt: number },
  screenshot: { taskId: text, hint: text },
  navigate: { taskId: text, url: text, newTab: flag },
  upload_file: { taskId: text, fileUrl: text, hint: text },
  capture_media: { taskId: text, hint: text },
  scrape: { taskId: text, payload: record },
  download_file: { taskId: text, fileUrl: text, fileName: text },
  capture_file: { taskId: text, path: text },
};

const fromDevice = {
  ready: { capabilities: texts, safeDirs: texts, clientVersion: text, buildEnv: record, capabilityDiagnostics: record },
  heartbeat: {},
  progress: { taskId: text, event: record },
  result: { taskId: text, success: flag, data: text },
  error: { taskId: text, message: text },
};

type Readers = Record<string, Record<string, (value: unknown) => unknown>>;
type MessageOf<Table extends Readers> = {
  [Type in keyof Table]: { type: Type } & { [Field in keyof Table[Type]]: ReturnType<Table[Type][Field]> };
}[keyof Table];

export type ServerMessage = MessageOf<typeof fromServer>;
export type DeviceMessage = MessageOf<typeof fromDevice>;
/** One message, by its `type`. */
export type ServerMessageOf<Type extends ServerMessage['type']> = Extract<ServerMessage, { type: Type }>;

export const serverMessageTypes = Object.keys(fromServer) as ServerMessage['type'][];

export const readServerMessage = (frame: string) => readMessage(fromServer, frame);
export const readDeviceMessage = (frame: string) => readMessage(fromDevice, frame);

function readMessage<Table extends Readers>(table: Table, frame: string): MessageOf<Table> | undefined {
  const message = parse(frame);
  if (!isRecord(message) || typeof message.type !== 'string' || !Object.hasOwn(table, message.type)) return undefined;
  const fields = Object.entries(table[message.type]).map(([name, read]) => [name, read(message[name])]);
  return { type: message.type, ...Object.fromEntries(fields) };
}

function parse(frame: string): unknown {
  try {
    return JSON.parse(frame);
  } catch {
    return undefined; // not a message
  }
}
