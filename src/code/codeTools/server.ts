/*
 * Gathers the tools of the four groups into one server, all sharing the connections and settings
 * that are read once, when the server is created.
 */
import { createToolServer } from '../../toolServer';
import { createConnections, readTaskSettings } from './connections';
import { marketplaceTool } from './marketplaceTool';
import { platformTools } from './platformTools';
import { projectTools } from './projectTools';
import { userTools } from './userTools';

/** The tools that act outside the project's folder, for the task identified in the environment. */
export function createCodeInteractionServer(variables: Record<string, string | undefined>) {
  const connections = createConnections(readTaskSettings(variables));
  const tools = createToolServer('qiwu-code-interaction');
  for (const { name, enabled, run, ...tool } of [...userTools, ...projectTools, ...platformTools, marketplaceTool]) {
    // A tool that is switched off is still registered, with the reason for its refusal, so the
    // model can tell the user why it isn't available. A tool without "enabled" has no refusal.
    const refusal = enabled && !enabled.by(connections.settings) ? enabled.refusal : undefined;
    tools.tool(name, { ...tool, refusal, run: input => run(input, connections) });
  }
  return tools;
}
