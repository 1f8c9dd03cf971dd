/*
 * Runs a fixed list of browser tasks against a real chat model and yields one outcome per task.
 * Each round serves a demo site from a folder, opens it, injects the agent, lets it work and then
 * judges the result. The model is called from the test process: the agent's request body comes out
 * to `ask`, and the reply's text and status go back into the page.
 */
import type { Page } from 'playwright';
import { execute, putAgent, type Run, serve } from './agentOnPage';

export interface LiveModel {
  baseURL: string;
  apiKey: string;
  model: string;
}

interface LiveTask {
  title: string;
  /** A package of demo pages, and the page in it. */
  pages: string;
  path: string;
  task: string;
  /**
   * Judges the task by the state of the page or by the answer in `run.data`; it runs only when the
   * agent itself reported success.
   */
  isDone(page: Page, run: Run): Promise<boolean>;
}

const tasks: LiveTask[] = [
  {
    title: '填写注册表单',
    pages: 'startbootstrap-sb-admin-2',
    path: '/register.html',
    task: '在注册表单里填写 First Name 为 Fang、Last Name 为 Wang、邮箱为 fang@example.com，不要提交。',
    isDone: async page =>
      (await page.locator('#exampleFirstName').inputValue()) === 'Fang' &&
      (await page.locator('#exampleLastName').inputValue()) === 'Wang' &&
      (await page.locator('#exampleInputEmail').inputValue()) === 'fang@example.com',
  },
  {
    title: '在多页表格里查找',
    pages: 'startbootstrap-sb-admin-2',
    path: '/tables.html',
    task: '表格里 Zorita Serrano 的薪水（Salary）是多少？只回答数字。',
    // The comma is optional, so both 115,000 and 115000 pass.
    isDone: async (_page, run) => /115,?000/.test(run.data),
  },
  {
    title: '使用自制的下拉框',
    pages: '@tabler/preview/dist',
    path: '/form-elements.html',
    task: '在 "Advanced select" 这个下拉框里选择 Nikola Tesla。',
    isDone: async page => (await page.locator('#select-users').inputValue()) === '4',
  },
];

export interface LiveOutcome {
  title: string;
  isDone: boolean;
  steps: number;
  answer: string;
}

/** Lets a real model do a small set of tasks; each gets a page of its own. The key stays outside the pages. */
export async function* runLiveTasks(
  newPage: () => Promise<Page>,
  packages: string,
  script: string,
  live: LiveModel,
): AsyncGenerator<LiveOutcome> {
  for (const { title, pages, path, task, isDone } of tasks) {
    const page = await newPage();
    try {
      await serve(page, 'http://live.test', `${packages}/${pages}`);
      await page.goto(`http://live.test${path}`);
      const ask = async ({ body }: { body: unknown }) => {
        const response = await fetch(`${live.baseURL}/chat/completions`, {
          method: 'POST',
          headers: { 'content-type': 'application/json', authorization: `Bearer ${live.apiKey}` },
          body: JSON.stringify(body),
        });
        // Passing the status on lets the agent see a refused call, such as a 429, instead of a
        // seeming success.
        return { text: await response.text(), status: response.status };
      };
      // Has to come after `goto`, because a navigation would discard the injected agent.
      await putAgent(page, script, ask, { baseURL: live.baseURL, model: live.model, maxSteps: 15 });
      const run = await execute(page, task);
      const steps = run.history.filter(entry => entry.type === 'step').length;
      // The page is still open while the consumer handles this outcome; it closes when the next
      // one is requested or the loop is left.
      yield { title, isDone: run.success && (await isDone(page, run)), steps, answer: run.data };
    } finally {
      await page.close();
    }
  }
}
