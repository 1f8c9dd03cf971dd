import { randomUUID } from 'node:crypto';
import { type BrowserSkill, browserAgentTable, type ServerRunPlanEntry } from '../../../../common/api/browser';
import type { Recording } from '../../../../common/recording';
import { company } from '../../company';
import { type Area, Refusal } from '../../kit';
import { matches, pageOf } from '../../paging';
import { compileRecording } from './compileRecording';

const largest = 400_000;

/** A browser skill with the team that it belongs to. */
export interface TeamBrowserSkill extends BrowserSkill {
  teamId: string;
}

/** Demonstrations of web tasks: each becomes a browser skill. */
export const recordings: Area = kit => {
  const people = company(kit);
  const skills = kit.records.list<TeamBrowserSkill>('browser-skills');

  const shown = ({ teamId: _, ...skill }: TeamBrowserSkill): BrowserSkill => skill;
  const plans = kit.records.list<ServerRunPlanEntry & { skillId: string; userId: string }>('browser-run-plans');

  kit.serve(browserAgentTable, {
    listBrowserSkills(call) {
      const { team } = people.caller(call);
      const { source = '', search } = call.filters;
      const found = skills.filter(
        skill => skill.teamId === team.id && (!source || skill.source === source) && matches(search, skill.name, skill.description),
      );
      const { items, page, pagination } = pageOf(found, call);
      return { skills: items.map(shown), hasMore: pagination.hasMore, page, canManageAll: false, hasMarketplace: false };
    },
    getBrowserSkill(call) {
      const { team } = people.caller(call);
      const skill = skills.find(({ id, teamId }) => id === call.params.id && teamId === team.id);
      if (!skill) throw new Refusal(404, '技能不存在或已被删除', 'SKILL_NOT_FOUND');
      return { skill: shown(skill) };
    },
    listServerRunPlans(call) {
      const { user } = people.caller(call);
      const own = plans.filter(({ skillId, userId }) => skillId === call.params.id && userId === user.id);
      return { plans: own.map(({ skillId: _, userId: __, ...plan }) => plan) };
    },
    saveBrowserRecording(call) {
      const { team, member } = people.caller(call);
      const recording = readRecording(call.body?.content);
      const spec = compileRecording(recording);
      const name = spec.meta?.name || '网页技能';
      const taken = new Set(skills.filter(({ teamId }) => teamId === team.id).map(skill => skill.name));
      const skill: BrowserSkill = {
        id: `browser-skill-${randomUUID()}`,
        name: taken.has(name)
          ? `${name} ${Array.from({ length: taken.size + 1 }, (_, index) => index + 2).find(n => !taken.has(`${name} ${n}`))}`
          : name,
        description: recording.intent || `在「${recording.site.name}」的操作`,
        triggers: recording.intent || name,
        notes: String(spec.notes ?? ''),
        siteOrigin: recording.site.origin,
        spec: JSON.stringify(spec),
        isEnabled: true,
        isCreator: true,
        canManage: true,
        scope: 'personal',
        source: 'enterprise',
        category: '',
        memberId: member.id,
        memberName: member.displayName,
        updatedAt: new Date().toISOString(),
        runCount: 0,
        sharedMemberCount: 0,
        sharedDepartmentCount: 0,
      };
      skills.unshift({ ...skill, teamId: team.id });
      kit.records.save();
      return { recordingKey: `recording-${randomUUID()}`, skill };
    },
  });
};

function readRecording(content: unknown): Recording {
  const text = typeof content === 'string' ? content : JSON.stringify(content ?? null);
  if (text.length > largest) throw new Refusal(413, '录制内容过大，请缩短演示后重试', 'RECORDING_TOO_LARGE');
  let recording: Partial<Recording> | null = null;
  try {
    recording = JSON.parse(text);
  } catch {
    // refused below
  }
  if (recording?.version !== 2 || !Array.isArray(recording.steps)) throw new Refusal(400, '录制内容格式不正确', 'INVALID_RECORDING');
  if (!recording.steps.length) throw new Refusal(400, '没有录到任何操作', 'EMPTY_RECORDING');
  return {
    ...(recording as Recording),
    site: { name: '', origin: '', startUrl: '', ...recording.site },
    intent: String(recording.intent ?? ''),
    viewport: recording.viewport ?? { w: 0, h: 0 },
    outcome: recording.outcome ?? null,
  };
}
