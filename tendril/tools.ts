/*
 * Defines the actions offered to the model, each as a description, an input schema and an
 * `execute` method. The methods run with the agent as `this`, so they must stay methods: an arrow
 * function would lose it. Most hand their input to the agent's page controller and return only the
 * `message` of its result. Defaults exist only in the schemas, so `execute` relies on a caller
 * that has already checked the input and filled them in.
 */
import { now, sleep } from './clean';
import type { Schema } from './schema';
import type { AgentTool } from './types';

/**
 * Without a description the key is left out altogether, because spreading undefined adds nothing.
 */
const text = (description?: string): Schema => ({ type: 'string', ...(description && { description }) });
/**
 * One object shared by every schema that takes an index, so changing it in place would change them
 * all.
 */
const index: Schema = { type: 'integer', minimum: 0 };
/** An object schema; what has a default or is named as optional may be left out. */
const input = (properties: Record<string, Schema>, ...optional: string[]): Schema => ({
  type: 'object',
  properties,
  required: Object.keys(properties).filter(name => !('default' in properties[name]!) && !optional.includes(name)),
});

/** What the agent can do, in the order in which the model is offered it. */
export const tools: ReadonlyMap<string, AgentTool> = new Map<string, AgentTool>([
  [
    'done',
    {
      description: 'Complete the task. `text` is your final reply to the user: keep it short unless the user asks for detail.',
      inputSchema: input({ text: text(), success: { type: 'boolean', default: true } }),
      // Neither `text` nor `success` is read here; whoever runs the tool has to take them from the
      // input.
      async execute() {
        return 'Task completed';
      },
    },
  ],
  [
    'wait',
    {
      description: 'Wait for a number of seconds, for the page or its data to finish loading.',
      inputSchema: input({ seconds: { type: 'number', minimum: 1, maximum: 10, default: 1 } }),
      // Time that has passed since the page was last read counts towards the wait. With `seconds`
      // 3 and a read 1.2 seconds ago it sleeps 1.8 and reports 3.00; with a read 5 seconds ago it
      // sleeps 0 and reports 5.00.
      async execute({ seconds }: { seconds: number }, { signal }) {
        const sinceRead = (now() - (await this.pageController.getLastUpdateTime())) / 1000;
        // Clamped at 0, since the time already passed can exceed the requested wait.
        const rest = Math.max(0, seconds - sinceRead);
        await sleep(rest, signal);
        return `✅ Waited for ${(sinceRead + rest).toFixed(2)} seconds.`;
      },
    },
  ],
  [
    'ask_user',
    {
      description: 'Ask the user a question and wait for the answer. Use it when you need more information or a clarification.',
      inputSchema: input({ question: text() }),
      // The callback is looked up on the agent at call time, so it can be set after the agent is
      // built. The signal goes along so that a pending question can be withdrawn when the task is
      // aborted.
      async execute({ question }: { question: string }, { signal }) {
        if (!this.onAskUser) throw new Error('ask_user tool requires onAskUser callback to be set');
        return `User answered: ${await this.onAskUser(question, { signal })}`;
      },
    },
  ],
  [
    'click_element_by_index',
    {
      description: 'Click the element with this index.',
      inputSchema: input({ index }),
      async execute(given: { index: number }, { signal }) {
        return (await this.pageController.clickElement(given.index, signal)).message;
      },
    },
  ],
  [
    'input_text',
    {
      description: 'Click an interactive input element and type the text into it.',
      inputSchema: input({ index, text: text() }),
      async execute(given: { index: number; text: string }, { signal }) {
        return (await this.pageController.inputText(given.index, given.text, signal)).message;
      },
    },
  ],
  [
    'select_dropdown_option',
    {
      description: 'In the dropdown with this index, select the option with this text.',
      inputSchema: input({ index, text: text('The exact text of the option') }),
      // Unlike clicking and typing, this passes no signal on, so an abort does not reach a
      // selection already under way.
      async execute(given: { index: number; text: string }) {
        return (await this.pageController.selectOption(given.index, given.text)).message;
      },
    },
  ],
  [
    'scroll',
    {
      description:
        'Scroll vertically. Without an index the document scrolls; with an index the container at that index, or its nearest scrollable ancestor. Use the index of an element marked `data-scrollable` to scroll that area.',
      inputSchema: input(
        {
          down: { type: 'boolean', default: true },
          num_pages: { type: 'number', minimum: 0, maximum: 10, default: 0.1 },
          pixels: { type: 'integer', minimum: 0 },
          index,
        },
        'pixels',
        'index',
      ),
      // Renames `num_pages` to the controller's `numPages` and passes the rest unchanged: `{ down:
      // true, num_pages: 0.5 }` becomes `{ down: true, numPages: 0.5 }`. `pixels` and `index` stay
      // absent if the model left them out.
      async execute({ num_pages, ...given }: { down: boolean; num_pages: number; pixels?: number; index?: number }) {
        return (await this.pageController.scroll({ ...given, numPages: num_pages })).message;
      },
    },
  ],
  [
    'scroll_horizontally',
    {
      description:
        'Scroll horizontally. Without an index the document scrolls; with an index the container at that index, or its nearest scrollable ancestor. Use the index of an element marked `data-scrollable` to scroll that area.',
      inputSchema: input({ right: { type: 'boolean', default: true }, pixels: { type: 'integer', minimum: 0 }, index }, 'index'),
      // `pixels` is required here, as it has no default and only `index` is named optional; the
      // vertical scroll can fall back on a number of pages.
      async execute(given: { right: boolean; pixels: number; index?: number }) {
        return (await this.pageController.scrollHorizontally(given)).message;
      },
    },
  ],
  [
    'execute_javascript',
    {
      description:
        'Run JavaScript on the page, as the body of an async function: `await` is allowed. Use with caution. An AbortSignal named `signal` is in scope; long-running code must honour it: pass it to requests, or check it in loops.',
      inputSchema: input({ script: text() }),
      async execute({ script }: { script: string }, { signal }) {
        const result = await this.pageController.executeJavascript(script, signal);
        // A script may ignore the signal and finish normally after an abort. Checking again here
        // throws in that case, so its message is not returned as the result of a live step.
        signal.throwIfAborted();
        return result.message;
      },
    },
  ],
]);
