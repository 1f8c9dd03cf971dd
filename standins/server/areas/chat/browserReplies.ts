import type { BrowserSkill } from '../../../../common/api/browser';
import { fieldLabel, parameterizeRecordedInputs, skillParamFields } from '../../../../common/skill/parameters';
import { browserSkills } from '../browser/skillStore';
import { promptOnComputer } from './computerTasks';
import type { Turn } from './turn';

/** The automation that the message picked, or names after "执行" or "运行". */
export function namedSkill({ kit, caller, context, text }: Turn): BrowserSkill | undefined {
  const picked = context.skillRefs?.[0];
  if (!picked && !/执行|运行/.test(text)) return undefined;
  return browserSkills(kit)
    .usable(caller)
    .find(skill => (picked ? skill.id === picked.id : text.includes(skill.name)));
}

/** In the browser's chat a run is proposed on a card; from elsewhere the computer's browser is asked to offer it. */
export async function proposeRun(turn: Turn): Promise<void> {
  const { id, name, spec } = namedSkill(turn)!;
  if (turn.context.scene !== 'browser')
    return promptOnComputer(turn, { type: 'run_skill_prompt', name }, `已请你电脑上的 AI浏览器 准备执行「${name}」。`);
  const flow = parameterizeRecordedInputs(JSON.parse(spec));
  const parameters = skillParamFields(flow).map(field => ({
    name: field.name,
    label: fieldLabel(field),
    ...(field.secret ? { value: '', secret: true } : { value: flow.params?.[field.name] ?? '' }),
  }));
  turn.metadata.browserRunCard = { skillId: id, skillName: name, status: 'awaiting_confirmation', parameters };
  await turn.run.say(`「${name}」已经准备好，确认后就开始执行。`);
}

export async function importSkillPackage({ kit, caller, text, run }: Turn): Promise<void> {
  const { name } = await run.callTool('import_skill', '导入自动化', () => browserSkills(kit).importPackage(caller, text));
  await run.say(`已导入自动化「${name}」，可以在「自动化」里查看和执行。`);
}

export async function describeRecording({ context, run }: Turn): Promise<void> {
  const { siteName, siteOrigin, stepCount = 0 } = context.browserRecordingCard!;
  await run.say(`已收到你在${siteName || siteOrigin || '网页'}上的 ${stepCount} 步演示。以后在输入框里输入 / 就能选用这个自动化。`);
}

export async function analyzeRun({ context, run }: Turn): Promise<void> {
  const card = context.browserRunCard ?? JSON.parse(context.browserRun!.content);
  const { skillName, runError, runTrace = [], fastSteps = 0, escalatedSteps = 0, failedSteps = 0 } = card;
  const counts = `按流程完成 ${fastSteps} 步，AI 接管 ${escalatedSteps} 步，失败 ${failedSteps} 步`;
  await run.say(`「${skillName}」的执行轨迹共 ${runTrace.length} 条：${counts}。${runError ? `\n\n最后的错误是：${runError}` : ''}`);
}
