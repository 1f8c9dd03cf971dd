/*
 * Keeps the run plans and run history of browser skills in two record lists. A client saves plans
 * under its own plan IDs and reports a run after the device has finished it; the report adds a
 * history entry and raises the skill's run count. Runs still in progress aren't in the history:
 * they are read from the device hub when runs are listed. Plans are private to their user, while a
 * team's managers also see its runs and running tasks.
 */
import { randomUUID } from 'node:crypto';
import { type BrowserSkillRun, browserAgentTable, type RunningBrowserTask, type ServerRunPlanEntry } from '../../../../common/api/browser';
import type { TraceEntry } from '../../../../common/skill/run';
import { isRecord, listOf } from '../../../../common/skill/values';
import { type Caller, company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { pageOf } from '../../paging';
import { deviceHub } from '../device/hub';
import { seedRuns } from './seed';
import { browserSkills } from './skillStore';

export type StoredRun = BrowserSkillRun & { teamId: string; userId: string };
type StoredPlan = ServerRunPlanEntry & { skillId: string; userId: string };

const keptRuns = 500;
const keptTraceEntries = 200;

/** Run plans and run history. */
export function serveRuns(kit: ServerKit) {
  const people = company(kit);
  const skills = browserSkills(kit);
  const runs = kit.records.list<StoredRun>('browser-runs', seedRuns);
  const plans = kit.records.list<StoredPlan>('browser-run-plans');
  // Matches on the user alone, so even a manager doesn't get a colleague's plans.
  const plansOf = ({ user }: Caller, id: string) => plans.filter(({ skillId, userId }) => skillId === id && userId === user.id);
  // Serves stored runs and devices alike, since both carry a team and a user. The team must match
  // even for a manager.
  const maySee = (caller: Caller, { teamId, userId }: { teamId: string; userId: string }) =>
    teamId === caller.team.id && (caller.isManager || userId === caller.user.id);

  // Looks among the caller's own plans, so another user's plan with the same ID stays. An unknown
  // ID removes nothing, which lets a save use this for new plans too.
  function removePlan(caller: Caller, skillId: string, id: string) {
    const plan = plansOf(caller, skillId).find(({ planId }) => planId === id);
    if (plan) plans.splice(plans.indexOf(plan), 1);
    kit.records.save();
  }

  function runningTasks(caller: Caller): RunningBrowserTask[] {
    const { tasks, devices } = deviceHub(kit);
    // Returning an empty array drops a task: one without a skill, one that has ended, or one whose
    // device is gone or hidden from the caller.
    return tasks.flatMap(({ taskId, deviceId, startedAt, endedAt, skill }) => {
      const device = devices.find(({ id }) => id === deviceId);
      if (!skill || endedAt || !device || !maySee(caller, device)) return [];
      return { taskId, ...skill, status: 'running', startedAt: new Date(startedAt).toISOString(), deviceName: device.name };
    });
  }

  kit.serve(browserAgentTable, {
    listServerRunPlans: call => ({
      plans: plansOf(people.caller(call), call.params.id).map(({ skillId: _skill, userId: _user, ...plan }) => plan),
    }),
    saveServerRunPlan(call) {
      const caller = people.caller(call);
      // Refuses with 404 when the caller can't use the skill, before a plan is touched.
      const { id: skillId } = skills.find(caller, call.params.id);
      const { name, plan, isActive } = call.body ?? {};
      // Has to come before the removal below, so that a refused plan leaves the stored one in
      // place.
      if (!isRecord(plan) || !Array.isArray(plan.rows)) throw new Refusal(400, '执行方案的内容不正确', 'INVALID_PLAN');
      const { planId } = call.params;
      // Saving under an existing ID replaces that plan and moves it to the end of the list.
      removePlan(caller, skillId, planId);
      // Keeps at most one plan active per user and skill. Saving an inactive plan leaves the
      // others as they are.
      if (isActive) for (const other of plansOf(caller, skillId)) other.isActive = false;
      // Keep the device's timestamp: with a later one, the device would treat its own plan as a newer server copy.
      const updatedAt = plan.updatedAt || new Date().toISOString();
      plans.push({ skillId, userId: caller.user.id, planId, name, plan, isActive: isActive === true, updatedAt });
      return {};
    },
    deleteServerRunPlan(call) {
      removePlan(people.caller(call), call.params.id, call.params.planId);
      return {};
    },

    reportBrowserSkillRun(call) {
      const caller = people.caller(call);
      const skill = skills.find(caller, call.params.id);
      const { status, ok, error, startedAt, finishedAt, summary, executionDevice, batch, runTrace } = call.body?.result ?? {};
      // A start that the runner refused is not a run: it has no time, device or trace to list.
      if (error && !startedAt) return { runId: '', recoveryIds: [] };
      const trace = listOf<TraceEntry>(runTrace).slice(0, keptTraceEntries);
      // Without a `status`, `ok` decides, so a report with neither counts as failed.
      const run: StoredRun = {
        id: `browser-run-${randomUUID()}`,
        teamId: caller.team.id,
        userId: caller.user.id,
        skillId: skill.id,
        skillName: skill.name,
        status: status || (ok ? 'success' : 'failed'),
        createdAt: new Date().toISOString(),
        startedAt,
        finishedAt,
        summary: { ...summary, executionDevice, batch },
        trace,
      };
      // Newest first, so the cut below drops the oldest: the 501st run pushes the first one to
      // index 500, where it is removed.
      runs.unshift(run);
      runs.splice(keptRuns);
      // `find` returns the stored skill itself, so this changes the list entry that is saved next.
      skill.runCount++;
      kit.records.save();
      // Each trace entry with a recovery yields one ID made of run and step, such as
      // `browser-run-…:submit`. Entries cut from the trace get none.
      return { runId: run.id, recoveryIds: trace.flatMap(entry => (entry?.recovery ? `${run.id}:${entry.stepId}` : [])) };
    },
    listBrowserSkillRuns(call) {
      const caller = people.caller(call);
      // Filtered before paging, so that page sizes and `hasMore` count just the runs the caller
      // may see.
      const visible = runs.filter(run => maySee(caller, run));
      const { items, page, pagination } = pageOf(visible, call);
      const shown = items.map(({ teamId: _team, userId: _user, ...run }) => run);
      return { runs: shown, running: runningTasks(caller), hasMore: pagination.hasMore, page };
    },
  });
}
