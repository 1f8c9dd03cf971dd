/*
 * Builds the two messages that the model gets. The system prompt is either the host's own or the
 * default with its language line adjusted. The user prompt joins optional instructions, the task,
 * the step count, the history and the page into tagged blocks. It keeps no conversation: whatever
 * the model should remember must come from the history passed in. The one thing kept between calls
 * is the cache of llms.txt texts.
 */
import { startTimer, stopTimer } from './clean';
import { system_prompt_default } from './systemPrompt';
import type { AgentHistoryEntry, LoopOptions } from './types';

/**
 * Ends every text with a newline, so an empty last argument gives a blank line: `lines('a', '')`
 * is "a", a newline and another newline.
 */
const lines = (...texts: string[]) => texts.map(text => `${text}\n`).join('');

export function buildSystemPrompt({ customSystemPrompt, language }: LoopOptions): string {
  if (customSystemPrompt) return customSystemPrompt;
  const working = language === 'zh-CN' ? '中文' : 'English';
  // Depends on the wording of that line in the default prompt; if it changes there, nothing
  // matches and the prompt comes back unaltered.
  return system_prompt_default.replace(/Default working language: \*\*.*?\*\*/, `Default working language: **${working}**`);
}

interface PromptState {
  task: string;
  history: readonly AgentHistoryEntry[];
  maxSteps: number;
  page: { url: string; header: string; content: string; footer: string };
}

/** The model's whole view of a task, rebuilt on every step. */
export async function buildUserPrompt(options: LoopOptions, { task, history, maxSteps, page }: PromptState): Promise<string> {
  // Retries, errors and observations don't use up a number: after two steps and one retry the
  // prompt says step 3.
  const steps = history.filter(entry => entry.type === 'step').length;
  const content = options.transformPageContent ? await options.transformPageContent(page.content) : page.content;
  return (
    (await buildInstructions(options, page.url)) +
    lines('<agent_state>', '<user_request>', task, '</user_request>', '<step_info>') +
    lines(`Step ${steps + 1} of ${maxSteps} max possible steps`, `Current time: ${new Date().toLocaleString()}`) +
    lines('</step_info>', '</agent_state>', '') +
    lines('<agent_history>') +
    describeHistory(history) +
    lines('</agent_history>', '') +
    lines('<browser_state>', page.header, content, page.footer, '', '</browser_state>', '')
  );
}

/**
 * Numbers the steps by counting them afresh from 1 and ignores `stepIndex`, which keeps them in
 * line with the "Step N" that `buildUserPrompt` writes. Entries of other types keep their place
 * between the steps.
 */
function describeHistory(history: readonly AgentHistoryEntry[]): string {
  let text = '';
  let step = 0;
  for (const entry of history) {
    if (entry.type === 'step') {
      const { evaluation_previous_goal, memory, next_goal } = entry.reflection;
      step++;
      text += lines(
        `<step_${step}>`,
        `Evaluation of Previous Step: ${evaluation_previous_goal}`,
        `Memory: ${memory}`,
        `Next Goal: ${next_goal}`,
        `Action Results: ${entry.action.output}`,
        `</step_${step}>`,
      );
    } else if (entry.type === 'observation') text += lines(`<sys>${entry.content}</sys>`);
    else if (entry.type === 'user_takeover') text += lines('<sys>User took over control and made changes to the page</sys>');
  }
  return text;
}

async function buildInstructions({ instructions, experimentalLlmsTxt }: LoopOptions, url: string): Promise<string> {
  const parts: [tag: string, text: string | undefined][] = [
    ['system_instructions', instructions?.system?.trim()],
    ['page_instructions', pageInstructions(instructions, url)],
    ['llms_txt', experimentalLlmsTxt && url ? await fetchLlmsTxt(url) : undefined],
  ];
  let text = '';
  for (const [tag, content] of parts) if (content) text += lines(`<${tag}>`, content, `</${tag}>`);
  // `+` binds tighter than `&&`, so without any part the result is an empty string and no empty
  // `<instructions>` block appears.
  return text && lines('<instructions>') + text + lines('</instructions>', '');
}

/**
 * A callback that throws is logged and treated as giving no instructions, so a mistake in the
 * host's code does not end the task.
 */
function pageInstructions(instructions: LoopOptions['instructions'], url: string): string | undefined {
  if (!instructions?.getPageInstructions || !url) return;
  try {
    return instructions.getPageInstructions(url)?.trim();
  } catch (error) {
    console.error('[Tendril] Failed to execute getPageInstructions callback:', error);
  }
}

/**
 * Lives at module level, so all agents from this module share it. A failed read is stored as
 * undefined, which is why the lookup uses `has`: the site is not asked again on each step.
 */
const llmsTxtCache = new Map<string, string | undefined>();

/** A site's description for language models; each origin is requested once. */
async function fetchLlmsTxt(url: string): Promise<string | undefined> {
  // Pages such as about:blank have an opaque origin, which `URL` reports as the string 'null';
  // addresses that can't be parsed are given the same value.
  const origin = URL.canParse(url) ? new URL(url).origin : 'null';
  if (origin === 'null') return;
  if (!llmsTxtCache.has(origin)) llmsTxtCache.set(origin, await readLlmsTxt(origin));
  return llmsTxtCache.get(origin);
}

async function readLlmsTxt(origin: string): Promise<string | undefined> {
  const limit = new AbortController();
  // The 3 seconds cover the body as well as the headers, since the timer is stopped only in
  // `finally`.
  const timer = startTimer(() => limit.abort(), 3000);
  try {
    const response = await fetch(`${origin}/llms.txt`, { signal: limit.signal });
    // The cut to 1000 characters bounds what a site can add to every prompt.
    return response.ok ? (await response.text()).slice(0, 1000) : undefined;
  } catch {
    return; // most sites don't have the file
  } finally {
    stopTimer(timer);
  }
}
