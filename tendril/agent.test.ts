/*
 * Runs the built script in real pages, with a scripted function in place of the model. Each test
 * serves its own HTML or a package's demo pages, installs the agent, runs a task and then checks
 * the page itself as well as the result. The scripted model receives what the agent saw, so it can
 * find an element's index or read text from the prompt before it picks an action. A wrong view of
 * the page therefore fails the test as surely as a wrong action.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { describe, expect, vi } from 'vitest';
import { test } from '../tests/support/page';
import { evaluate, execute, type Model, putAgent, serve } from './testing/agentOnPage';

const root = join(import.meta.dirname, '..');
/**
 * Read when the module loads, so the script has to be built before these tests run.
 */
const script = readFileSync(join(root, 'build/scripts/tendril.js'), 'utf8');
const site = 'http://site.test';

/** A model that replies with the next action of a list; each action sees the page as the model does. */
const inOrder =
  (...answers: Model[]): Model =>
  sight =>
    (answers[sight.step] ?? (() => ({ done: { text: '没有更多步骤', success: false } })))(sight);

const done: Model = () => ({ done: { text: '已完成' } });

/**
 * The source is a directory to serve or a function from path to HTML. Serving is set up before
 * navigation, because the page's first request already depends on it.
 */
async function open(page: Page, source: Parameters<typeof serve>[2], path: string, headers?: Record<string, string>) {
  await serve(page, site, source, headers);
  await page.goto(site + path);
}

describe.concurrent('tasks on pages it has never seen', () => {
  test('fills a form and chooses from a native and a custom select', async ({ page }) => {
    await open(page, join(root, 'node_modules/@tabler/preview/dist'), '/form-elements.html');
    const model = inOrder(
      ({ find }) => ({ input_text: { index: find('placeholder=Required...'), text: '上海栖梧' } }),
      ({ find }) => ({ select_dropdown_option: { index: find('<select >One'), text: 'Two' } }),
      ({ find }) => ({ click_element_by_index: { index: find('<div >Chuck Tesla') } }),
      ({ prompt }) => {
        // The custom select's options are matched by role in the prompt that follows the click,
        // since the list has to be opened before an option can be picked.
        const option = /\[(\d+)\]<div[^\n]*role=option[^\n]*>Nikola Tesla/.exec(prompt)!;
        return { click_element_by_index: { index: Number(option[1]) } };
      },
      done,
    );
    await putAgent(page, script, model);
    expect(await execute(page, '填写表单')).toMatchObject({ success: true, data: '已完成', status: 'completed' });
    // Read from the page's own controls, so an action that merely reports success would not pass.
    // The selects are compared by option value: Two has the value 2 and Nikola Tesla the value 4.
    expect(await page.locator('[name=example-required-input]').inputValue()).toBe('上海栖梧');
    expect(await page.locator('select:has-text("Two")').first().inputValue()).toBe('2');
    expect(await page.locator('#select-users').inputValue()).toBe('4');
  });

  test('pages through a table until the row is there', async ({ page }) => {
    await open(page, join(root, 'node_modules/startbootstrap-sb-admin-2'), '/tables.html');
    await putAgent(
      page,
      script,
      ({ prompt, find }) => {
        // Matches the name, skips four lines and captures the fifth, which holds the salary. While
        // the row is not on the current table page there is no match, and the model clicks Next.
        const row = /Zorita Serrano\n.*\n.*\n.*\n.*\n(.*)/.exec(prompt);
        return row ? { done: { text: row[1]! } } : { click_element_by_index: { index: find('>Next') } };
      },
      { enableMask: false },
    );
    const run = await execute(page, 'Zorita Serrano 的薪水是多少？');
    expect(run.data).toBe('$115,000');
    // The step that calls done is recorded as well, so six entries mean five clicks on Next and
    // one answer.
    expect(run.history.filter(entry => entry.type === 'step')).toHaveLength(6);
  });

  test('acts inside frames and shadow roots', async ({ page }) => {
    // Each part leaves a trace that can be read from outside. The frame's button appends to the
    // frame's title whether clientX is below 250, measured in the frame's own viewport, and the
    // shadow root's button copies its input into the host's title attribute.
    const pages: Record<string, string> = {
      '/': `<iframe src="/inner" style="margin: 40px"></iframe><order-field></order-field><script>
        customElements.define('order-field', class extends HTMLElement {
          connectedCallback() {
            this.attachShadow({ mode: 'open' }).innerHTML = '<input placeholder="订单号"><button>保存</button>';
            this.shadowRoot.querySelector('button').onclick = () => { this.title = this.shadowRoot.querySelector('input').value; };
          }
        });</script>`,
      '/inner':
        '<input placeholder="姓名" oninput="document.title = this.value"><button onmousedown="document.title += event.clientX < 250">确定</button>',
    };
    await open(page, path => pages[path], '/');
    const model = inOrder(
      ({ find }) => ({ input_text: { index: find('姓名'), text: '王芳' } }),
      ({ find }) => ({ click_element_by_index: { index: find('确定') } }),
      ({ find }) => ({ input_text: { index: find('订单号'), text: 'A-7' } }),
      ({ find }) => ({ click_element_by_index: { index: find('保存') } }),
      done,
    );
    await putAgent(page, script, model, { enableMask: false });
    expect((await execute(page, '填写两处')).success).toBe(true);
    // Frame 0 is the main frame, so index 1 is the iframe. The title is the typed name followed by
    // true from the mouse press.
    expect(await page.frames()[1]!.title()).toBe('王芳true');
    expect(await page.locator('order-field').getAttribute('title')).toBe('A-7');
  });

  test('answers from the view that a click has opened within the page', async ({ page }) => {
    // The click changes the address at once but the content 200 ms later, with no page load in
    // between. The agent has to notice the new address and still read the page late enough to see
    // the new view.
    await open(
      page,
      () => `<main><a href="/orders" onclick="event.preventDefault(); history.pushState({}, '', '/orders');
      setTimeout(() => { document.body.innerHTML = '<main><h1>订单</h1><p>共 42 笔</p></main>' }, 200)">订单</a></main>`,
      '/',
    );
    const model = inOrder(
      ({ find }) => ({ click_element_by_index: { index: find('订单') } }),
      ({ prompt }) => ({ done: { text: /共 \d+ 笔/.exec(prompt)?.[0] ?? '没有找到' } }),
    );
    await putAgent(page, script, model, { enableMask: false });
    const run = await execute(page, '有多少笔订单？');
    expect(run.data).toBe('共 42 笔');
    expect(run.history).toContainEqual({ type: 'observation', content: `Page navigated to → ${site}/orders` });
    // Turning the mask off does not turn the panel off.
    expect(await page.locator('#tendril-runtime_agent-panel').isVisible()).toBe(true);
  });
});

