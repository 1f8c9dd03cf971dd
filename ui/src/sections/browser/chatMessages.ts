/*
 * Builds the messages that the workspace puts into the browser chat after a recording, a stopped
 * run or a request to edit a skill. Each one pairs a Chinese sentence with a context of cards:
 * `skillCards` names the skill, and `runCard` adds how a run ended. The functions are pure and
 * send nothing themselves.
 */
import type { Recording } from '../../../../common/recording';
import { endStatusOf } from '../../../../common/skill/verdict';
import type { ReportedRunResult } from '../../api/browser';
import type { AssistantClientContext } from '../../api/chat';
import { runCardResultFields } from './run/progress';
import type { NamedSkill } from './run/runController';

/** A message that the workspace sends to the browser chat on the user's behalf. */
export interface ChatMessage {
  text: string;
  context: AssistantClientContext;
}

const skillCards = ({ id, name }: NamedSkill) => ({
  browserSkillCards: [{ kind: 'browser-skill' as const, skillId: id, skillName: name }],
});

/**
 * The result fields are spread last, so one named like an earlier field would replace it.
 */
const runCard = ({ id, name }: NamedSkill, result: ReportedRunResult) => ({
  browserRunCard: { skillId: id, skillName: name, status: endStatusOf(result), ...runCardResultFields(result) },
});

/** Only a summary of the recording: typed values stay out of the chat. */
export function recordingMessage({ site, steps, intent, durationMs }: Recording, skill: NamedSkill): ChatMessage {
  const actionCounts: Record<string, number> = {};
  // Steps of types a, b, a give { a: 2, b: 1 }; just these counts and the number of steps leave
  // the recording, not the steps.
  for (const { type } of steps) actionCounts[type] = (actionCounts[type] ?? 0) + 1;
  const browserRecordingCard = {
    siteName: site?.name,
    siteOrigin: site?.origin,
    stepCount: steps.length,
    actionCounts,
    summary: intent,
    durationMs,
  };
  return { text: `我演示了一遍网页操作，已保存为技能《${skill.name}》。`, context: { browserRecordingCard, ...skillCards(skill) } };
}

/**
 * Carries the run card alone, which already holds the skill's id and name.
 */
export const analysisMessage = (skill: NamedSkill, result: ReportedRunResult): ChatMessage => ({
  text: `我停止了《${skill.name}》，请根据这次的执行轨迹分析问题出在哪里。`,
  context: runCard(skill, result),
});

/**
 * With a result the chat gets both cards and is asked to change the skill accordingly. Without one
 * it is told to ask first what to change, and spreading the undefined result adds nothing.
 */
export const editMessage = (skill: NamedSkill, result?: ReportedRunResult): ChatMessage => ({
  text: result ? `请根据这次的结果，帮我修改自动化技能《${skill.name}》。` : `请帮我修改自动化技能《${skill.name}》，先问我想改哪里。`,
  context: { ...skillCards(skill), ...(result && runCard(skill, result)) },
});
