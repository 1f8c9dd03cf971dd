import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { CallToolRequestSchema, type CallToolResult, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import { isRecord, messageOf } from '../common/looseValues';

export interface Tool<Input extends z.ZodRawShape> {
  description: string;
  input: Input;
  /** What happens to arguments that `input` doesn't name. Unless this is set, they are dropped. */
  others?: 'forbidden' | 'kept';
  /** Set while the tool is switched off: it isn't listed, and a call fails with this message. */
  refusal?: string;
  /** The result is sent as JSON text, unless it is a picture. The message of a thrown error is sent to the model. */
  run(input: z.infer<z.ZodObject<Input>>, signal: AbortSignal): unknown;
}

/** Content that is not JSON text. */
export class Picture {
  constructor(
    readonly base64: string,
    readonly mimeType: string,
    readonly caption: unknown,
  ) {}
}

/** A set of tools for a model, served over the Model Context Protocol. */
export function createToolServer(name: string) {
  const server = new Server({ name, version: '1.0.0' }, { capabilities: { tools: {} } });
  const tools = new Map<string, Tool<z.ZodRawShape>>();

  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: [...tools]
      .filter(([, { refusal }]) => !refusal)
      .map(([toolName, tool]) => ({ name: toolName, description: tool.description, inputSchema: schemaOf(tool) })),
  }));

  server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    try {
      const tool = tools.get(params.name);
      if (!tool) throw new Error(`未知工具：${params.name}`);
      if (tool.refusal) throw new Error(tool.refusal);
      return contentOf(await tool.run(readInput(tool, params.arguments), signal));
    } catch (error) {
      return { content: [{ type: 'text', text: messageOf(error) }], isError: true };
    }
  });

  return {
    server,
    tool<Input extends z.ZodRawShape>(toolName: string, tool: Tool<Input>) {
      tools.set(toolName, tool as unknown as Tool<z.ZodRawShape>);
    },
  };
}
export type ToolServer = ReturnType<typeof createToolServer>;

/** Serves over standard input and output, which are then reserved for the protocol. */
export const serveTools = ({ server }: ToolServer) => server.connect(new StdioServerTransport());

function readInput({ input, others }: Tool<z.ZodRawShape>, given: unknown = {}) {
  const { data, error } = (others === 'kept' ? z.looseObject(input) : z.object(input)).safeParse(given);
  if (error) throw new Error(`Input validation error:\n${z.prettifyError(error)}`);
  return data;
}

function schemaOf({ input, others }: Tool<z.ZodRawShape>) {
  const schema = z.toJSONSchema(z.object(input), {
    io: 'input',
    target: 'draft-7',
    override({ zodSchema, jsonSchema }) {
      // What an unusable argument is replaced with is no default that the model should know.
      if (zodSchema._zod.def.type === 'catch') delete jsonSchema.default;
      if (isRecord(jsonSchema.additionalProperties)) delete jsonSchema.additionalProperties; // any are allowed, as is usual
    },
  });
  return { ...schema, type: 'object' as const, ...(others === 'forbidden' && { additionalProperties: false }) };
}

function contentOf(answer: unknown): CallToolResult {
  const text = { type: 'text' as const, text: JSON.stringify(answer instanceof Picture ? answer.caption : (answer ?? {})) };
  if (!(answer instanceof Picture)) return { content: [text] };
  return { content: [text, { type: 'image', data: answer.base64, mimeType: answer.mimeType }] };
}
