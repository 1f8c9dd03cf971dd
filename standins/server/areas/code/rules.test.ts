/*
 * Checks which steps planCodeTask gives for a request, without running a tool.
 */
import { expect, test } from 'vitest';
import { codeSentences, planCodeTask } from './rules';

test('every sentence that is suggested leads to something', () => {
  // Keeps the sentences that have no plan or one without steps, so a failure lists them.
  expect(codeSentences.filter(sentence => !planCodeTask(sentence)?.steps.length)).toEqual([]);
});

test('an application is named after the request, and a new title keeps its colour', () => {
  const written = (wish: string, answers: string[]) => String(planCodeTask(wish)?.steps.at(answers.length)?.input(answers).content);
  const page = written('帮我做一个待办清单，要能勾选', ['绿色', '', '', '']);
  expect(page).toContain('<h1>待办清单</h1>');
  expect(written('把标题改成“本周待办”', [page])).toBe(page.replaceAll('待办清单', '本周待办'));
});