/**
 * Returning false from onsubmit keeps the button from navigating away, so the values can still be
 * read afterwards.
 */
const form =
  '<form onsubmit="return false"><input placeholder="城市"><select><option>甲</option><option>乙</option></select><button>提交</button></form>';
const fillForm = inOrder(
  ({ find }) => ({ input_text: { index: find('城市'), text: '杭州' } }),
  ({ find }) => ({ select_dropdown_option: { index: find('<select'), text: '乙' } }),
  ({ find }) => ({ click_element_by_index: { index: find('提交') } }),
  done,
);
const formValues = (page: Page) => page.evaluate(() => [document.querySelector('input')!.value, document.querySelector('select')!.value]);

describe.concurrent('pages that make it hard', () => {
  test('works under the strictest content policy without a single violation', async ({ page }) => {
    // An inline handler would break this policy by itself, so the form loses its onsubmit. Its
    // button becomes type="button" instead, which does not submit.
    await open(
      page,
      () =>
        `<!doctype html><title>严格</title><style>div { position: static !important; opacity: 0 }</style>${form.replace(/ onsubmit="[^"]*"/, '').replace('<button>', '<button type="button">')}`,
      '/',
      {
        'content-security-policy':
          "default-src 'none'; base-uri 'none'; form-action 'none'; require-trusted-types-for 'script'; trusted-types 'none'",
      },
    );
    // Listening starts before the agent is put in the page, so violations caused by its script,
    // styles or markup are all counted.
    await evaluate(page, `window.broken = []; addEventListener('securitypolicyviolation', event => broken.push(event.violatedDirective))`);
    await putAgent(page, script, fillForm);
    const panel = page.locator('#tendril-runtime_agent-panel');
    expect((await execute(page, '填写')).success).toBe(true);
    expect(await formValues(page)).toEqual(['杭州', '乙']);
    // The page's stylesheet tries to force div elements to a static position, which must not reach
    // the panel.
    expect(await panel.evaluate(element => getComputedStyle(element).position)).toBe('fixed');
    expect(await evaluate(page, 'broken')).toEqual([]);
  });

  test('works where the page patches prototypes, replaces timers and removes foreign elements', async ({ page }) => {
    // Each patch hits something an agent is likely to lean on. With the changed toJSON,
    // JSON.stringify turns ['a', 'b'] into the string "[a,b]"; Array.from wraps its argument
    // instead of copying it; timer callbacks do not run; and the observer takes out direct
    // children of body that were not there when the script ran.
    await open(
      page,
      () => `<!doctype html><body>${form}<script>
      Array.prototype.toJSON = function () { return '[' + this.join() + ']'; };
      String.prototype.toJSON = function () { return this + '!'; };
      Object.prototype.title = '多余'; Object.prototype.extend = () => {};
      Array.prototype.each = Array.prototype.forEach; Array.prototype.reduce = function () { return this[0]; };
      Array.prototype.entries = function () { return this.slice(); };
      Array.from = value => [value];
      Element.prototype.remove = function () { throw new Error('remove'); };
      Object.defineProperty(document.querySelector('input'), 'value', { set() {}, get: () => '被拦截', configurable: true });
      window.setTimeout = window.setInterval = window.requestAnimationFrame = () => 0;
      Date.now = () => 0;
      const own = new Set(document.querySelectorAll('*'));
      new MutationObserver(() => { for (const child of [...document.body.children]) if (!own.has(child)) child.parentNode.removeChild(child); })
        .observe(document.body, { childList: true });
    </script></body>`,
      '/',
      { 'content-security-policy': "default-src 'none'; script-src 'unsafe-inline'; require-trusted-types-for 'script'" },
    );
    await putAgent(page, script, fillForm);
    expect(await execute(page, '填写')).toMatchObject({ success: true, data: '已完成' });
    expect(
      await page.evaluate(() => {
        // The page has put its own value property on this input, and that one returns a fixed
        // text. Calling the prototype's getter with the input as receiver reads what the control
        // really holds.
        const input = document.querySelector('input')!;
        return Reflect.get(HTMLInputElement.prototype, 'value', input);
      }),
    ).toBe('杭州');
  });

  test('leaves nothing behind when it is disposed', async ({ page }) => {
    await open(page, () => `<div id="app">${form}</div>`, '/');
    const listeners = async () => {
      // A page cannot list its own listeners, so the browser's debugging protocol is asked for
      // those on window.
      const session = await page.context().newCDPSession(page);
      const { result } = await session.send('Runtime.evaluate', { expression: 'window' });
      const found = await session.send('DOMDebugger.getEventListeners', { objectId: result.objectId! });
      return found.listeners.map(listener => listener.type).sort();
    };
    await evaluate(page, script);
    // Taken after the script has loaded, so the comparison covers what creating, running and
    // disposing an agent adds, not what loading does.
    const before = { html: await page.evaluate(() => document.documentElement.outerHTML), listeners: await listeners() };
    // An invalid configuration has to throw before the page controller is created, which the
    // unchanged markup confirms.
    await expect(evaluate(page, `new Tendril({ model: 'm' })`)).rejects.toThrow('Please provide: baseURL, model.');
    expect(await page.evaluate(() => document.documentElement.outerHTML)).toBe(before.html);
    let release!: () => void;
    // Holds back the model's first answer, so highlights and listeners can be observed in the
    // middle of a task.
    const held = new Promise<void>(resolve => (release = resolve));
    await putAgent(page, script, sight => held.then(() => fillForm(sight)));
    const loaded = await listeners();
    const running = execute(page, '填写');
    await page.locator('#playwright-highlight-container > *').first().waitFor({ state: 'attached' });
    expect((await listeners()).length).toBeGreaterThan(loaded.length);
    release();
    expect((await running).success).toBe(true);
    await evaluate(page, 'agent.dispose()');
    // The filled form does not disturb this comparison: typed text and a chosen option change
    // properties, which outerHTML does not show.
    expect(await page.evaluate(() => document.documentElement.outerHTML)).toBe(before.html);
    // Compares types rather than counts, so a listener left behind shows up when its type was
    // absent before.
    expect((await listeners()).filter(type => !before.listeners.includes(type))).toEqual([]);
  });
});

