import { request as httpRequest } from 'node:http';
import { mayHaveArrived } from '../../lostConnection';

/** The settings of the tool server's task, read from the environment. */
export type TaskSettings = ReturnType<typeof readTaskSettings>;

export function readTaskSettings(variables: Record<string, string | undefined>) {
  const text = (name: string) => variables[name]?.trim() ?? '';
  const address = (name: string) => text(name).replace(/\/+$/, '');
  const isOn = (name: string, absent: boolean) => (absent ? text(name).toLowerCase() !== 'false' : text(name).toLowerCase() === 'true');
  return {
    bridgeUrl: address('QIWU_CODE_INTERACTION_URL'),
    secret: text('QIWU_CODE_PUBLISH_SECRET'),
    sessionId: text('QIWU_CODE_SESSION_ID'),
    executionId: text('QIWU_CODE_EXECUTION_ID'),
    apiBase: address('QIWU_CODE_API_BASE'),
    deviceToken: text('QIWU_DESKTOP_TOKEN'),
    projectId: text('QIWU_CODE_PROJECT_ID'),
    releaseHistoryEnabled: isOn('QIWU_CODE_RELEASE_HISTORY_ENABLED', true),
    collaborationEnabled: isOn('QIWU_CODE_COLLABORATION_ENABLED', true),
    publishProjectEnabled: isOn('QIWU_CODE_PUBLISH_PROJECT_ENABLED', true),
    templateSubmissionEnabled: isOn('QIWU_CODE_TEMPLATE_SUBMISSION_ENABLED', false),
    templateHistoryEnabled: isOn('QIWU_CODE_TEMPLATE_HISTORY_ENABLED', false),
  };
}

export type Answer = Record<string, unknown>;

interface Request {
  query?: Record<string, string>;
  /** Makes the request a POST. */
  body?: unknown;
  /** Without a limit, only the engine ends the wait. */
  limitMs?: number;
  /** The error message when the response has none; the status is appended in brackets. */
  failure: string;
  /** Leaves the status out. */
  plainFailure?: boolean;
  /** Always uses `failure`, ignoring the response's own message. */
  ownWordsOnly?: boolean;
  /** The error message when no response came, although the request may still succeed. */
  unconfirmed?: string;
}

/** Requests to the application and to the server on behalf of the task. */
export function createConnections(settings: TaskSettings) {
  async function send(ask: Ask, address: string, token: string, { query, body, limitMs, failure, ...words }: Request): Promise<Answer> {
    const search = new URLSearchParams(query).toString();
    const response = await ask(search ? `${address}?${search}` : address, {
      method: body === undefined ? 'GET' : 'POST',
      headers: { authorization: `Bearer ${token}`, ...(body !== undefined && { 'content-type': 'application/json' }) },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      ...(limitMs && { signal: AbortSignal.timeout(limitMs) }),
    }).catch(error => {
      throw words.unconfirmed && mayHaveArrived(error) ? new Error(words.unconfirmed, { cause: error }) : error;
    });
    const answer = readRecord(response.text);
    if (response.status >= 200 && response.status < 300) return answer;
    const sentence = words.plainFailure ? failure : `${failure}（${response.status}）`;
    const reason = (!words.ownWordsOnly && typeof answer.error === 'string' && answer.error) || sentence;
    throw Object.assign(new Error(reason), { status: response.status });
  }
  return {
    settings,
    askBridge: (path: string, request: Request) => send(requestWithoutTimeout, settings.bridgeUrl + path, settings.secret, request),
    /** Requests a resource of the task's project. */
    askServer: (resource: string, request: Request) =>
      send(
        askWeb,
        `${settings.apiBase}/code/projects/${encodeURIComponent(settings.projectId)}/${resource}`,
        settings.deviceToken,
        request,
      ),
  };
}
export type Connections = ReturnType<typeof createConnections>;

interface Sent {
  method: string;
  headers: Record<string, string>;
  body?: string;
  signal?: AbortSignal;
}
type Ask = (address: string, request: Sent) => Promise<{ status: number; text: string }>;

const askWeb: Ask = async (address, request) => {
  const response = await fetch(address, request);
  return { status: response.status, text: await response.text() };
};

/** `fetch` times out after five minutes, but a question may wait longer for the user. */
const requestWithoutTimeout: Ask = (address, { body, ...options }) =>
  new Promise((done, fail) => {
    const sent = httpRequest(address, options, async response => {
      try {
        let text = '';
        for await (const piece of response.setEncoding('utf8')) text += piece;
        done({ status: response.statusCode ?? 0, text });
      } catch (error) {
        fail(error);
      }
    });
    sent.once('error', fail).end(body);
  });

function readRecord(text: string): Answer {
  try {
    const value: unknown = JSON.parse(text);
    return value && typeof value === 'object' ? (value as Answer) : {};
  } catch {
    return {};
  }
}
