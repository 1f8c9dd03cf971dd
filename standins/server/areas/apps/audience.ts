import { type Caller, company } from '../../company';
import type { Call, ServerKit } from '../../kit';
import { teamCatalog } from './teamCatalog';

/** For a built-in application without menu grants: identifies the caller, and refuses members outside its audience in the catalog. */
export function audienceCheck(kit: ServerKit, appKey: string) {
  const people = company(kit);
  const catalog = teamCatalog(kit);
  return (call: Pick<Call, 'token'>): Caller => {
    const caller = people.caller(call);
    if (!caller.isManager) catalog.enter(caller, appKey);
    return caller;
  };
}
