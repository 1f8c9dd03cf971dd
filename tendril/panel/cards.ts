/*
 * Translates the agent's history entries into cards and cards into elements. The two halves are
 * separate: `cardsOf` yields plain data, which `createCard` later renders, so the choice of cards
 * does not depend on the DOM. `describeTool` supplies the wording for a tool call and also serves
 * the panel's status line.
 */
import { element } from '../ownElement';
import type { AgentHistoryEntry } from '../types';
import type { I18n } from './I18n';

export interface Card {
  icon: string;
  content: string | string[];
  meta?: string;
  type?: 'observation' | 'question' | 'input' | 'output';
}

export function createCard({ icon, content, meta, type }: Card): HTMLElement {
  const lines = element('div', 'content');
  for (const line of Array.isArray(content) ? content : [content]) lines.appendChild(element('div', 'line', line));
  if (meta) lines.appendChild(element('div', 'meta', meta));
  return element('div', `card ${type ?? 'plain'}`, element('span', 'icon', icon), lines);
}

/**
 * Maps tool names to keys under `ui.tools` in the locales; a tool not listed here gets the general
 * 'executing' text.
 */
const toolLabels: Record<string, string> = {
  click_element_by_index: 'clicking',
  input_text: 'inputting',
  select_dropdown_option: 'selecting',
  scroll: 'scrolling',
  wait: 'waiting',
  ask_user: 'askingUser',
  done: 'done',
};

export function describeTool(i18n: I18n, toolName: string, input: unknown): string {
  // The own-property check keeps a tool named, say, `constructor` from picking up an inherited
  // member as its label.
  const label = Object.hasOwn(toolLabels, toolName) ? toolLabels[toolName] : 'executing';
  // `toolName` comes last, so an input member of the same name cannot replace it.
  return i18n.t(`ui.tools.${label}`, { ...(input as Record<string, unknown>), toolName });
}

/** What one entry of the agent's history looks like in the panel. */
export function cardsOf(entry: AgentHistoryEntry, i18n: I18n): Card[] {
  switch (entry.type) {
    case 'step':
      return stepCards(entry, i18n);
    case 'observation':
      return [{ icon: '👁️', content: entry.content ?? '', type: 'observation' }];
    case 'user_takeover':
      return [{ icon: '👤', content: 'User takeover', type: 'input' }];
    case 'retry':
      return [{ icon: '🔄', content: `${entry.message || 'Retrying'} (${entry.attempt}/${entry.maxAttempts})`, type: 'observation' }];
    case 'error':
      return [{ icon: '❌', content: entry.message || 'Error', type: 'observation' }];
    default:
      return [];
  }
}

function stepCards({ stepIndex, reflection, action }: Extract<AgentHistoryEntry, { type: 'step' }>, i18n: I18n): Card[] {
  const meta = i18n.t('ui.panel.step', { number: stepIndex + 1 });
  const cards: Card[] = [];
  const thoughts: string[] = [];
  if (reflection.evaluation_previous_goal) thoughts.push(`🔍 ${reflection.evaluation_previous_goal}`);
  if (reflection.memory) thoughts.push(`💾 ${reflection.memory}`);
  if (reflection.next_goal) thoughts.push(`🎯 ${reflection.next_goal}`);
  if (thoughts.length) cards.push({ icon: '🧠', content: thoughts, meta });

  const { name, input } = action;
  const output = toText(action.output);
  if (name === 'done') {
    // The answer in the input takes precedence over the tool's output; if both are empty, no card
    // appears.
    const content = toText(input?.text) || output;
    if (content) cards.push({ icon: '🤖', content, meta, type: 'output' });
  } else if (name === 'ask_user') {
    cards.push({ icon: '❓', content: `Question: ${toText(input?.question)}`, meta, type: 'question' });
    // Removes the prefix that the output carries: "User answered: blue" is shown as "Answer:
    // blue".
    cards.push({ icon: '💬', content: `Answer: ${output.replace(/^User answered:\s*/i, '')}`, meta, type: 'input' });
  } else {
    cards.push({ icon: '🔨', content: describeTool(i18n, name, input), meta });
    if (output) cards.push({ icon: '🔨', content: output, meta, type: 'output' });
  }
  return cards;
}

/**
 * Only null and undefined become empty; 0 and false remain visible as "0" and "false".
 */
export const toText = (value: unknown) => (value === undefined || value === null ? '' : String(value));
