// Replies without a model: each shows one state of the chat, so that every card can be reached by typing.

import type { InteractionAnswer, InteractionQuestion } from '../../../../common/api/chat';
import { StepLimit, type Turn } from './turn';

const stepMs = 400;
const examples = [
  '在电脑上写一个文件 notes.txt',
  '制定一个计划',
  '问我几个问题',
  '写一篇长文',
  '分多步执行',
  '模拟失败',
  '生成一张图片',
  '生成一段视频',
];

/**
 * Also serves as a marker: finding it in an earlier message shows that the hint was already given.
 */
const noModel = '开发服务器没有接入模型，这是固定的回答。';

/** The first such answer in a session also says what can be asked. */
export async function sayFixedAnswer({ run, text, attachments, earlier }: Turn): Promise<void> {
  await run.say('先弄清问题，再看看有没有可用的工具。', 'reasoning');
  const files = attachments.length > 0 ? `，以及 ${attachments.length} 个附件` : '';
  await run.say(`收到：“${text.slice(0, 200)}”${files}。${noModel}`);
  // The earlier messages are limited to the latest 20, so the hint returns once the previous fixed
  // answers have moved out of that range.
  if (!earlier.some(({ content }) => content.includes(noModel)))
    await run.say(`\n\n可以试试：${examples.map(example => `“${example}”`).join('、')}。`);
}

/**
 * Shows the plan again after each comment, which becomes an additional last step: three steps and
 * one comment make a plan of four.
 */
export async function proposePlan({ run, text }: Turn): Promise<void> {
  let steps = ['梳理现状和目标', '列出可选方案并比较成本', '排定负责人和时间'];
  for (;;) {
    run.emit({ type: 'thinking', message: '正在制定计划' });
    const content = `**目标**：${text}\n\n${steps.map((step, index) => `${index + 1}. ${step}`).join('\n')}`;
    const answer = await run.ask({ kind: 'plan', title: '实施计划', content });
    // Any answer without a comment counts as consent, including the one that the run gives itself
    // when the user doesn't respond in time.
    if (!('comment' in answer)) break;
    steps = [...steps, answer.comment];
  }
  // A stop makes the pause reject, which leaves the loop, so the remaining steps don't start.
  for (const step of steps) await run.callTool('plan_step', step, () => run.pause(stepMs));
  await run.say(`计划已确认，共 ${steps.length} 步：${steps.join('；')}。`);
}

const choices = (...labels: string[]) => labels.map(label => ({ label }));
const questions: InteractionQuestion[] = [
  { id: 'audience', question: '这次活动面向谁？', options: [{ label: '新客', description: '第一次到店或下单' }, ...choices('会员')] },
  { id: 'channels', question: '在哪些渠道进行？', type: 'multiple', options: choices('门店', '直播间', '小程序') },
  { id: 'budget', question: '预算大约多少？', required: false },
];

export async function askQuestions({ run }: Turn): Promise<void> {
  const answer = await run.ask({ kind: 'questions', questions });
  await run.say(`你的回答是：\n\n${questions.map(({ id, question }) => `- ${question}${describeAnswer(answer, id)}`).join('\n')}`);
}

/**
 * An answer without a list, as after a timeout, and a question that was delegated both read as
 * left to the assistant. Otherwise the chosen options and the user's own text are joined: 门店 and
 * 直播间 without own text give “门店、直播间”.
 */
function describeAnswer(answer: InteractionAnswer, id: string): string {
  const given = 'answers' in answer ? answer.answers.find(({ questionId }) => questionId === id) : undefined;
  if (!given || 'decision' in given) return '由我来决定';
  return 'skipped' in given ? '已跳过' : [...given.selected, given.custom].filter(Boolean).join('、');
}

/** Writes a text of the length that the message asks for, such as "写一篇 20000 字的长文". */
export async function writeLongText({ run, text }: Turn): Promise<void> {
  // “20000 字” gives 20,000. A message without such a number gives 3000, and larger numbers are cut
  // to 50,000.
  const length = Math.min(Number(/(\d+)\s*字/.exec(text)?.[1] ?? 3000), 50_000);
  const paragraph = '好茶讲究**产地**、工艺和火候。鲜叶采下后要经过萎凋、做青、杀青、揉捻和烘焙，每一步都会改变香气和滋味。';
  // Progress is read from the run's state, which grows as `say` emits its pieces. Sections are
  // written whole, so the text can exceed the length by part of a section.
  for (let section = 1; run.state.content.length < length; section++)
    await run.say(`### 第 ${section} 节\n\n${paragraph}\n\n- 水温：95 ℃\n- 投茶量：\`5 g\`\n\n`);
}

export async function reachStepLimit({ run, metadata }: Turn): Promise<void> {
  const steps = ['读取门店销售数据', '汇总各渠道订单', '核对库存'];
  for (const step of steps) await run.callTool('work_step', step, () => run.pause(stepMs));
  // Must be set before the throw, which ends the function. It stays on the reply because `end`
  // only merges its own fields into the metadata.
  metadata.maxTurns = steps.length;
  // The error's class decides the ending: this one becomes `loop_limit`, any other becomes
  // `failed`.
  throw new StepLimit('已达最大步数');
}

export async function finishRemainingSteps({ run }: Turn): Promise<void> {
  await run.callTool('work_step', '完成剩余步骤', () => run.pause(stepMs));
  await run.say('剩余的步骤已经完成。');
}

export async function fail({ run }: Turn): Promise<void> {
  run.emit({ type: 'thinking', message: '正在思考' });
  await run.pause(stepMs);
  throw new Error('AI 服务暂时不可用，请稍后重试');
}
