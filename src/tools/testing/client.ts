import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js';
import type { ToolServer } from '../../toolServer';

/** Connects to a tool server as the engine does. A tool's result is parsed as JSON; a failure is thrown with its message. */
export async function connectClient({ server }: ToolServer) {
  const client = new Client({ name: 'test', version: '1' });
  const [mine, theirs] = InMemoryTransport.createLinkedPair();
  await Promise.all([server.connect(theirs), client.connect(mine)]);
  return {
    toolNames: async () => (await client.listTools()).tools.map(({ name }) => name),
    schemaOf: async (tool: string) => (await client.listTools()).tools.find(({ name }) => name === tool)?.inputSchema,
    // biome-ignore lint/suspicious/noExplicitAny: each tool has its own result shape
    async call(name: string, input: Record<string, unknown> = {}): Promise<any> {
      const { content, isError } = (await client.callTool({ name, arguments: input })) as {
        content: { text: string }[];
        isError?: boolean;
      };
      if (isError) throw new Error(content[0].text);
      return JSON.parse(content[0].text);
    },
  };
}
