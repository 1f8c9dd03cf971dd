import { uses } from './actions';
import { isSecretInput } from './parameters';
import type { BrowserSkillSpec, BrowserSkillStep, ParamDefinition } from './spec';
import { hasPlaceholder, isRecord, listOf, recordOf, textOf } from './values';

const format = 'qiwu-browser-skill';
const maxPackageLength = 500_000;
const fence = '```';
const localPath = /^([A-Za-z]:[\\/]|\/(Users|home|Volumes|private|var|tmp)\/)/;
/** Any absolute path or home folder, or one that leads upwards. Elsewhere in a flow, a text like this can also be a part of an address. */
const anyPath = /^([A-Za-z]:[\\/]|\/\S|\\\\|\\[\w .-]{2,}\\|~\w*([\\/]|$)|%\w+%|\$[A-Za-z{]|file:)|(^|[\\/])\.\.([\\/]|$)/;
export const namesPath = (text: string) => anyPath.test(text.trim());
const runKeys = new Set(['recordingKey', 'runTrace', 'runSummary']);

export interface PackagedSkill {
  name: string;
  description: string;
  triggers: string;
  siteOrigin: string;
  notes: string;
  spec: BrowserSkillSpec;
}

/** A skill as a text that anybody can paste. */
interface BrowserSkillPackage {
  format: typeof format;
  formatVersion: 1;
  skill: PackagedSkill;
}

export function buildSkillPackageText(skill: Partial<Record<keyof PackagedSkill, string>>): string {
  if (!skill.spec) throw new Error('该技能没有可分享的流程内容');
  const { name = '', description, triggers, siteOrigin, notes } = skill;
  const content: BrowserSkillPackage = {
    format,
    formatVersion: 1,
    skill: {
      name,
      description: description ?? '',
      triggers: triggers ?? '',
      siteOrigin: siteOrigin ?? '',
      notes: notes ?? '',
      spec: prepareSpecForSharing(skill.spec),
    },
  };
  return [
    '这是一个 QIWU 网页技能包。请保持流程结构和定位信息不变，调用 import_browser_skill 导入到我的个人自动化；只导入，不要立即执行。',
    '若存在同名技能，请先告诉我并让我指定新名称，不要覆盖现有技能。',
    `${fence}json`,
    // Three backticks in a script or a note would end the block early.
    JSON.stringify(content).replaceAll(fence, '\\u0060'.repeat(3)),
    fence,
  ].join('\n');
}

/** Removes the sender's private data from a flow: paths, run data, passwords and fixed files. */
export function prepareSpecForSharing(specText: string): BrowserSkillSpec {
  const spec = stripLocalPaths(JSON.parse(specText)) as BrowserSkillSpec;
  for (const flow of flowsOf(spec)) {
    delete flow.runtime; // it tells which values the user has chosen
    const params = recordOf(flow.params);
    for (const [name, value] of Object.entries(params)) if (holdsPath(value)) params[name] = '';
    for (const [name, definition] of Object.entries(recordOf(flow.meta?.paramDefinitions)))
      if (recordOf<ParamDefinition>(definition).secret === true && name in params) params[name] = '';
    for (const step of stepsOf(flow)) makePortable(step);
  }
  return spec;
}

const holdsPath = (value: unknown): boolean =>
  Array.isArray(value) ? value.some(holdsPath) : typeof value === 'string' && value.split('\n').some(namesPath);

/** A place for files that the flow names itself, rather than a value of the run. */
const isOwnPlace = ({ mode, value }: Record<string, unknown>, otherwise?: unknown) => {
  if (mode === 'fixed' || mode === 'folder') return true;
  const given = value ?? otherwise;
  return mode !== 'prompt' && given !== undefined && !hasPlaceholder(textOf(given));
};

function makePortable(step: BrowserSkillStep) {
  const { action } = step;
  const [source, destination] = [recordOf(step.source), recordOf(step.destination)];
  if (uses(action, 'takes files') && isOwnPlace(source, step.value)) {
    step.source = { mode: 'prompt', multiple: source.multiple !== false, title: '选择本次要上传的文件' };
    delete step.value;
  }
  if (uses(action, 'saves files') && isOwnPlace(destination))
    step.destination = { mode: 'downloads', collision: destination.collision || 'rename', fileName: destination.fileName || '' };
  if (isSecretInput(step) && !hasPlaceholder(textOf(step.value))) step.value = '';
}

function stripLocalPaths(value: unknown): unknown {
  if (typeof value === 'string') return localPath.test(value.trim()) ? '' : value;
  if (Array.isArray(value)) return value.map(stripLocalPaths);
  if (!isRecord(value)) return value;
  const kept = Object.entries(value).filter(([key]) => !runKeys.has(key));
  return Object.fromEntries(kept.map(([key, field]) => [key, stripLocalPaths(field)]));
}

/**
 * Reads a pasted package, and throws a user-facing error if the text contains none. Its flow is treated as on sharing: anybody can write a
 * package by hand that takes files from this computer, or puts some on it.
 */
export function parseSkillPackage(pasted: string): BrowserSkillPackage {
  const text = pasted.trim();
  if (!text) throw new Error('请粘贴技能包内容');
  if (text.length > maxPackageLength) throw new Error('技能包过大，无法导入');
  let parsed: unknown;
  try {
    parsed = JSON.parse(jsonPartOf(text));
  } catch {
    throw new Error('无法识别技能包，请确认已复制完整内容');
  }
  const content = recordOf(parsed);
  if (content.format !== format || Number(content.formatVersion) !== 1) throw new Error('这不是受支持的 QIWU 网页技能包');
  const { name, spec } = recordOf(content.skill);
  if (!textOf(name).trim()) throw new Error('技能包缺少技能名称');
  if (!isRecord(spec)) throw new Error('技能包缺少有效流程');
  if (!Array.isArray(spec.steps)) throw new Error('技能包缺少流程步骤');
  const { skill } = parsed as BrowserSkillPackage;
  return { ...(parsed as BrowserSkillPackage), skill: { ...skill, spec: prepareSpecForSharing(JSON.stringify(spec)) } };
}

function jsonPartOf(text: string): string {
  const fenced = /```(?:json)?([\s\S]*?)```/i.exec(text);
  if (fenced) return fenced[1].trim();
  const [start, end] = [text.indexOf('{'), text.lastIndexOf('}')];
  return start >= 0 && end > start ? text.slice(start, end + 1) : text;
}

/** The steps of a flow and of all that are embedded in it. */
export const stepsOfAllFlows = (spec: BrowserSkillSpec) => flowsOf(spec).flatMap(stepsOf);

/** The steps that run a program with the user's rights. */
export const scriptStepsOf = (spec: BrowserSkillSpec) => stepsOfAllFlows(spec).filter(({ action }) => uses(action, 'runs code'));

const stepsOf = (flow: BrowserSkillSpec) => listOf(flow.steps).filter(isRecord) as BrowserSkillStep[];

/** The flows embedded directly in a flow, each with the id of the skill that it was copied from. */
const embeddedIn = (flow: BrowserSkillSpec) =>
  [
    ...Object.entries(recordOf(flow.subflows)),
    ...stepsOf(flow).map(({ skillId, spec }): [string, unknown] => [textOf(skillId), spec]),
  ].filter((copy): copy is [string, BrowserSkillSpec] => isRecord(copy[1]));

/** A flow and all that are embedded in it. */
export const flowsOf = (flow: BrowserSkillSpec): BrowserSkillSpec[] => [flow, ...embeddedIn(flow).flatMap(([, spec]) => flowsOf(spec))];

/** A flow without those embedded in it, and these as the skills that they were copied from. */
export function separateFlows(flow: BrowserSkillSpec): { own: BrowserSkillSpec; embedded: BrowserSkillSpec[] } {
  // The flow also knows the passwords that it hands on.
  const paramDefinitions = Object.assign({}, ...flowsOf(flow).map(({ meta }) => recordOf(meta?.paramDefinitions)));
  const steps = stepsOf(flow).filter(({ action, spec }) => action !== 'subflow' && !isRecord(spec));
  return {
    own: { ...flow, meta: { ...flow.meta, paramDefinitions }, subflows: undefined, steps },
    embedded: embeddedIn(flow).map(([skillId, spec]) => ({ ...spec, meta: { ...spec.meta, skillId } })),
  };
}
