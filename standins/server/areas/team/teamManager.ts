import { type Caller, company } from '../../company';
import { type Call, Refusal, type ServerKit } from '../../kit';

/** The calling owner or administrator of a real team. A personal account has no members, departments or profile to manage. */
export function teamManager(kit: ServerKit, call: Pick<Call, 'token'>): Caller {
  const caller = company(kit).manager(call);
  if (caller.team.personal) throw new Refusal(403, '个人账号不能使用团队管理功能', 'FORBIDDEN');
  return caller;
}
