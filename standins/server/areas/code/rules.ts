// What the model does in a code task while none is connected: it asks for a colour, writes a small application that
// runs without any package, tries it, takes its picture, publishes and synchronises when told to, and changes the title.

import type { ChatMessage } from '../device/rules';
import { smallService } from './smallService';

interface Step {
  tool: RegExp;
  /** `answers`: what the tools gave so far. */
  input(answers: string[]): Record<string, unknown>;
}

const rulesStart = '\n\n【';
const colours: Record<string, string> = { 蓝色: '#2563eb', 绿色: '#16a34a', 橙色: '#ea580c' };

/** The user's own words in a code task's prompt; undefined for any other prompt. */
export const codeWish = (prompt: string) =>
  prompt.includes('【当前应用根目录】') ? prompt.slice(0, Math.max(0, prompt.indexOf(rulesStart))).trim() : undefined;

/** The steps of a wish and what is said at their end; undefined where it is none of the application's. */
export function planCodeTask(wish: string): { steps: Step[]; tell(answers: string[]): string } | undefined {
  const name = /[「“"']([^」”"']+)[」”"']/.exec(wish)?.[1] ?? '小应用';
  const steps: Step[] = [];
  const ends: ((answers: string[]) => string)[] = [];
  const write = (path: string, content: (answers: string[]) => string) =>
    steps.push({ tool: /write_file$/, input: answers => ({ path, content: content(answers) }) });

  if (/(做|写|开发|创建|新建|搭建).*(应用|工具|页面|网站|系统)/.test(wish)) {
    const options = Object.keys(colours).map(label => ({ label }));
    const question = { id: 'colour', question: `“${name}”用什么主题色？`, options, type: 'single' };
    steps.push({ tool: /ask_user_questions$/, input: () => ({ questions: [question] }) });
    for (const [path, content] of Object.entries(smallService)) write(path, () => content);
    write('public/index.html', ([answer]) => page(name, chosenColour(answer)));
    steps.push({ tool: /run_terminal_command$/, input: () => ({ command: 'npm run build' }) });
    ends.push(([answer]) => `“${name}”已经写好，主题色是${chosenColour(answer)}。可以打开预览查看。`);
  } else if (/(改|换).*标题|标题.*(改|换)/.test(wish)) {
    write('public/index.html', () => page(name, '蓝色'));
    ends.push(() => `标题已经改为“${name}”。`);
  }
  if (/截图|看.*效果/.test(wish)) {
    steps.push({ tool: /control_current_preview$/, input: () => ({ action: 'refresh' }) });
    const at = steps.length;
    steps.push({ tool: /capture_web_page$/, input: () => ({ path: '/', purpose: '首页' }) });
    ends.push(answers => `页面截图：${answers[at]}`);
  }
  if (/同步|拉取|推送/.test(wish)) {
    const at = steps.length;
    const action = /拉取/.test(wish) ? 'pull' : 'push';
    steps.push({ tool: /collaborate_project_code$/, input: () => ({ action, commitMessage: wish.slice(0, 60) }) });
    ends.push(answers => `同步结果：${answers[at]}`);
  }
  if (/发布|上线/.test(wish)) {
    const at = steps.length;
    steps.push({ tool: /publish_project$/, input: () => ({ releaseNote: /说明[：:]\s*(.+)/.exec(wish)?.[1] ?? wish.slice(0, 200) }) });
    ends.push(answers => `发布结果：${answers[at]}`);
  }
  return steps.length > 0 ? { steps, tell: answers => ends.map(end => end(answers)).join('\n\n') } : undefined;
}

/** What the tools gave since the last request. */
export const toolAnswers = (messages: ChatMessage[]) =>
  messages.filter(({ role }) => role === 'tool').map(({ content }) => (typeof content === 'string' ? content : ''));

function chosenColour(answer = '') {
  return Object.keys(colours).find(label => answer.includes(label)) ?? '蓝色';
}

const page = (title: string, colour: string) => `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
  body { max-width: 40rem; margin: 4rem auto; padding: 0 1rem; font: 1rem/1.6 sans-serif }
  h1, button { color: ${colours[colour]} }
</style>
<h1>${title}</h1>
<form><input name="item" placeholder="添加一项" required> <button>添加</button></form>
<ul></ul>
<script>
  const list = document.querySelector('ul');
  const items = JSON.parse(localStorage.items || '[]');
  const draw = () => list.replaceChildren(...items.map(text => Object.assign(document.createElement('li'), { textContent: text })));
  document.querySelector('form').onsubmit = event => {
    event.preventDefault();
    items.push(event.target.item.value);
    localStorage.items = JSON.stringify(items);
    event.target.reset();
    draw();
  };
  draw();
</script>
`;
