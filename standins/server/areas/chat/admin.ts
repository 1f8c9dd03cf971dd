/*
 * Answers the assistant's administration calls with two kinds of handler: one returns a fixed
 * empty list, the other ends in a 404. Both call `people.manager` before anything else, and no
 * handler here stores anything.
 */
import { assistantAdminTable } from '../../../../common/api/chat';
import { company } from '../../company';
import { type Area, type Call, Refusal } from '../../kit';

/** This server's assistant has no skills, plugins or MCP servers of its own: the lists are empty, and nothing in them can be changed. */
export const serveAdministration: Area = kit => {
  const people = company(kit);
  const forManagers =
    <Answer>(answer: Answer) =>
    (call: Pick<Call, 'token'>) => {
      people.manager(call);
      return answer;
    };
  // The manager check comes before the 404, so a caller it throws for gets that error and not the
  // not-found one. `thing` only fills in the message: '插件' gives '插件不存在'.
  const missing = (thing: string) => (call: Pick<Call, 'token'>) => {
    people.manager(call);
    throw new Refusal(404, `${thing}不存在`, 'NOT_FOUND');
  };

  kit.serve(assistantAdminTable, {
    listAiAssistantSkillPool: forManagers({ skills: [] }),
    getAiAssistantSkillGrants: missing('技能'),
    setAiAssistantSkillStatus: missing('技能'),
    setAiAssistantSkillSharing: missing('技能'),
    listAiAssistantPlugins: forManagers({ plugins: [] }),
    setAiAssistantPluginEnabled: missing('插件'),
    listAiAssistantMcpServers: forManagers({ servers: [] }),
    listPendingAiAssistantMcpServers: forManagers({ servers: [] }),
    approveAiAssistantMcpServer: missing('MCP 服务'),
    rejectAiAssistantMcpServer: missing('MCP 服务'),
    listAiAssistantMcpGrants: forManagers({ grants: [] }),
    upsertAiAssistantMcpGrant: missing('MCP 服务'),
    deleteAiAssistantMcpGrant: missing('授权'),
  });
};
