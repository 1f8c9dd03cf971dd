import { expect, test } from 'vitest';
import { openTestBrowser } from './testing/run';
import { runOp } from './transport';

test('an operation on a tab that the user has closed says so', async () => {
  const { page, dispose } = await openTestBrowser();
  const closed = page();
  dispose();
  for (const onlyAt of [undefined, ['https://qiwu.example/']]) {
    const answer = await runOp(closed, { kind: 'act', action: 'input', value: '1', locator: { css: 'input' }, onlyAt });
    expect(answer).toEqual({ status: 'error', error: '网页已关闭' });
  }
});
