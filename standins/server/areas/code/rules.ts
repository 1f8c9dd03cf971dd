// What the model does in a code task while none is connected: it asks for a colour, writes a small application that
// runs without any package, tries it, takes its picture, publishes and synchronises when told to, and changes the title.

import type { ChatMessage } from '../device/rules';
import { listPage, smallService } from './smallService';

interface Step {
  tool: RegExp;
  /** `answers`: what the tools gave so far. */
  input(answers: string[]): Record<string, unknown>;
}

interface Plan {
  steps: Step[];
  tell(answers: string[]): string;
}

const rulesStart = '\n\n【';
const colours: Record<string, string> = { 蓝色: '#2563eb', 绿色: '#16a34a', 橙色: '#ea580c' };

/** The user's own words in a code task's prompt; undefined for any other prompt. */
export const codeWish = (prompt: string) =>
  prompt.includes('【当前应用根目录】') ? prompt.slice(0, Math.max(0, prompt.indexOf(rulesStart))).trim() : undefined;

/** The steps of a wish and what is said at their end; undefined where it is none of the application's. */
export function planCodeTask(wish: string): Plan | undefined {
  return planPageTask(wish) ?? planOwnWish(wish);
}

/** The tasks that the workspace page writes. Their long instructions would match several of the rules for a user's own words. */
function planPageTask(wish: string): Plan | undefined {
  const note = /说明(?:使用)?：(.+)/.exec(wish)?.[1];
  if (wish.startsWith('请正式发布当前应用'))
    return { steps: [{ tool: /publish_project$/, input: () => ({ releaseNote: note }) }], tell: ([answer]) => `发布结果：${gist(answer)}` };
  if (wish.startsWith('请把当前模板专用副本')) {
    const [, name, categoryId] = /模板名称：(.*)；模板分类ID：(.*?)。/.exec(wish) ?? [];
    const submit = { tool: /submit_project_template$/, input: () => ({ description: note, name, categoryId }) };
    return { steps: [command('npm run build'), submit], tell: ([, answer]) => `投稿结果：${gist(answer)}` };
  }
  if (wish.startsWith('请修复应用'))
    return { steps: [command('npm run build')], tell: ([answer]) => `没有接入模型，我没有修改代码，只重新运行了构建：\n\n${answer}` };
  if (wish.includes('HTML 介绍页')) {
    const name = /"name":"(.*?)"/.exec(wish)?.[1] ?? '应用';
    return { steps: [writeFile('public/introduction.html', introduction(name))], tell: () => '介绍页已经写好，会随下一次发布上线。' };
  }
  if (wish.includes('marketplace-preparation'))
    return { steps: [], tell: () => '整理上架资料需要接入模型；现在请在开发者中心手动填写并提交。' };
  if (/(?:都有|存在双方)修改：/.test(wish)) {
    const push = { tool: /collaborate_project_code$/, input: () => ({ action: 'push', commitMessage: note ?? '合并双方的修改' }) };
    return { steps: [command(keepBothSides), push], tell: ([, answer]) => `双方的修改都已保留。同步结果：${gist(answer)}` };
  }
  return undefined;
}

const command = (line: string): Step => ({ tool: /run_terminal_command$/, input: () => ({ command: line }) });
const writeFile = (path: string, content: string): Step => ({ tool: /write_file$/, input: () => ({ path, content }) });

/** Takes the markers out of every file in conflict, which leaves both versions in it. */
const keepBothSides = `node -e "const fs=require('fs');for(const file of require('child_process').execSync('git diff --name-only -z --diff-filter=U').toString().split(String.fromCharCode(0)))if(file&&fs.existsSync(file))fs.writeFileSync(file,fs.readFileSync(file,'utf8').replace(/^(<{7}|={7}|>{7}).*/gm,''))"`;

/** The sentence in a tool's answer. */
const gist = (answer = '') => /"(?:message|error)":\s*"([^"]+)"/.exec(answer)?.[1] ?? (answer.startsWith('{') ? '已完成' : answer);

const introduction = (name: string) => `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="qiwu-page" content="introduction">
<title>${name}</title>
<h1>${name}</h1>
<p><a href="./">打开应用</a></p>
`;

function planOwnWish(wish: string): Plan | undefined {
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
    write('public/index.html', ([answer]) => listPage(name, colours[chosenColour(answer)]));
    steps.push({ tool: /run_terminal_command$/, input: () => ({ command: 'npm run build' }) });
    ends.push(([answer]) => `“${name}”已经写好，主题色是${chosenColour(answer)}。可以打开预览查看。`);
  } else if (/(改|换).*标题|标题.*(改|换)/.test(wish)) {
    write('public/index.html', () => listPage(name, colours.蓝色));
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
