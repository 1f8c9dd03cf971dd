import { z } from 'zod';
import type { Tool } from '../../toolServer';
import type { Answer, Connections, TaskSettings } from './connections';

/** A tool with which the model acts outside the project's folder. */
interface CodeTool<Input extends z.ZodRawShape = z.ZodRawShape> extends Pick<Tool<Input>, 'description' | 'input' | 'others'> {
  name: string;
  /** The setting that enables the tool, and the error returned while it is disabled. */
  enabled?: { by(settings: TaskSettings): boolean; refusal: string };
  run(input: z.infer<z.ZodObject<Input>>, connections: Connections): Answer | Promise<Answer>;
}

/** Derives the type of a tool's arguments from its `input`. */
export const codeTool = <Input extends z.ZodRawShape>(tool: CodeTool<Input>) => tool as unknown as CodeTool;

/** Throws unless all the named settings are present. */
export function need(settings: TaskSettings, names: (keyof TaskSettings)[], refusal: string) {
  if (names.some(name => !settings[name])) throw new Error(refusal);
}

/** The model sees the schema, but an argument that doesn't fit is converted, not refused. */
export const lenient = <Schema extends z.ZodType>(schema: Schema, convert: (given: unknown) => z.output<Schema>) =>
  // There is no argument when the schema is listed.
  z.catch(schema, (failed?: { value: unknown }) => convert(failed?.value));

const toText = (value: unknown) => String(value ?? '');
export const text = (schema = z.string()) => lenient(schema, toText);
export const optionalText = () => lenient(z.string().optional(), toText).transform(toText);
/** One of the choices; anything else means the first. */
export const choice = <const Choice extends string>(choices: readonly [Choice, ...Choice[]]) =>
  lenient(z.enum(choices).optional(), () => choices[0]).transform(chosen => chosen ?? choices[0]);
/** Passes any value on: the server judges it. */
export const unchecked = <Schema extends z.ZodType>(schema: Schema) => lenient(schema.optional(), value => value as z.output<Schema>);

/** The settings required for a request to the application. */
export const bridgeSettings = ['bridgeUrl', 'secret', 'sessionId', 'executionId'] as const satisfies (keyof TaskSettings)[];
/** The settings required for a project request to the server. */
export const serverSettings = ['apiBase', 'deviceToken', 'projectId'] as const satisfies (keyof TaskSettings)[];
