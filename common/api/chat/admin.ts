import { operation } from '../contract';

/** What a team's managers decide about the AI assistant: skills, plugins and MCP servers. */
export const assistantAdminTable = {
  getAiAssistantFeature: operation('GET /api/enterprise/ai-assistant/feature'),
  listAiAssistantSkillPool: operation('GET /api/enterprise/ai-assistant/skills/manage'),
  getAiAssistantSkillGrants: operation('GET /api/enterprise/ai-assistant/skills/*id/grants'),
  setAiAssistantSkillStatus: operation('PATCH /api/enterprise/ai-assistant/skills/*id/status', (id: string, disabled: boolean) => ({
    path: { id },
    body: { disabled },
  })),
  setAiAssistantSkillSharing: operation('PATCH /api/enterprise/ai-assistant/skills/*id/sharing'),
  listAiAssistantPlugins: operation('GET /api/enterprise/ai-assistant/plugins'),
  setAiAssistantPluginEnabled: operation('PATCH /api/enterprise/ai-assistant/plugins'),
  listAiAssistantMcpServers: operation('GET /api/enterprise/ai-assistant/mcp-servers'),
  listPendingAiAssistantMcpServers: operation('GET /api/enterprise/ai-assistant/mcp-servers/pending'),
  approveAiAssistantMcpServer: operation('POST /api/enterprise/ai-assistant/mcp-servers/*id/approve'),
  rejectAiAssistantMcpServer: operation('POST /api/enterprise/ai-assistant/mcp-servers/*id/reject'),
  listAiAssistantMcpGrants: operation('GET /api/enterprise/ai-assistant/mcp-grants'),
  upsertAiAssistantMcpGrant: operation('PUT /api/enterprise/ai-assistant/mcp-grants'),
  deleteAiAssistantMcpGrant: operation('DELETE /api/enterprise/ai-assistant/mcp-grants/*id'),
};
