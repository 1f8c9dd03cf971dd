/*
 * Writes the replies about browser automations: proposing a run, changing a step, importing a
 * package, and summing up a recording or a run. Some functions are conditions for the answering
 * rules, and the matching reply function calls its finder again on the same turn. Proposed runs
 * leave a card in the reply's metadata, while a requested change finds its skill through the cards
 * on earlier messages.
 */
import type { BrowserSkill } from '../../../../common/api/browser';
import { fieldLabel, isAsked, parameterizeRecordedInputs, skillParamFields } from '../../../../common/skill/parameters';
import { replaceStepText } from '../browser/replaceStepText';
import { browserSkills } from '../browser/skillStore';
import { promptOnComputer } from './computerTasks';
import type { Turn } from './turn';

/** The automation that the message picked, or names after "执行" or "运行". */
export function namedSkill({ kit, caller, context, text }: Turn): BrowserSkill | undefined {
  // Only the first picked skill counts, and it needs no keyword. If its id is not among the usable
  // skills the result is undefined, without a fallback to names in the text.
  const picked = context.skillRefs?.[0];
  if (!picked && !/执行|运行/.test(text)) return undefined;
  // The first hit in the store's order wins: '运行日报汇总' finds a skill named 日报 if that one is listed
  // before 日报汇总.
  return browserSkills(kit)
    .usable(caller)
    .find(skill => (picked ? skill.id === picked.id : text.includes(skill.name)));
}

/** The browser's chat proposes the run on a card; other chats open a prompt in the built-in browser of the user's computer. */
export async function proposeRun(turn: Turn): Promise<void> {
  // The assertion holds because the rule that leads here has already found a skill for this turn.
  const skill = namedSkill(turn)!;
  const { name } = skill;
  if (!skill.isEnabled) return turn.run.say(`「${name}」没有开启“允许梧宝使用”，可以在「自动化技能」里手动执行。`);
  if (turn.context.scene !== 'browser')
    return promptOnComputer(turn, { type: 'run_skill_prompt', name }, `已请你电脑上的 AI浏览器 准备执行「${name}」。`);
  addRunCard(turn, skill);
  await turn.run.say(`「${name}」已经准备好，确认后就开始执行。`);
}

function addRunCard({ metadata }: Turn, { id, name, spec }: BrowserSkill) {
  const flow = parameterizeRecordedInputs(JSON.parse(spec));
  // Only the parameters that `isAsked` accepts reach the card. A secret one is sent with an empty
  // value, so its recorded input does not end up in the message; others start with the flow's
  // value or an empty text.
  const parameters = skillParamFields(flow)
    .filter(isAsked)
    .map(field => ({
      name: field.name,
      label: fieldLabel(field),
      ...(field.secret ? { value: '', secret: true } : { value: flow.params?.[field.name] ?? '' }),
    }));
  metadata.browserRunCard = { skillId: id, skillName: name, status: 'awaiting_confirmation', parameters };
}

export const asksForSkillEdit = ({ context, text }: Turn) => context.browserSkillCards?.length && text.includes('帮我修改');

export async function askWhatToChange(turn: Turn): Promise<void> {
  // The blank line separates the analysis from the question, since both go into the same reply.
  if (turn.context.browserRunCard) await analyzeRun(turn).then(() => turn.run.say('\n\n'));
  await turn.run.say('想改哪里？开发服务器只能替换步骤里的文字或网址，例如：把“上架”改成“提交”。');
}

/** The replacement that the message asks for, in the skill that was last shown in the session. */
export function requestedSkillChange({ text, earlier }: Turn) {
  // 把“上架”改成“提交” gives `from` 上架 and `to` 提交. The old text needs at least one character, but the
  // new one may be empty, so `to` must not be tested for truth.
  const [, from, to] = /把\s*[“"「](.+?)[”"」]\s*改[成为]\s*[“"「](.*?)[”"」]/.exec(text) ?? [];
  const card = earlier.flatMap(({ metadata }) => metadata.browserSkillCards ?? []).at(-1);
  return from && card ? { skillId: card.skillId, from, to } : undefined;
}

/** Saves the replacement as a new version of the skill, and proposes a run of it. */
export async function changeSkill(turn: Turn): Promise<void> {
  const { kit, caller, run } = turn;
  const { skillId, from, to } = requestedSkillChange(turn)!;
  const skills = browserSkills(kit);
  const stored = skills.findManaged(caller, skillId);
  const spec = replaceStepText(stored.spec, from, to);
  // Returning here keeps a change without a match from being saved as a new version.
  if (!spec) return run.say(`「${stored.name}」的步骤里没有“${from}”，没有修改。`);
  await run.callTool('update_browser_skill', '修改自动化', () => skills.addVersion(caller, stored, spec, `把“${from}”改成“${to}”`));
  // Read after `addVersion`, so that the card and the version number in the answer describe the
  // saved change.
  const skill = skills.shown(caller, stored);
  if (turn.context.scene === 'browser') addRunCard(turn, skill);
  await run.say(`已把「${skill.name}」里的“${from}”改成“${to}”，保存为版本 ${skill.version}。`);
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
  // A card in the context wins over the attached run, whose content has to be JSON: a parse error
  // ends the reply as failed.
  const card = context.browserRunCard ?? JSON.parse(context.browserRun!.content);
  const { skillName, runError, runTrace = [], fastSteps = 0, escalatedSteps = 0, failedSteps = 0 } = card;
  const counts = `按流程完成 ${fastSteps} 步，AI 接管 ${escalatedSteps} 步，失败 ${failedSteps} 步`;
  await run.say(`「${skillName}」的执行轨迹共 ${runTrace.length} 条：${counts}。${runError ? `\n\n最后的错误是：${runError}` : ''}`);
}
