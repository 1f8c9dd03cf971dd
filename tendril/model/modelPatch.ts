/*
 * Adapts a request body to the quirks of the model it is meant for. The model name is reduced to a
 * plain form and compared with the prefixes in `families`, whose functions edit the body directly.
 * For OpenRouter a last step reads what they set and derives the `reasoning` field from it, so it
 * has to run after them.
 */
import type { Body } from '../types';

/** The host whose proxy expects `reasoning` instead of each vendor's own field. */
const openRouterHost = 'openrouter.ai';

/**
 * One object shared by all patched bodies, so changing it in place would affect later requests.
 */
const disabled = { type: 'disabled' };

/** Each model family, by name prefix, with the changes that its endpoint needs in the request body. */
const families: [start: string, change: (body: Body, name: string, isOpenRouter: boolean) => void][] = [
  [
    'qwen',
    (body, name) => {
      body.enable_thinking = false;
      // A temperature set by the host is kept.
      if (body.temperature === undefined && !/max|plus/.test(name)) body.temperature = 1;
    },
  ],
  [
    'deepseek',
    body => {
      body.thinking = disabled;
      delete body.tool_choice;
    },
  ],
  [
    'gpt',
    (body, name) => {
      if (name.startsWith('gpt-5')) body.verbosity = 'low';
      if (name.includes('chat-latest')) {
        delete body.reasoning_effort;
        delete body.temperature;
      } else if (/^gpt-5[12](-|$)/.test(name)) body.reasoning_effort = 'none';
      else if (/^gpt-5(-|$)/.test(name)) body.reasoning_effort = 'minimal';
      else delete body.reasoning_effort;
    },
  ],
  [
    'claude',
    (body, name, isOpenRouter) => {
      // A name without a known tier, such as `claude-next`, gets low effort and no forced tool.
      if (!/opus|sonnet|haiku/.test(name)) {
        body.reasoning_effort = 'low';
        delete body.tool_choice;
        return;
      }
      body.thinking = disabled;
      // OpenRouter keeps the OpenAI form of `tool_choice`. Otherwise it is rewritten: `required`
      // becomes `{ type: 'any' }`.
      if (isOpenRouter) return;
      const choice = body.tool_choice as string | { function?: { name: string } } | undefined;
      if (choice === 'required') body.tool_choice = { type: 'any' };
      else if (typeof choice === 'object' && choice.function) body.tool_choice = { type: 'tool', name: choice.function.name };
    },
  ],
  [
    'gemini',
    (body, name) => {
      body.reasoning_effort = 'low';
      // The lookahead leaves out `pro` models: `gemini-2.5-flash` gets `none`, `gemini-2.5-pro`
      // keeps `low`.
      if (/^gemini-25(?!.*pro)/.test(name)) body.reasoning_effort = 'none';
      else if (/^gemini-(35-flash|31-flash-lite|3-flash)/.test(name)) body.reasoning_effort = 'minimal';
    },
  ],
  ['glm', body => void (body.thinking = disabled)],
  [
    'hy',
    body => {
      body.thinking = disabled;
      body.reasoning_effort = 'low';
    },
  ],
  [
    'zaru',
    (body, name) => {
      // The optional dash accepts `zaru-4.3`, which arrives as `zaru-43`, as well as `zaru-4-3`.
      if (/^zaru-4-?3/.test(name)) body.reasoning_effort = 'none';
      else if (/^zaru-(3-mini|code-fast)/.test(name)) body.reasoning_effort = 'low';
    },
  ],
  [
    'kimi',
    (body, name) => {
      if (!name.includes('code')) body.thinking = disabled;
    },
  ],
  [
    'minimax',
    (body, name) => {
      delete body.parallel_tool_calls;
      if (name.includes('m3')) body.thinking = disabled;
    },
  ],
];

/** Changes the body in place to what the model's endpoint accepts: quick answers with one forced tool. */
export function modelPatch(body: Body, baseURL: string): Body {
  const name = normalise(body.model ?? '');
  if (!name) return body;
  const isOpenRouter = hostOf(baseURL) === openRouterHost;
  // The loop does not stop at a match, so a new prefix that overlaps another would apply both
  // changes.
  for (const [start, change] of families) {
    if (!name.startsWith(start)) continue;
    console.debug(`[LLM] Adjusting the request for ${start} models`);
    change(body, name, isOpenRouter);
  }
  if (isOpenRouter) {
    const effort = body.reasoning_effort;
    const isOff =
      (body.thinking as { type?: string } | undefined)?.type === 'disabled' || body.enable_thinking === false || effort === 'none';
    // The vendor's own fields stay in the body beside `reasoning`.
    if (isOff) body.reasoning = { enabled: false };
    else if (effort) body.reasoning = { enabled: true, effort };
  }
  return body;
}

function normalise(model: string) {
  const name = model.toLowerCase();
  // `google/gemini-2.5-pro` becomes `gemini-25-pro`. Patterns in `families` must therefore be
  // written in lower case, without dots or underscores.
  return (name.includes('/') ? name.split('/')[1]! : name).replace(/[_.]/g, '');
}

function hostOf(address: string) {
  try {
    return new URL(address).hostname;
  } catch {
    return ''; // a relative address has no known provider
  }
}
