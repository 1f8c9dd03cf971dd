/*
 * Drives the agent's loop without a browser or a real model: a fake page returns fixed state, and
 * a fake fetch answers each request with an action picked by the test. The same fetch decodes the
 * request and keeps its prompts and offered tools, while event listeners note status changes and
 * activities in one list. The tests run tasks and compare these records with the result and the
 * history.
 */
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { PageController } from './PageController';
import { TendrilCore } from './TendrilCore';
import { calling } from './testing/agentOnPage';
import type { AgentTool, TendrilConfig } from './types';

beforeAll(() => {
  // The core keeps its list of used ids on window, which Node lacks, so the global object takes
  // its place.
  vi.stubGlobal('window', globalThis);
  for (const method of ['log', 'warn', 'error', 'debug'] as const) vi.spyOn(console, method).mockImplementation(() => {});
});
afterAll(() => void vi.unstubAllGlobals());

/** A static fake page, for testing the loop's rules without a browser. */
function createPage(url = 'http://page.test/') {
  return {
    getBrowserState: async () => ({ url, title: '', header: 'HEADER', content: 'CONTENT', footer: 'FOOTER' }),
    getLastUpdateTime: async () => Date.now(),
    clickElement: async (index: number) => ({ success: true, message: `clicked ${index}` }),
    scroll: async (given: object) => ({ success: true, message: JSON.stringify(given) }),
    // Rejects on purpose: tasks here still succeed, which shows that a mask that cannot be shown
    // does not end a task.
    showMask: () => Promise.reject(new Error('no mask')),
    hideMask: async () => {},
    cleanUpHighlights: async () => {},
    dispose: vi.fn(),
  };
}

type Action = Record<string, unknown>;

/**
 * The step passed to actions counts requests over the agent's whole life, not per task. The prompt
 * is stored first, so the first request gives memory m1 and step 1 - 1 = 0.
 */
function createAgent(actions: (step: number) => Action, config: Partial<TendrilConfig> = {}) {
  const prompts: string[] = [];
  const systems: string[] = [];
  const offered: string[][] = [];
  const events: string[] = [];
  const agent = new TendrilCore({
    baseURL: 'http://m',
    model: 'm',
    stepDelay: 0,
    pageController: createPage() as unknown as PageController,
    customFetch: (async (_url: unknown, { body }: RequestInit) => {
      const { messages, tools } = JSON.parse(String(body));
      systems.push(messages[0].content);
      prompts.push(messages[1].content);
      // Each alternative requires one property, named after its tool, so the first required name
      // is the tool's name.
      offered.push(tools[0].function.parameters.properties.action.anyOf.map(({ required }: { required: string[] }) => required[0]));
      return new Response(JSON.stringify(calling({ memory: `m${prompts.length}`, action: actions(prompts.length - 1) })));
    }) as typeof fetch,
    ...config,
  });
  // Both listeners write to the same list, so a test can check how status changes and activities
  // interleave.
  agent.addEventListener('statuschange', () => events.push(agent.status));
  agent.addEventListener('activity', event => events.push((event as CustomEvent).detail.type));
  return { agent, prompts, systems, offered, events };
}

const click = { click_element_by_index: { index: 3 } };
const done = { done: { text: '好' } };

