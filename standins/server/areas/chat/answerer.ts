/*
 * Picks the one function that writes the reply to a turn, by trying an ordered list of rules on
 * the message and its context. Tool rules apply in every case, and scripted rules join them only
 * while no model is configured. A turn that matches nothing goes to `converse`, which asks the
 * model or falls back to a fixed answer.
 */
import { askModel, modelSettings } from '../../model';
import { documentText, readStored } from '../../storage';
import {
  analyzeRun,
  asksForSkillEdit,
  askWhatToChange,
  changeSkill,
  describeRecording,
  importSkillPackage,
  namedSkill,
  proposeRun,
  requestedSkillChange,
} from './browserReplies';
import { promptOnComputer, runOnComputer } from './computerTasks';
import { generateMedia } from './mediaTasks';
import * as scripted from './scriptedReplies';
import { assistantName } from './store';
import type { Turn } from './turn';

/**
 * A pattern sees only the message text, while a function sees the whole turn. Any truthy result
 * counts as a match, so finders such as `namedSkill` can serve as conditions.
 */
type Rule = [applies: RegExp | ((turn: Turn) => unknown), reply: (turn: Turn) => Promise<void>];

/** Requests that need a tool, with or without a model. The first matching rule writes the reply. */
const toolRules: Rule[] = [
  [/"qiwu-browser-skill"/, importSkillPackage],
  [({ context }) => context.browserRecordingCard, describeRecording],
  [asksForSkillEdit, askWhatToChange],
  [requestedSkillChange, changeSkill],
  [({ context, text }) => context.browserRunCard || (context.browserRun && /分析|为什么|原因/.test(text)), analyzeRun],
  [namedSkill, proposeRun],
  [
    /教你|演示一遍|录制/,
    turn =>
      promptOnComputer(
        turn,
        { type: 'teach_prompt', reason: '请在网页上演示一遍', intentHint: turn.text },
        '请在 AI浏览器 里演示一遍，我会记下每一步。',
      ),
  ],
  [/电脑|本机|桌面|截图|截屏|文件夹|(写|新建|创建|保存|读).*文件/, turn => runOnComputer(turn, 'desktop')],
  [
    ({ context, text }) => context.scene === 'browser' && /点击|填写|输入|搜索|打开|选择|勾选/.test(text),
    turn => runOnComputer(turn, 'browser'),
  ],
  [/(生成|制作|做).*视频/, turn => generateMedia(turn, 'video')],
  [/(生成|画).*(图片|海报|张图)/, turn => generateMedia(turn, 'image')],
];

/**
 * These come after the tool rules, so a tool word wins: '整理文件夹的计划' contains 文件夹 and goes to the
 * computer, not to `proposePlan`.
 */
const scriptedRules: Rule[] = [
  [({ continued }) => continued, scripted.finishRemainingSteps],
  [/计划/, scripted.proposePlan],
  [/问我/, scripted.askQuestions],
  [/长文/, scripted.writeLongText],
  [/多步/, scripted.reachStepLimit],
  [/模拟失败/, scripted.fail],
];

/** Writes the reply to a message. An exception ends the reply as failed. */
export async function answer(turn: Turn): Promise<void> {
  const rules = modelSettings() ? toolRules : [...toolRules, ...scriptedRules];
  // The patterns carry no `g` flag, so `test` keeps no position from one message to the next.
  const rule = rules.find(([applies]) => (applies instanceof RegExp ? applies.test(turn.text) : applies(turn)));
  return (rule?.[1] ?? converse)(turn);
}

async function converse(turn: Turn): Promise<void> {
  const { kit, run, earlier, text, attachments } = turn;
  if (!modelSettings()) return scripted.sayFixedAnswer(turn);
  run.emit({ type: 'thinking', message: '正在思考' });
  // `isImage` comes from the attachment's kind; the `type` used in the data URL below is the one
  // `readStored` returns.
  const files = attachments.map(({ type, url }) => ({ isImage: type === 'image', ...readStored(kit, url) }));
  // The cut at 20,000 characters applies to each document, not to all of them together.
  const documents = files.filter(file => !file.isImage).map(file => `附件 ${file.name}：\n${documentText(file).slice(0, 20_000)}`);
  const history = earlier.map(({ role, content }) => `${role === 'user' ? '用户' : assistantName}：${content}`);
  const question = {
    task: `你是${assistantName}，团队的 AI 助手。用简体中文和 Markdown 回答用户的最后一条消息。`,
    text: [...history, ...documents, `用户：${text}`].join('\n\n'),
    images: files.filter(file => file.isImage).map(({ type, content }) => `data:${type};base64,${content.toString('base64')}`),
    read: (reply: string) => reply.trim(),
    rules: () => '',
  };
  // The model's answer is awaited whole, so until then the reader sees only the thinking step.
  await run.say(await askModel(question, run.signal));
}
