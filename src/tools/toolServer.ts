import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import type { z } from 'zod';

interface Tool<Input extends z.ZodRawShape> {
  description: string;
  input: Input;
  /** The result is sent as JSON text, unless it is already tool content. A thrown error becomes a tool error. */
  run(input: z.infer<z.ZodObject<Input>>, signal: AbortSignal): unknown;
}

/** Content that is not JSON text, such as a picture. */
export class Picture {
  constructor(
    readonly base64: string,
    readonly mimeType: string,
    readonly caption: unknown,
  ) {}
}

/** A set of tools for a model, served over the Model Context Protocol. */
export function createToolServer(name: string) {
  const server = new McpServer({ name, version: '1.0.0' }, { capabilities: { tools: {} } });
  return {
    server,
    tool<Input extends z.ZodRawShape>(toolName: string, { description, input, run }: Tool<Input>) {
      server.registerTool(toolName, { description, inputSchema: input as z.ZodRawShape }, async (given, { signal }) => {
        const answer = await run(given as z.infer<z.ZodObject<Input>>, signal);
        const text = { type: 'text' as const, text: JSON.stringify(answer instanceof Picture ? answer.caption : (answer ?? {})) };
        if (!(answer instanceof Picture)) return { content: [text] };
        return { content: [text, { type: 'image', data: answer.base64, mimeType: answer.mimeType }] };
      });
    },
  };
}
export type ToolServer = ReturnType<typeof createToolServer>;

/** Serves over standard input and output, which are then reserved for the protocol. */
export const serveTools = ({ server }: ToolServer) => server.connect(new StdioServerTransport());
