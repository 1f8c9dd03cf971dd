/*
 * Checks which cards the kinds of history entry turn into, and what is shown when a language, a
 * text or a value is missing. `cardsOf` returns plain data, so the table compares objects and
 * needs no rendered panel.
 */
import { expect, test, vi } from 'vitest';
import type { AgentHistoryEntry } from '../types';
import { cardsOf } from './cards';
import { I18n } from './I18n';

const i18n = new I18n('zh-CN');
/**
 * Fills in the members that do not affect the cards, so that a row names only what matters to it.
 * The default output is empty and therefore adds no output card.
 */
const step = (name: string, input: Record<string, unknown>, output: unknown = '', reflection = {}): AgentHistoryEntry => ({
  type: 'step',
  stepIndex: 2,
  reflection,
  action: { name, input, output },
  usage: { promptTokens: 0, completionTokens: 0, totalTokens: 0 },
  rawResponse: {},
  rawRequest: {},
});
/**
 * The entry's `stepIndex` of 2 counts from zero, while the label counts from one.
 */
const meta = '步骤 3';

test.each<[string, AgentHistoryEntry, object[]]>([
  [
    'a click with its thoughts',
    step('click_element_by_index', { index: 5 }, '✅ Clicked', { memory: '看过首页', next_goal: '打开订单' }),
    [
      { icon: '🧠', content: ['💾 看过首页', '🎯 打开订单'], meta },
      { icon: '🔨', content: '正在点击元素 [5]...', meta },
      { icon: '🔨', content: '✅ Clicked', meta, type: 'output' },
    ],
  ],
  [
    'the end with its answer',
    step('done', { text: '共 3 笔' }, 'Task completed'),
    [{ icon: '🤖', content: '共 3 笔', meta, type: 'output' }],
  ],
  ['an end without any text', step('done', { text: '' }), []],
  [
    'a question and its answer',
    step('ask_user', { question: '哪个？' }, 'User answered:  第一个'),
    [
      { icon: '❓', content: 'Question: 哪个？', meta, type: 'question' },
      { icon: '💬', content: 'Answer: 第一个', meta, type: 'input' },
    ],
  ],
  ['a tool of the host', step('look', {}), [{ icon: '🔨', content: '正在执行 look...', meta }]],
  ['a retry', { type: 'retry', message: '', attempt: 1, maxAttempts: 2 }, [{ icon: '🔄', content: 'Retrying (1/2)', type: 'observation' }]],
  ['what the user took over', { type: 'user_takeover' }, [{ icon: '👤', content: 'User takeover', type: 'input' }]],
  ['something unknown', { type: 'later' } as never, []],
])('the history shows %s', (_case, entry, cards) => {
  expect(cardsOf(entry, i18n)).toEqual(cards);
});

test('texts use an available language, and a missing one shows its key', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const english = new I18n('fr-FR');
  expect([english.getLanguage(), english.t('ui.panel.ready')]).toEqual(['en-US', 'Ready']);
  // An empty object still goes through interpolation, and the placeholder without a value remains.
  expect(english.t('ui.panel.step', {})).toBe('Step {{number}}');
  expect(english.t('ui.none')).toBe('ui.none');
  // The exact count also shows that the successful lookups above, and the fallback from 'fr-FR',
  // gave no warning.
  expect(warn).toHaveBeenCalledExactlyOnceWith('Translation key "ui.none" not found for language "en-US"');
});
