import { prepared } from '../../../testing/prepared';
import '../../../testing/desktop';
import { expect, test, vi } from 'vitest';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { automationApi } from '../../../api/browser';
import { desktop } from '../../../testing/desktop';
import { loseAnswer } from '../../../testing/network';
import { page, render } from '../../../testing/render';
import { signInAs } from '../../../testing/signedIn';
import { StandaloneWorkflowEditorPage } from './StandaloneWorkflowEditorPage';

const button = (name: string) => page.getByRole('button', { name, exact: true });

test('the elements of a flow are checked after a warning, and each step shows the result', async () => {
  await page.viewport(1280, 800);
  await signInAs();
  const click = { action: 'click' as const, locator: { text: '保存' } };
  // The three steps share one action and locator, so only their ids can tie a result to a step,
  // and only their intents tell them apart on screen.
  const spec: BrowserSkillSpec = {
    steps: [
      { id: 'a', intent: '打开订单', ...click },
      { id: 'b', intent: '逐条复核', ...click },
      { id: 'c', intent: '保存', ...click },
    ],
  };
  const { id } = await prepared(automationApi).importBrowserSkill({
    name: '复核',
    description: '',
    triggers: '',
    siteOrigin: '',
    notes: '',
    spec,
  });
  // Step `b` is reported three times, as unique, miss, unique. The panel has to show it once as
  // not found, so one miss must outweigh the matches before and after it.
  const found = (stepId: string, status: string) => ({ stepId, action: 'click', status });
  const steps = [
    found('a', 'unique'),
    found('b', 'unique'),
    found('b', 'miss'),
    found('b', 'unique'),
    found('c', 'ambiguous'),
    found('w', 'skipped'),
  ];
  const probeWorkflow = vi.fn((_flow: string) => ({ ok: true, result: { steps, execution: { status: 'partial', error: '' } } }));
  desktop.answer({ browser: { probeWorkflow, unconfirmedAccess: () => [] } });
  await render(<StandaloneWorkflowEditorPage hash={`#/browser-workflow-editor?skillId=${id}`} />);

  await button('检查元素').click();
  await expect.element(page.getByText(/点击、填写和提交都是真的/)).toBeVisible();
  // The first click may only bring up the warning, because a check really clicks, fills and
  // submits. The desktop is called after the second button.
  expect(probeWorkflow).not.toHaveBeenCalled();
  await button('开始检查').click();
  const panel = page.getByRole('region', { name: '检查元素' });
  await expect.element(panel).toHaveTextContent(/打开订单已找到逐条复核没找到保存有多个相同的/);
  // The flow crosses to the desktop as JSON text, hence the parse. `toMatchObject` lets it carry
  // further fields.
  expect(JSON.parse(probeWorkflow.mock.lastCall![0])).toMatchObject({ meta: { skillId: id }, steps: spec.steps });
  await panel.getByText('逐条复核').click();
  await expect.element(page.getByRole('textbox', { name: '节点说明' })).toHaveValue('逐条复核');
});

test('what the user has written stays theirs when the answer to its save is lost', async () => {
  await page.viewport(1280, 800);
  await signInAs();
  const about = { name: '汇总', description: '', triggers: '', siteOrigin: '', notes: '' };
  const spec: BrowserSkillSpec = { steps: [{ id: 'sum', action: 'wait', intent: '等待' }] };
  const { id } = await prepared(automationApi).importBrowserSkill({ ...about, spec });
  await render(<StandaloneWorkflowEditorPage hash={`#/browser-workflow-editor?skillId=${id}`} />);
  await page.getByRole('textbox', { name: '节点说明' }).fill('我写的');
  // The update is still stored although its answer is lost: the page shows an alert, yet the store
  // already contains the new text.
  loseAnswer(automationApi, 'updateBrowserSkill');
  await button('保存新版本').click();
  await expect.element(page.getByRole('alert')).toBeVisible();
  expect((await automationApi.getBrowserSkill(id)).spec).toContain('我写的');
  await button('保存新版本').click();
  await expect.element(page.getByText(/已保存为版本/)).toBeVisible();
  // Polled, since the call may come after the message about the saved version.
  await expect.poll(() => desktop.callsOf('browser.confirmEdits').length).toBeGreaterThan(0);
  // After the retry, the text compared against must still be the one without the user's words. If
  // the page took the already stored text as its baseline, both would be equal and the edit would
  // no longer count as the user's.
  const [edited, stored] = desktop.callsOf('browser.confirmEdits').at(-1) as string[];
  expect([edited, stored]).toEqual([expect.stringContaining('我写的'), expect.not.stringContaining('我写的')]);
});

test('whatever is picked anew on another page is looked for on that page', async () => {
  await page.viewport(1280, 800);
  await signInAs();
  // All three steps start on the list page. The pick below answers with another address, so a step
  // that kept its old `ui` would show up in the final comparison.
  const old = { locator: { css: 'td' }, ui: { url: 'https://shop.example/list' } as never };
  const spec: BrowserSkillSpec = {
    steps: [
      { id: 'read', action: 'extract', sourceMode: 'selection', ...old },
      { id: 'record', action: 'extractRecord', fields: [{ name: '金额', locator: old.locator }], ui: old.ui },
      { id: 'move', action: 'drag', targetLocator: old.locator, ...old },
    ],
  };
  const about = { name: '读取', description: '', triggers: '', siteOrigin: '', notes: '' };
  const { id } = await prepared(automationApi).importBrowserSkill({ ...about, spec });
  const url = 'https://shop.example/edit';
  const picked = { ok: true, url, locator: { css: 'p' }, matchCount: 1, ui: { url } };
  desktop.answer({ browser: { pickElement: () => picked as never } });
  await render(<StandaloneWorkflowEditorPage hash={`#/browser-workflow-editor?skillId=${id}`} />);
  // Steps are opened by their position, as in `1. `. The dot is escaped, and the space after it
  // completes the prefix.
  for (const place of [1, 2, 3]) {
    await page.getByRole('button', { name: new RegExp(`^${place}\\. `) }).click();
    await button('重新选择').first().click();
  }
  await button('保存新版本').click();
  await expect.element(page.getByText(/已保存为版本/)).toBeVisible();
  const { steps }: BrowserSkillSpec = JSON.parse((await automationApi.getBrowserSkill(id)).spec);
  expect(steps.map(({ ui }) => ui?.url)).toEqual([url, url, url]);
});
