// What a scheduled run needs of this section. The shell loads it when the first run is due.
import { parameterizeRecordedInputs, skillParamFields } from '../../../../../common/skill/parameters';
import type { AutomationApi, BrowserSkill } from '../../../api/browser';
import { openPlan, readServerPlan } from './planStorage';
import { buildRunSpecFromPlan, getLocalRunPlan } from './runPlans';

export { readRunReply } from './runController';
export { createUnreportedRuns } from './unreportedRuns';

/** The skill's steps as JSON, with the values of its saved run plan. This computer's plan comes before the server's. */
export async function buildScheduledRunSpec(skillId: string, skill: BrowserSkill, api: AutomationApi): Promise<string> {
  const spec = parameterizeRecordedInputs(JSON.parse(skill.spec));
  const plan = getLocalRunPlan(skillId) ?? (await readServerPlan(skillId, api));
  const opened = plan && (await openPlan(skillId, plan, skillParamFields(spec)));
  return JSON.stringify(buildRunSpecFromPlan(spec, opened, skill));
}
