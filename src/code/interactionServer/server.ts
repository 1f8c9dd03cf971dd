/*
 * Publishes the model's tools over MCP and runs the one that is called. Listing and calling use
 * the same array and the same switches, so a tool hidden from the list is also refused by name.
 */
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { marketplaceTool } from '../publishing/marketplaceTool';
import { createConnections, readTaskSettings } from './connections';
import { platformTools } from './platformTools';
import { projectTools } from './projectTools';
import type { CodeTool } from './tool';
import { userTools } from './userTools';

const tools: CodeTool[] = [...userTools, ...projectTools, ...platformTools, marketplaceTool];

/** The tools that act outside the project's folder, for the task identified in the environment. */
export function createCodeInteractionServer(variables: Record<string, string | undefined>) {
  // The settings are read once here, so later changes to the variables need a new server.
  const connections = createConnections(readTaskSettings(variables));
  const isOn = ({ enabled }: CodeTool) => !enabled || enabled.by(connections.settings);
  const server = new Server({ name: 'qiwu-code-interaction', version: '1.0.0' }, { capabilities: { tools: {} } });

  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: tools.filter(isOn).map(({ name, description, properties = {}, required = [], closed }) => ({
      name,
      description,
      inputSchema: { type: 'object' as const, properties, required, ...(closed && { additionalProperties: false }) },
    })),
  }));

  server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
    const tool = tools.find(({ name }) => name === params.name);
    if (!tool) throw new Error(`未知工具：${params.name}`);
    // `isOn` is false only for a tool that has `enabled`, which the assertion relies on.
    if (!isOn(tool)) throw new Error(tool.enabled!.refusal);
    const answer = await tool.run(params.arguments ?? {}, connections);
    // The result travels as JSON text; a tool that returns null or undefined yields '{}'.
    return { content: [{ type: 'text', text: JSON.stringify(answer ?? {}) }] };
  });
  return server;
}