describe.concurrent('the user and the agent', () => {
  test('the panel stops a task whose model never answers', async ({ page }) => {
    await open(page, () => form, '/');
    // A promise that stays pending: the task can end only if the abort signal interrupts the wait
    // for the model.
    await putAgent(page, script, () => new Promise(() => {}));
    const running = execute(page, '填写');
    await page.getByTitle('终止').click();
    expect(await running).toMatchObject({ success: false, data: 'Task aborted', status: 'stopped' });
    // Closing the panel disposes the agent, which is why the next task is refused.
    await page.getByTitle('关闭').click();
    expect(await page.locator('#tendril-runtime_agent-panel').count()).toBe(0);
    await expect(execute(page, '再来')).rejects.toThrow('Tendril has been disposed. Create a new instance.');
  });

  test('a stop while the pointer is moving prevents the click', async ({ page }) => {
    await open(page, () => '<button onclick="document.title = \'按过\'">按</button>', '/');
    await putAgent(page, script, ({ find }) => ({ click_element_by_index: { index: find('按') } }));
    // Disposes the agent at the moment it announces the pointer's move, after the action has begun
    // but before the click. The button would set the title, so an empty title means it was not
    // pressed.
    await evaluate(page, "addEventListener('Tendril::MovePointerTo', () => agent.dispose())");
    expect((await execute(page, '按')).status).toBe('stopped');
    expect(await page.title()).toBe('');
  });

  test('a question is answered in the panel, and a next task can be given there', async ({ page }) => {
    // Like a dialog that traps the focus.
    await open(page, () => `${form}<script>addEventListener('focusin', () => document.querySelector('input').focus())</script>`, '/');
    const tasks: string[] = [];
    await putAgent(page, script, ({ prompt, step }) => {
      // Records the task named in every prompt, which later shows how many requests each task
      // made.
      tasks.push(/<user_request>\n(.*)/.exec(prompt)![1]!);
      if (step === 0) return { ask_user: { question: '哪个城市？' } };
      // The step goes on counting across tasks, so the second task does not ask again. Its prompt
      // has no earlier answer either, as the history starts afresh, and the fallback text is
      // returned.
      return { done: { text: /User answered: (.*)/.exec(prompt)?.[1] ?? '第二个任务' } };
    });
    const running = execute(page, '填写');
    await page.getByText('Question: 哪个城市？').waitFor();
    await page.getByPlaceholder('请回答上面问题，回车提交').click();
    // Typed through the keyboard rather than filled in, so the text lands wherever the focus
    // really is, in spite of the page pulling it back to its own input.
    await page.keyboard.type('苏州');
    await page.keyboard.press('Enter');
    expect((await running).data).toBe('苏州');
    await page.getByPlaceholder('输入新任务，详细描述步骤，回车提交').fill('下一个');
    await page.keyboard.press('Enter');
    await page.getByText('第二个任务').waitFor();
    expect(tasks).toEqual(['填写', '填写', '下一个']);
  });

  test('the mask lights the edges and blocks the page while the panel stays usable', async ({ page }) => {
    // The button covers the whole viewport, so any click that gets through the mask shows in the
    // title.
    await open(page, () => '<button style="position: fixed; inset: 0" onclick="document.title += 1">按</button>', '/');
    const picture = (x: number) => page.screenshot({ clip: { x, y: 300, width: 10, height: 10 } });
    // One sample lies near the left edge, where the mask should glow, and one further in, where
    // the page should look unchanged.
    const before = { edge: await picture(10), inside: await picture(400) };
    let release!: () => void;
    const held = new Promise<void>(resolve => (release = resolve));
    await putAgent(page, script, async () => {
      await held;
      return { done: { text: '' } };
    });
    const running = execute(page, '等待');
    await page.locator('#tendril-runtime_simulator-mask.visible').waitFor();
    // Polled, because the glow may take a while to appear after the mask becomes visible.
    await vi.waitFor(async () => expect(await picture(10)).not.toEqual(before.edge), { timeout: 20_000, interval: 200 });
    expect(await picture(400)).toEqual(before.inside);
    // The same point is clicked again after the task; the title goes from empty to 1 only then, so
    // it was the mask that blocked this click.
    await page.mouse.click(300, 200);
    expect(await page.title()).toBe('');
    await page.getByTitle('展开历史').click();
    await page.getByText('等待', { exact: true }).waitFor();
    release();
    expect((await running).data).toBe('no text provided');
    await page.locator('#tendril-runtime_simulator-mask').waitFor({ state: 'hidden' });
    await page.mouse.click(300, 200);
    expect(await page.title()).toBe('1');
  });
});
