// What a scheduled run needs of this section. The shell loads it when the first run is due.
import type { RunRow } from '../../../../../common/api/browser';
import { parameterizeRecordedInputs, skillParamFields } from '../../../../../common/skill/parameters';
import { listOf, recordOf } from '../../../../../common/skill/values';
import type { AutomationApi, BrowserSkill } from '../../../api/browser';
import { openPlan, readServerPlan } from './planStorage';
import { buildRunSpecFromPlan, getLocalRunPlan } from './runPlans';
import { emptyRunRow, shownValue } from './runRows';

export { readRunReply } from './runController';
export { createUnreportedRuns } from './unreportedRuns';

/**
 * The skill's steps as JSON, with the values of its saved run plan, and how many of the plan's rows are left out because they are incomplete. This
 * computer's plan comes before the server's.
 */
export async function buildScheduledRun(
  skillId: string,
  skill: BrowserSkill,
  api: AutomationApi,
): Promise<{ spec: string; leftOut: number }> {
  const spec = parameterizeRecordedInputs(JSON.parse(skill.spec));
  const plan = getLocalRunPlan(skillId) ?? (await readServerPlan(skillId, api));
  const fields = skillParamFields(spec);
  const opened = plan && (await openPlan(skillId, plan, fields));
  const runSpec = buildRunSpecFromPlan(spec, opened, skill);
  const untouched = emptyRunRow(fields);
  const isFilled = (row: RunRow) => Object.entries(row).some(([name, value]) => shownValue(value) !== shownValue(untouched[name]));
  const filled = opened?.mode === 'batch' ? opened.rows.filter(isFilled) : [];
  return { spec: JSON.stringify(runSpec), leftOut: Math.max(0, filled.length - listOf(recordOf(runSpec.runtime).batchRows).length) };
}
