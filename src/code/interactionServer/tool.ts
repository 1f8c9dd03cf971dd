import type { Answer, Connections, TaskSettings } from './connections';

/** One tool of the model. What `run` throws is the sentence that the model gets. */
export interface CodeTool {
  name: string;
  description: string;
  properties?: Record<string, object>;
  required?: string[];
  /** Whether unnamed arguments are forbidden. */
  closed?: boolean;
  /** The switch that turns the tool on, and what a call gets while it is off. */
  enabled?: { by(settings: TaskSettings): boolean; refusal: string };
  run(input: Record<string, unknown>, connections: Connections): Answer | Promise<Answer>;
}

/** Throws unless the environment named everything that a tool needs. */
export function need(settings: TaskSettings, names: (keyof TaskSettings)[], refusal: string) {
  if (names.some(name => !settings[name])) throw new Error(refusal);
}

export const text = (value: unknown) => String(value ?? '');
export const oneOf = (choices: readonly string[], value: unknown) => (choices.includes(text(value)) ? text(value) : choices[0]);

/** What a call to the application for the running task needs. */
export const bridgeSettings = ['bridgeUrl', 'secret', 'sessionId', 'executionId'] as const satisfies (keyof TaskSettings)[];
/** What a question to the server about the project needs. */
export const serverSettings = ['apiBase', 'deviceToken', 'projectId'] as const satisfies (keyof TaskSettings)[];