describe.concurrent('the loop', () => {
  test('gives the model the task, the history and the page, and runs its actions to the end', async () => {
    const { agent, prompts, systems, events } = createAgent(step => (step ? done : click), {
      language: 'zh-CN',
      instructions: { system: ' 只读 ', getPageInstructions: url => `在 ${url}` },
      transformPageContent: async content => content.toLowerCase(),
    });
    const result = await agent.execute('看一看');
    expect(result).toMatchObject({ success: true, data: '好' });
    expect(agent.lastResult).toBe(result);
    expect(events).toEqual(['running', 'thinking', 'executing', 'executed', 'thinking', 'executing', 'executed', 'completed']);
    expect(systems[0]).toContain('Default working language: **中文**');
    // The second prompt is the first with a finished step in it, and stepIndex 1 prints as Step 2.
    // The clock is masked because it varies. The navigation note appears once, as the address
    // stays the same, and only the content went through the lower-casing hook, not the header or
    // footer.
    expect(prompts[1]!.replace(/Current time: .*/, 'Current time: now')).toBe(`<instructions>
<system_instructions>
只读
</system_instructions>
<page_instructions>
在 http://page.test/
</page_instructions>
</instructions>

<agent_state>
<user_request>
看一看
</user_request>
<step_info>
Step 2 of 40 max possible steps
Current time: now
</step_info>
</agent_state>

<agent_history>
<sys>Page navigated to → http://page.test/</sys>
<step_1>
Evaluation of Previous Step: undefined
Memory: m1
Next Goal: undefined
Action Results: clicked 3
</step_1>
</agent_history>

<browser_state>
HEADER
content
FOOTER

</browser_state>

`);
  });

  test('warns near the limit and ends one step after it', async () => {
    const { agent, prompts } = createAgent(() => click, { maxSteps: 6 });
    expect(await agent.execute('x')).toMatchObject({ success: false, data: 'Step count exceeded maximum limit' });
    expect(agent.status).toBe('error');
    // The loop runs stepIndex 0 to 6 inclusive, hence seven prompts for a limit of 6. The warnings
    // come where 6 - stepIndex is 5 and 2, at indexes 1 and 4.
    expect(prompts).toHaveLength(7);
    expect(prompts[6]).toContain('Step 7 of 6 max possible steps');
    const warned = (text: string) => prompts.findIndex(prompt => prompt.includes(text));
    expect([warned('⚠️ Only 5 steps remaining.'), warned('⚠️ Critical: Only 2 steps left!')]).toEqual([1, 4]);
  });

  test('reminds the model of long waiting until it does something else', async () => {
    const waited = 'You have waited 3 seconds accumulatively.';
    const actions = [{ wait: { seconds: 3 } }, click, click, done];
    const { agent, prompts } = createAgent(step => actions[step]!, {
      pageController: { ...createPage(), getLastUpdateTime: async () => Date.now() - 5000 } as unknown as PageController,
    });
    const { history } = await agent.execute('x');
    // Entry 0 is the navigation note, so the first step is entry 1. Its output tells of about 5
    // seconds, while the reminder adds up the 3 that were requested.
    expect(history[1]).toMatchObject({ action: { output: expect.stringMatching(/^✅ Waited for 5\.0\d seconds\.$/) } });
    // The reminder enters the history once, before the second prompt, and stays there. The click
    // resets the total, so later prompts repeat that one copy and gain no other.
    expect(prompts.map(prompt => prompt.split(waited).length - 1)).toEqual([0, 1, 1, 1]);
  });

  test('a task ends as stopped, failed or unsuccessful, and the next one starts afresh', async () => {
    // Each request takes one answer from this queue, and once it is empty the agent waits. A retry
    // after the unknown action would have received the wait and carried on, so ending with the
    // error means none was made.
    const answers: Action[] = [{ done: { text: '', success: false } }, { nothing: {} }];
    const { agent } = createAgent(() => answers.shift() ?? { wait: { seconds: 9 } });
    expect(await agent.execute('a')).toMatchObject({ success: false, data: 'no text provided' });
    expect(agent.status).toBe('completed');
    expect((await agent.execute('b')).data).toMatch(/^InvokeError: Unknown action "nothing"\. Available: done, wait, click/);
    expect(agent.status).toBe('error');

    const waiting = agent.execute('c');
    await expect(agent.execute('d')).rejects.toThrow('A task is already running.');
    // The stop has to hit a running tool. Listening this late is early enough, because the loop
    // pauses at a new address before it asks the model.
    await new Promise(resolve =>
      agent.addEventListener('activity', event => (event as CustomEvent).detail.type === 'executing' && resolve(0)),
    );
    await agent.stop();
    expect(agent.status).toBe('stopped');
    expect(await waiting).toMatchObject({ success: false, data: 'Task aborted' });
    await expect(agent.execute('')).rejects.toThrow('Task is required');
  });

  test('a failing hook rejects the task, and disposal ends a running one', async () => {
    const failing = createAgent(() => done, {
      onBeforeTask: () => {
        throw new Error('hook');
      },
    });
    await expect(failing.agent.execute('x')).rejects.toThrow('hook');
    expect([failing.agent.status, failing.agent.lastResult]).toEqual(['error', null]);

    const onDispose = vi.fn();
    const { agent } = createAgent(() => ({ wait: { seconds: 9 } }), { onDispose });
    const running = agent.execute('x');
    // The task is still awaiting the mask here, so its first step finds the signal aborted before
    // it reads the page.
    agent.dispose();
    expect((await running).data).toBe('Task aborted');
    expect(onDispose).toHaveBeenCalledExactlyOnceWith(agent);
    await expect(agent.execute('x')).rejects.toThrow('Tendril has been disposed. Create a new instance.');
  });

  test('the host adds, replaces and removes tools', async () => {
    const look: AgentTool = {
      description: '',
      inputSchema: { type: 'object', properties: { what: { type: 'string' } }, required: ['what'] },
      execute: async ({ what }: { what: string }) => `seen ${what}`,
    };
    // A null entry takes a built-in tool away. The model gives look a bare string, which has to
    // arrive as the tool's one property, what.
    const { agent, offered } = createAgent(step => (step ? done : { look: '桌子' }), { customTools: { look, wait: null, ask_user: null } });
    const { history } = await agent.execute('x');
    const names = ['done', 'click_element_by_index', 'input_text', 'select_dropdown_option', 'scroll', 'scroll_horizontally', 'look'];
    expect(offered[0]).toEqual(names);
    expect(history[1]).toMatchObject({ action: { name: 'look', input: { what: '桌子' }, output: 'seen 桌子' } });
  });
});
