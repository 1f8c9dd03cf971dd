/*
 * Declares the requests with which a team's managers switch, share and approve what the assistant
 * may use. Skills, plugins and MCP servers share one shape, and grants refer to it by id. The
 * feature lookup is the very operation object of `assistantTable`, so a change there applies here
 * too.
 */
import { operation } from '../contract';
import { assistantTable } from './assistant';

/** A skill, plugin or MCP server of the assistant. */
export interface AssistantExtension {
  id: string;
  name: string;
  description?: string;
  /**
   * The status request for skills carries the opposite flag: to reach `enabled: true`,
   * `setAiAssistantSkillStatus(id, false)` sends `{ disabled: false }`.
   */
  enabled: boolean;
}

/** Lets a member or a department use a skill or an MCP server. */
export interface AssistantGrant {
  id: string;
  /**
   * Nothing in a grant tells whether this is a skill or an MCP server; that follows from the
   * operation that returned it.
   */
  extensionId: string;
  /**
   * Decides how `subjectId` is read, so compare both fields when looking for a grant.
   */
  subjectType: 'member' | 'department';
  subjectId: string;
}

/** What a team's managers decide about the AI assistant: skills, plugins and MCP servers. */
export const assistantAdminTable = {
  getAiAssistantFeature: assistantTable.getFeature,
  listAiAssistantSkillPool: operation('GET /api/enterprise/ai-assistant/skills/manage').returns<{ skills: AssistantExtension[] }>(),
  getAiAssistantSkillGrants: operation('GET /api/enterprise/ai-assistant/skills/*id/grants').returns<{ grants: AssistantGrant[] }>(),
  setAiAssistantSkillStatus: operation('PATCH /api/enterprise/ai-assistant/skills/*id/status', (id: string, disabled: boolean) => ({
    path: { id },
    body: { disabled },
  })).returns<{ skill: AssistantExtension }>(),
  setAiAssistantSkillSharing: operation('PATCH /api/enterprise/ai-assistant/skills/*id/sharing').returns<{ grants: AssistantGrant[] }>(),
  listAiAssistantPlugins: operation('GET /api/enterprise/ai-assistant/plugins').returns<{ plugins: AssistantExtension[] }>(),
  setAiAssistantPluginEnabled: operation('PATCH /api/enterprise/ai-assistant/plugins').returns<{ plugin: AssistantExtension }>(),
  listAiAssistantMcpServers: operation('GET /api/enterprise/ai-assistant/mcp-servers').returns<{ servers: AssistantExtension[] }>(),
  listPendingAiAssistantMcpServers: operation('GET /api/enterprise/ai-assistant/mcp-servers/pending').returns<{
    /**
     * The ids in this list are what the approve and reject operations take in their path.
     */
    servers: AssistantExtension[];
  }>(),
  approveAiAssistantMcpServer: operation('POST /api/enterprise/ai-assistant/mcp-servers/*id/approve').unkeyed().returns<{
    server: AssistantExtension;
  }>(),
  rejectAiAssistantMcpServer: operation('POST /api/enterprise/ai-assistant/mcp-servers/*id/reject').unkeyed().returns<{
    server: AssistantExtension;
  }>(),
  listAiAssistantMcpGrants: operation('GET /api/enterprise/ai-assistant/mcp-grants').returns<{ grants: AssistantGrant[] }>(),
  upsertAiAssistantMcpGrant: operation('PUT /api/enterprise/ai-assistant/mcp-grants').returns<{ grant: AssistantGrant }>(),
  deleteAiAssistantMcpGrant: operation('DELETE /api/enterprise/ai-assistant/mcp-grants/*id').returns<unknown>(),
};
