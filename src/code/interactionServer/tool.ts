import type { Answer, Connections, TaskSettings } from './connections';

/** One tool of the model. The message of an error thrown by `run` is returned to the model. */
export interface CodeTool {
  name: string;
  description: string;
  properties?: Record<string, object>;
  required?: string[];
  /** Whether arguments outside the schema are forbidden. */
  closed?: boolean;
  /** The setting that enables the tool, and the error returned while it is disabled. */
  enabled?: { by(settings: TaskSettings): boolean; refusal: string };
  run(input: Record<string, unknown>, connections: Connections): Answer | Promise<Answer>;
}

/** Throws unless all the named settings are present. */
export function need(settings: TaskSettings, names: (keyof TaskSettings)[], refusal: string) {
  if (names.some(name => !settings[name])) throw new Error(refusal);
}

export const text = (value: unknown) => String(value ?? '');
export const oneOf = (choices: readonly string[], value: unknown) => (choices.includes(text(value)) ? text(value) : choices[0]);

/** The settings required for a request to the application. */
export const bridgeSettings = ['bridgeUrl', 'secret', 'sessionId', 'executionId'] as const satisfies (keyof TaskSettings)[];
/** The settings required for a project request to the server. */
export const serverSettings = ['apiBase', 'deviceToken', 'projectId'] as const satisfies (keyof TaskSettings)[];
