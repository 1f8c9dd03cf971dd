/*
 * Connects to the enabled tool servers in parallel and wraps what they list as tools for the
 * engine. A failure while connecting or listing is reported and yields an empty list, so the other
 * servers' tools still arrive. The caller holds the returned close function and ends the
 * connections with it.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { getDefaultEnvironment, StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { ToolServerConfig } from './configuration';
import type { Tool } from './tools';

/** Starts the configured tool servers and returns their tools; a server that can't start is skipped. */
export async function startToolServers(servers: Record<string, ToolServerConfig>, onFailure: (name: string, message: string) => void) {
  const clients: Client[] = [];
  const tools = await Promise.all(
    Object.entries(servers)
      .filter(([, server]) => server.enabled !== false)
      .map(async ([name, server]) => {
        const client = new Client({ name: 'zaru', version: '1.0.0' });
        try {
          await client.connect(transportTo(server));
          clients.push(client);
          const listed = await client.listTools();
          return listed.tools.map(tool => toTool(client, name, tool, (server.tool_timeout_sec ?? 60) * 1000));
        } catch (error) {
          onFailure(name, error instanceof Error ? error.message : String(error));
          await client.close().catch(() => {}); // it never ran
          return [];
        }
      }),
  );
  // allSettled lets each client finish closing even when another one fails to.
  return { tools: tools.flat(), close: () => Promise.allSettled(clients.map(client => client.close())) };
}

function transportTo({ command, args, url, env }: ToolServerConfig) {
  // A url wins over a command; without a url, the command must be set.
  if (url) return new StreamableHTTPClientTransport(new URL(url));
  return new StdioClientTransport({ command: command!, args, env: { ...getDefaultEnvironment(), ...env }, stderr: 'ignore' });
}

type ListedTool = Awaited<ReturnType<Client['listTools']>>['tools'][number];

/**
 * The server's name keeps equal tool names apart: server my.docs with tool get page becomes
 * my_docs__get_page, cut at 64 characters. Calls still send the original name.
 */
function toTool(client: Client, server: string, { name, description, inputSchema }: ListedTool, timeout: number): Tool {
  return {
    name: `${server}__${name}`.replace(/[^\w-]/g, '_').slice(0, 64),
    serverTool: name,
    description,
    parameters: inputSchema,
    async run(input, signal) {
      const result = await client.callTool({ name, arguments: input }, undefined, { timeout, signal });
      // Items other than text leave only their type, such as [image].
      const text = (result.content as { type: string; text?: string }[])
        .map(item => (item.type === 'text' ? item.text : `[${item.type}]`))
        .join('\n');
      // Thrown, so that an error the server reports reaches the caller like a failed call.
      if (result.isError) throw new Error(text);
      return text;
    },
  };
}
