// Scripted responses used without a model, enough to watch an agent work. Keywords in the request select from the tools
// that the agent offers, and the final response reports their results.

import { codeSentences, codeWish, planCodeTask, toolAnswers } from '../code/rules';
import { nextPageStep } from './pageRules';

interface ToolCall {
  id: string;
  type: 'function';
  function: { name: string; arguments: string };
}
export interface ChatMessage {
  role: string;
  content?: string | { type: string; text?: string }[] | null;
  tool_calls?: ToolCall[];
}
export interface ChatTool {
  function: { name: string; parameters?: { properties?: Record<string, unknown> } };
}
interface Answer {
  role: 'assistant';
  content: string | null;
  tool_calls?: ToolCall[];
}

interface Skill {
  words: RegExp;
  tool: RegExp;
  input(wish: string): Record<string, string>;
  tell(result: string, wish: string): string;
}

const quoted = (wish: string) => /[「“"'`]([^」”"'`]+)[」”"'`]/.exec(wish)?.[1];
const address = (wish: string) => /https?:\/\/[^\s，。」”"]+/.exec(wish)?.[0] ?? 'https://example.com';
const fileName = (wish: string) =>
  /[~\w./-]*\w\.[a-z]\w*/i.exec(wish)?.[0] ?? /(?:^|[\s「“"]|名为|叫)([\w\u4e00-\u9fa5-]+\.[a-z]\w*)/i.exec(wish)?.[1] ?? '便签.txt';
const folder = (wish: string) => /(?:^|[^\w.])([~.]?\/[\w./\u4e00-\u9fa5-]*[\w\u4e00-\u9fa5])/.exec(wish)?.[1] ?? '.';

/** In the order in which they are tried. */
const skills: Skill[] = [
  {
    words: /(写|新建|创建|保存|生成).*(文件|便签|笔记|\.\w+)/,
    tool: /write_file$/,
    input: wish => ({ path: fileName(wish), content: quoted(wish) ?? wish }),
    tell: (_result, wish) => `文件“${fileName(wish)}”已经写好。`,
  },
  {
    words: /^(?!.*:\/\/).*(读|打开|看).*\.\w+/,
    tool: /read_file$/,
    input: wish => ({ path: fileName(wish) }),
    tell: result => `文件的内容是：\n\n${result}`,
  },
  { words: /截图|截屏|屏幕/, tool: /screenshot$/, input: () => ({}), tell: () => '已经看过屏幕，截图成功。' },
  {
    words: /(运行|执行).*[「“"'`]|命令/,
    tool: /(run_terminal_cmd|run_terminal_command|bash)$/,
    input: wish => ({ command: quoted(wish) ?? 'date' }),
    tell: result => `命令的输出是：\n\n${result}`,
  },
  {
    words: /https?:\/\//,
    tool: /web_fetch$/,
    input: wish => ({ url: address(wish) }),
    tell: result => `网页的内容开头是：\n\n${result.slice(0, 400)}`,
  },
  {
    words: /安装.*技能/,
    tool: /install_skill$/,
    input: wish => ({ name: /[a-z][\w-]+/i.exec(wish)?.[0] ?? 'weekly-report' }),
    tell: result => `技能已经安装。开发服务器没有接入模型，不会自己照着做。\n\n${result}`,
  },
  { words: /技能/, tool: /list_skills$/, input: () => ({}), tell: result => `可以使用的技能：\n\n${result}` },
  {
    words: /列出|文件夹|目录|哪些文件|什么文件/,
    tool: /list_dir$/,
    input: wish => ({ path: folder(wish) }),
    tell: result => `文件夹里有：\n\n${result}`,
  },
];

export function answerByRules(messages: ChatMessage[], tools: ChatTool[]): Answer {
  const lastUser = messages.findLastIndex(message => message.role === 'user');
  const prompt = textOf(messages[lastUser]);
  const wish = codeWish(prompt) ?? prompt;
  const pageTool = tools.find(tool => tool.function.name === 'AgentOutput');
  if (pageTool) return call('AgentOutput', nextPageStep(wish));
  const pictures = picturesOf(messages[lastUser]);
  if (pictures > 0) return say(`收到 ${pictures} 张图片。开发服务器没有接入识图模型，图片内容无法确认。`);

  const codePlan = wish === prompt ? undefined : planCodeTask(wish);
  if (codePlan) {
    const answers = toolAnswers(messages.slice(lastUser + 1));
    const step = codePlan.steps[answers.length];
    const tool = step && tools.find(entry => step.tool.test(entry.function.name));
    if (step && !tool) return say('这一步需要的工具没有开启。');
    return tool ? call(tool.function.name, step.input(answers)) : say(codePlan.tell(answers));
  }

  const plan = wish.split(/然后|接着|，再|，并|并且|；|\n/).flatMap(part => {
    const skill = skills.find(entry => entry.words.test(part) && tools.some(tool => entry.tool.test(tool.function.name)));
    return skill ? [{ skill, part }] : [];
  });
  const results = messages.slice(lastUser + 1).filter(message => message.role === 'tool');
  const next = plan[results.length];
  if (next) {
    const tool = tools.find(entry => next.skill.tool.test(entry.function.name))!.function;
    return call(tool.name, toInput(next.skill.input(next.part), Object.keys(tool.parameters?.properties ?? {})));
  }
  if (plan.length) return say(plan.map(({ skill, part }, index) => tellResult(skill, part, textOf(results[index]))).join('\n\n'));

  const earlier = messages.slice(0, lastUser).findLast(message => message.role === 'user');
  if (/刚才|上一/.test(wish) && earlier) return say(`你刚才说的是：“${textOf(earlier)}”。`);
  const refusal = '开发服务器没有接入模型，这是固定的回答。';
  if (wish !== prompt)
    return say(`收到：“${wish.slice(0, 200)}”。${refusal}可以试试：\n\n${codeSentences.map(line => `- ${line}`).join('\n')}`);
  const abilities = tools.length ? '可以让我列出文件夹、写文件、读文件、截图、运行“命令”或打开网址。' : '';
  return say(`收到：“${wish.slice(0, 200)}”。${refusal}${abilities}`);
}

function tellResult(skill: Skill, part: string, result: string) {
  return /^\W*error|denied|错误/i.test(result.slice(0, 80)) ? `没有做成：${result}` : skill.tell(result, part);
}

/** Tools use different names for the same parameter: `path`, `file_path`. */
function toInput(wanted: Record<string, string>, names: string[]) {
  return Object.fromEntries(
    Object.entries(wanted).map(([name, value]) => [
      names.includes(name) ? name : (names.find(other => other.includes(name)) ?? name),
      value,
    ]),
  );
}

function textOf(message?: ChatMessage): string {
  const { content } = message ?? {};
  if (typeof content === 'string') return content;
  return (content ?? []).map(part => part.text ?? '').join('\n');
}

const picturesOf = ({ content }: Partial<ChatMessage> = {}) =>
  Array.isArray(content) ? content.filter(part => part.type === 'image_url').length : 0;

const say = (content: string): Answer => ({ role: 'assistant', content });

function call(name: string, input: unknown): Answer {
  const id = `call_${Math.random().toString(36).slice(2, 12)}`;
  return { role: 'assistant', content: null, tool_calls: [{ id, type: 'function', function: { name, arguments: JSON.stringify(input) } }] };
}
