/*
 * Submits a form whose button asks through `confirm`, with the message box mocked and slow. An
 * attended batch of three rows runs first, then an unattended one with a single row. Both share
 * the spy, so its count covers all four submissions.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { dialog } from 'electron';
import { expect, test, vi } from 'vitest';
import { startSite } from '../../../tests/support/site';
import { click, open, send } from '../testing/everydaySites';
import { setUpRunner } from '../testing/run';
import { waitMs } from '../waitTimes';

const setup = setUpRunner();

test('the user of a run answers a site’s question once, however long that takes', async () => {
  const asked = vi.spyOn(dialog, 'showMessageBox').mockImplementation(async () => {
    await sleep(waitMs.target + waitMs.dialog); // longer than a page may take to answer
    return { response: 0, checkboxChecked: false };
  });
  // The question holds the row's value, 提交 1？ and then 提交 2？, yet one answer has to do for both.
  const site = await startSite({
    '/': '',
    '/a': `<input id=n><button onclick="if (confirm('提交 ' + n.value + '？')) ${send('n.value')}.then(() => { told.textContent = '已保存' })">提交</button><p id=told>`,
  });
  const { run } = await setup.open(`${site.origin}/`);
  const steps = [
    open(`${site.origin}/a`),
    { id: 'type', action: 'input' as const, locator: { css: '#n' }, value: '{{n}}' },
    click('send', '提交'),
    { id: 'saved', action: 'verify' as const, expectText: '已保存' },
  ];
  const rows = {
    meta: { skillId: 's-1', paramDefinitions: { n: { required: true } } },
    runtime: { batchRows: [{ n: '1' }, { n: '2' }, { n: '3' }] },
  };
  const attended = await run(steps, { isAttended: true }, rows);
  // Nobody attends this run, so a dialog for row 4 would raise the count to 2.
  const unattended = await run(steps, {}, { ...rows, runtime: { batchRows: [{ n: '4' }] } });
  expect([attended.status, unattended.status]).toEqual(['success', 'success']);
  expect(asked).toHaveBeenCalledTimes(1);
  // Three attended rows and one unattended make 4: rows that show no dialog must still submit.
  expect(site.requests.filter(request => request.includes('/do/'))).toHaveLength(4);
  await site.close();
});
