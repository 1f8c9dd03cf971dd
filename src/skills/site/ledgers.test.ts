/*
 * Plays a create form and an approval against simulated office pages, one case per component
 * library, and checks that a refusal by the site ends the run as `partial` with the site's own
 * message. Each case starts its own site, while the runner is shared by all of them.
 */
import { expect, test } from 'vitest';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { createOffice } from '../../../tests/support/ledgers/office';
import { startSite } from '../../../tests/support/site';
import { open } from '../testing/everydaySites';
import { setUpRunner } from '../testing/run';

// What office systems refuse, as their usual component libraries show it.

const setup = setUpRunner();
const press = (id: string, text: string, more = {}): BrowserSkillStep => ({ id, action: 'click', locator: { text, ...more } });

/** How each library writes its buttons, and where it draws those of a row. */
test.concurrent.each([
  ['element-plus', ['新建', '保存', '确定'], {}],
  ['ant-design', ['新 建', '保 存', '确 定'], {}],
  ['layui', ['新建', '保存', '确定'], { text: '', css: '.layui-table-fixed-r tr:first-child [lay-event=approve]' }],
] as const)(
  'a form and an approval that a system made with %s refuses',
  { timeout: 600_000 },
  async (name, [create, save, sure], ofRow) => {
    const site = await startSite(createOffice().answer);
    const { run } = await setup.open('about:blank');
    const approve = () => fetch(`${site.origin}/api/approve`, { method: 'POST', body: '{"id":1}' });
    const resultOf = async (steps: BrowserSkillStep[]) => {
      // Somebody else approves the order just before the run does.
      const { status, error } = await run([open(`${site.origin}/${name}`), ...steps], {
        // `void` drops the response, so the hook returns undefined for each step, also for `sure`,
        // where it waits until the rival approval is through.
        inspectStep: async ({ id }) => void (id === 'sure' && (await approve())),
      });
      return [status, error];
    };
    // After the fixed prefix either word will do, since the message may name the customer or just
    // say that a field is required.
    const isWrong = ['partial', expect.stringMatching(/^网站没有接受：.*(客户|必填)/)];
    expect(await resultOf([press('new', create), press('save', save)])).toEqual(isWrong);
    if (name === 'element-plus') expect(await resultOf([press('new', create), press('save', save, { scope: 'dialog' })])).toEqual(isWrong);
    // `ofRow` is spread last: for `layui` its empty text replaces `通过`, and the CSS path finds the
    // button in the column fixed on the right.
    expect(await resultOf([press('pass', '通过', { matchPolicy: 'first', ...ofRow }), press('sure', sure)])).toEqual([
      'partial',
      '网站没有接受：该单据已审核，不能重复操作',
    ]);
    await site.close();
  },
);
