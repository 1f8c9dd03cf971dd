/*
 * These tests render the automation library and work it through visible labels, as a user would,
 * except for one that calls the row filling directly. Answers for the desktop side are registered
 * with `desktop.answer`, and `openLibrary` renders the page for a chosen user with a spy in place
 * of the real start of a run. Most tests therefore end by comparing the rows handed to that spy.
 * Failures of the server are staged on `automationApi` right before the click or event that has to
 * meet them.
 */
import '../../../testing/desktop';
import { utils, write } from '@e965/xlsx';
import { expect, test, vi } from 'vitest';
import { browserBridge } from '../../../../../common/bridge/browser';
import { repeatedRow } from '../../../../../common/skill/batch';
import type { RunParamField } from '../../../../../common/skill/parameters';
import { buildSkillPackageText } from '../../../../../common/skill/skillPackage';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { automationApi } from '../../../api/browser';
import { desktop } from '../../../testing/desktop';
import { failOnce, loseAnswer, sendAnyway } from '../../../testing/network';
import { prepared } from '../../../testing/prepared';
import { button, eventually, page, see } from '../../../testing/render';
import { renderSignedIn, type Somebody } from '../../../testing/signedIn';
import { createRowFilling } from '../run/fillRows';
import { saveLocalRunPlan } from '../run/runPlans';
import { type RunForm, toTask } from '../run/useRunForm';
import { AutomationLibrary } from './AutomationLibrary';

/**
 * Matches the whole text by default, so that a longer message containing the same words doesn't
 * count; pass `exact: false` for a part of a sentence.
 */
const text = (shown: string, { exact = true } = {}) => page.getByText(shown, { exact });

/**
 * Answers the desktop calls before rendering, because the page may ask for the schedules as soon
 * as it appears. Tests that need other answers register them afterwards, before the step that uses
 * them.
 */
async function openLibrary(as: Somebody = 'owner') {
  const onRun = vi.fn();
  desktop.answer({ browser: { scheduleList: () => [], writePlanSecrets: () => ({ ok: true }) } });
  await renderSignedIn(<AutomationLibrary presentation="page" onClose={() => {}} onAiEditSkill={() => {}} onRunPreparedSkill={onRun} />, {
    as,
  });
  // Until a run is started `lastCall` is undefined and reading it throws, which `eventually`
  // retries. The second argument of `onRun` carries the mode and the rows; after several starts
  // this is the latest one.
  return { started: () => eventually(() => onRun.mock.lastCall![1]) };
}
/**
 * The skill is fixed here, so this helper works just for tests whose user may manage that one.
 */
async function manage(item: string) {
  await button('管理技能「复核大额批发订单」').click();
  await page.getByRole('menu').getByText(item).click();
}
/**
 * The picked file has to be registered before the click, since the click is what asks for it.
 */
async function importFile(name: string, contentBase64: string) {
  desktop.answer({ pickDataFile: () => ({ path: `/${name}`, contentBase64 }) });
  await button('导入 Excel').click();
}

// The first file has no header and the second has a title above its header. In this skill
// `inputStep2` is the product name and `inputStep3` the price, which is how the expected rows
// below are to be read.
test('a sheet is imported as displayed; incomplete rows are skipped, and the plan is restored at the next opening', async () => {
  const { started } = await openLibrary('member');
  await expect.element(text('来自共享')).toBeVisible();
  await expect.element(button(/^管理技能/)).not.toBeInTheDocument();
  await button('执行技能「在商家后台上架商品」').click();
  await page.getByRole('tab', { name: '批量执行' }).click();
  // Each of these would be damaged if it were read as a number or a date: `007` would lose its
  // zeros, the 18 digits exceed what a number holds exactly, and `1.50` would become 1.5.
  await importFile('a.csv', btoa('007,330102199003071234\n2025-03-05,1.50'));
  await expect.element(page.getByLabelText('第 1 行商品名称')).toHaveValue('007');
  await expect.element(page.getByLabelText('第 1 行售价')).toHaveValue('330102199003071234');
  await expect.element(page.getByLabelText('第 2 行商品名称')).toHaveValue('2025-03-05');
  await expect.element(text('没有认出表头', { exact: false })).toBeVisible();
  // The rows are already visible, but none can be started before the user has said whether the
  // first line is a header. Choosing "no header" then makes both lines count as data.
  await expect.element(button('开始执行 0 条')).toBeDisabled();
  await page.getByLabelText('表头').click();
  await page.getByRole('option', { name: '没有表头' }).click();
  await expect.element(button('开始执行 2 条')).toBeEnabled();

  // The header is in the second row and its columns are in another order than the fields. The
  // cells are numbers with formats, and the form has to get what a reader sees: 45721 as
  // `2025/3/5`, 7 with the format `000` as `007`, and 0.1 + 0.2 as `0.3`. The format of -100 marks
  // negatives by colour alone, so the sign must be put back, while -5 has brackets that already
  // say it. The last row has no price.
  const cells = [
    ['上架清单'],
    ['售价', '商品名称', '产地'],
    [6901234567892, { t: 'n', v: 45721, z: 'm/d/yy' }, '杭州'],
    [{ t: 'n', v: 7, z: '000' }, '330102199003071234'],
    [{ t: 'n', v: -100, z: '0.00;[Red]0.00' }, 123456789.12],
    [{ t: 'n', v: -5, z: '0.00_);[Red](0.00)' }, 0.1 + 0.2],
    ['', '没有售价'],
  ];
  await importFile('b.xlsx', write(utils.book_new(utils.aoa_to_sheet(cells)), { type: 'base64', bookType: 'xlsx' }));
  // Five rows follow the header and one lacks its price, hence one skipped and four to start. The
  // unused column is reported, as its values would otherwise be dropped without notice.
  await expect.element(text('将跳过 1 条待补充数据')).toBeVisible();
  await expect.element(text('表格中的“产地”没有用到，每条都会使用录制时的内容')).toBeVisible();
  await button('开始执行 4 条').click();
  expect(await started()).toEqual({
    mode: 'batch',
    rows: [
      { inputStep2: '2025/3/5', inputStep3: '6901234567892' },
      { inputStep2: '330102199003071234', inputStep3: '007' },
      { inputStep2: '123456789.12', inputStep3: '-100.00' },
      { inputStep2: '0.3', inputStep3: '(5.00)' },
    ],
  });
});

// Here the plan exists on the server before the form is opened, and its deletion fails at the
// first attempt.
test('single mode shows a uniform value; a plan that the server could not delete stays hidden and is deleted later', async () => {
  const skillId = 'browser-skill-review-orders';
  const { started } = await openLibrary();
  const plan = { version: 2 as const, id: 'p', name: '月底', mode: 'single' as const, headerByField: {}, updatedAt: '2026' };
  // `fixedValues` and `rows` disagree on purpose: the form must show 500 from the fixed values,
  // not the 1 of the row.
  await automationApi.saveServerRunPlan(skillId, 'p', '月底', { ...plan, fixedValues: { limit: '500' }, rows: [{ limit: '1' }] }, true);
  await button('执行技能「复核大额批发订单」').click();
  await expect.element(page.getByLabelText('需要复核的金额')).toHaveValue('500');
  // Has to be set right before the deletion, so that no other request uses up the failure.
  failOnce(automationApi, 'deleteServerRunPlan');
  await button('删除方案').click();
  await see('服务器上的副本没能删除');
  await page.getByLabelText('需要复核的金额').fill('800');
  // After this click the 800 is used for the run but not kept, which the last expectation relies
  // on.
  await page.getByLabelText('记住本次执行设置').click();
  await button('开始执行').click();
  expect((await started()).rows).toEqual([{ limit: '800' }]);

  await page.getByRole('tab', { name: '团队自建' }).click();
  await button('执行技能「复核大额批发订单」').click();
  // Opening the form again is what gets the leftover copy deleted. This happens in the background,
  // so the server's list is asked until it is empty.
  await eventually(async () => expect(await automationApi.listServerRunPlans(skillId)).toEqual([]));
  // 2000 is neither the deleted plan's 500 nor the 800 of the last run, so nothing of either has
  // come back.
  await expect.element(page.getByLabelText('需要复核的金额')).toHaveValue('2000');
});

// The price tells the plans apart: 1 belongs to the first plan, 2 to the second and 3 to the start
// that isn't saved.
test('values of one plan are saved as a second one; a temporary start changes neither', async () => {
  const { started } = await openLibrary();
  const open = () => button('执行技能「在商家后台上架商品」').click();
  const planField = page.getByRole('combobox', { name: '执行方案' });
  // The name must match exactly, since options may contain one another's text.
  const choose = async (plan: string) => {
    await planField.click();
    await page.getByRole('option', { name: plan, exact: true }).click();
  };
  await open();
  await page.getByLabelText('商品名称').fill('龙井');
  await page.getByLabelText('售价').fill('1');
  await page.getByLabelText('方案名称').fill('每天');
  await button('保存方案').click();
  await expect.element(text('方案已保存')).toBeVisible();
  // Leaves the saved plan but keeps its values in the form: the price is changed next, and the
  // product name isn't filled in again. Saving from here must create a second plan and not
  // overwrite the first.
  await choose('本次临时配置');
  await page.getByLabelText('售价').fill('2');
  await page.getByLabelText('方案名称').fill('方案二');
  await button('保存方案').click();
  await expect.element(planField).toHaveTextContent('方案二');

  // The price 3 is started from the temporary choice, so it reaches the run without being written
  // to the plan that was open before.
  await choose('本次临时配置');
  await page.getByLabelText('售价').fill('3');
  await button('开始执行').click();
  expect((await started()).rows).toMatchObject([{ inputStep3: '3' }]);
  await page.getByRole('tab', { name: '团队自建' }).click();
  await open();
  // The plan saved last is the one shown on opening. Its 2, and the 1 of the other plan below,
  // prove that the temporary 3 was stored in neither.
  await expect.element(page.getByLabelText('售价')).toHaveValue('2');
  await choose('每天');
  await expect.element(page.getByLabelText('售价')).toHaveValue('1');
});

// A schedule runs what is saved, so the test follows one price: 1 is saved, 2 is run by hand, and
// the form must offer 1 again.
test('what is run by hand is not repeated on schedule, unless the user wants it', async () => {
  const { started } = await openLibrary();
  // Registered before the form is opened, so that the form finds an enabled daily schedule and can
  // name its time in both messages.
  desktop.answer({ browser: { scheduleGet: () => ({ enabled: true, cadence: 'daily', time: '06:10' }) as never } });
  const open = () => button('执行技能「在商家后台上架商品」').click();
  const warning = text('记住后，定时任务（每天 06:10）也会执行这些内容');
  await open();
  await page.getByLabelText('商品名称').fill('龙井');
  await page.getByLabelText('售价').fill('1');
  await page.getByLabelText('方案名称').fill('月底');
  await button('保存方案').click();
  await expect.element(text('定时任务（每天 06:10）会执行已保存的方案“月底”')).toBeVisible();
  await page.getByLabelText('售价').fill('2');
  // An edited value alone changes nothing for the schedule, so there is nothing to warn about
  // until the user ticks the box to remember it.
  await expect.element(warning).not.toBeInTheDocument();
  await button('开始执行').click();
  expect((await started()).rows).toMatchObject([{ inputStep3: '2' }]);

  await page.getByRole('tab', { name: '团队自建' }).click();
  await open();
  await expect.element(page.getByLabelText('售价')).toHaveValue('1');
  // Ticking the box is what would replace the saved values, and so the warning must appear at this
  // point, before anything is started.
  await page.getByLabelText('记住本次执行设置').click();
  await expect.element(warning).toBeVisible();
});

// The history is made up of one success, one failure and one row that awaits confirmation. Just
// the failed row may be offered for a retry, with its stored values filled in.
test('a failed row of a recorded batch is named in the history, and corrected before it runs again', async () => {
  const { started } = await openLibrary();
  const { id, spec } = (await automationApi.listBrowserSkills({ search: '上架商品' })).skills[0];
  // The spec is stored as JSON text. The id of the recorded step is needed to connect the stored
  // batch with the fields that the skill has now.
  const stepId = JSON.parse(spec).steps[1].id;
  const items = [
    { index: 1, ok: true, label: '龙井' },
    { index: 2, ok: false, label: '白茶', error: '成果验证未通过', values: { inputStep9: '白茶', inputStep3: '1' } },
    { index: 3, ok: true, label: '红茶', unconfirmed: true, note: '请人工确认是否达成' },
  ];
  const artifacts = [{ kind: 'downloaded-file', name: '回执.pdf', path: '/回执.pdf' }];
  const run = { localRunId: 'r', skillId: id, name: '上架', status: 'partial', startedAt: new Date().toISOString(), artifacts };
  const batch = { total: 3, succeeded: 1, failed: 1, unconfirmed: 1, items, stepIdByField: { inputStep9: stepId } };
  desktop.answer({
    browser: { executionTasks: () => [], localRunHistory: () => [{ ...run, batch }] as never },
    localArtifactStatus: () => ({ existing: ['/回执.pdf'] }) as never,
    copyLocalArtifacts: () => ({ copied: true }) as never,
  });
  await page.getByRole('tab', { name: '执行历史' }).click();
  await button('查看结果').first().click();
  await expect.element(text('第 2 轮 · 白茶 · 执行失败')).toBeVisible();
  for (const shown of ['· 1 轮待确认', '第 3 轮 · 红茶 · 待确认', '请人工确认是否达成']) await expect.element(text(shown)).toBeVisible();
  await button('复制').click();
  // The outer array lists the calls, the next one the arguments of a call, and the innermost is
  // the argument itself: one call with one file, given by its path.
  await expect.poll(() => desktop.callsOf('copyLocalArtifacts')).toEqual([[[{ path: '/回执.pdf' }]]]);
  await button('只重试失败的 1 条').click();
  // The row awaiting confirmation may have had its effect already. It is left out of the retry,
  // and the user is told so by name.
  await expect.element(page.getByText('待确认的 1 条（红茶）没有列入', { exact: false })).toBeVisible();
  await page.getByLabelText('商品名称').fill('白牡丹');
  await button('开始执行').click();
  // The corrected name replaces the stored one under the current field name, while the price 1
  // comes unchanged from the failed row.
  expect((await started()).rows).toEqual([{ inputStep2: '白牡丹', inputStep3: '1' }]);
});

// 350 rounds are too many to draw at once, so the last one must be missing at first and appear
// after scrolling.
test('the rounds of a long sheet are drawn as far as the user reads them', async () => {
  await openLibrary();
  const items = Array.from({ length: 350 }, (_, at) => ({ index: at + 1, ok: true }));
  const run = { localRunId: 'r', skillId: '', name: '上架', status: 'success', startedAt: new Date().toISOString(), artifacts: [] };
  const batch = { total: 350, succeeded: 350, failed: 0, items };
  desktop.answer({ browser: { executionTasks: () => [], localRunHistory: () => [{ ...run, batch }] as never } });
  await page.getByRole('tab', { name: '执行历史' }).click();
  await button('查看结果').first().click();
  await expect.element(text('第 1 轮 · 执行成功')).toBeVisible();
  expect(text('第 350 轮 · 执行成功').query()).toBeNull();
  // The element that scrolls has no name to find it by; it is the nearest focusable ancestor of
  // the first round.
  const list = text('第 1 轮 · 执行成功').element().closest('[tabindex]')!;
  // Scrolls at every poll, not just once: each time more rounds are drawn the list gets longer,
  // and its end moves further down.
  const readOn = () => {
    list.scrollTop = list.scrollHeight;
    return text('第 350 轮 · 执行成功').query();
  };
  await expect.poll(readOn).not.toBeNull();
});

// Passwords are kept apart from plans and histories. The local plan has the shops alone, the
// history has an empty `word`, and `readPlanSecrets` returns the complete rows, so the form has to
// bring the three together.
test('a row that is run again gets its password from the plan, and still counts for the row that it repeats', async () => {
  const { started } = await openLibrary();
  const paramDefinitions = { shop: { description: '店铺', required: true }, word: { description: '密码', required: true, secret: true } };
  // Both parameters are required and have empty defaults, so the run can't start unless the
  // password is found in the plan.
  const spec: BrowserSkillSpec = { meta: { paramDefinitions }, params: { shop: '', word: '' }, steps: [{ id: '1', action: 'wait' }] };
  const about = { name: '登录各店', description: '', triggers: '', siteOrigin: '', notes: '' };
  const { id } = await prepared(automationApi).importBrowserSkill({ ...about, spec });
  const plan = { version: 2 as const, id: 'p', name: '每天', mode: 'batch' as const, headerByField: {}, fixedValues: {}, updatedAt: '' };
  saveLocalRunPlan(id, { ...plan, rows: [{ shop: '一店' }, { shop: '二店' }] });
  const rows = [
    { shop: '一店', word: '甲' },
    { shop: '二店', word: '乙' },
  ];
  const items = [
    { id: 'r#1', index: 1, ok: true },
    { id: 'r#2', index: 2, ok: false, values: { shop: '二店', word: '' } },
  ];
  const run = { localRunId: 'r', skillId: id, name: '登录各店', status: 'partial', startedAt: new Date().toISOString(), artifacts: [] };
  desktop.answer({
    browser: {
      executionTasks: () => [],
      localRunHistory: () => [{ ...run, batch: { total: 2, succeeded: 1, failed: 1, items } }] as never,
      readPlanSecrets: () => JSON.stringify({ ...plan, rows }),
    },
  });
  await page.getByRole('tab', { name: '执行历史' }).click();
  await button('查看结果').first().click();
  await button('只重试失败的 1 条').click();
  await button('开始执行').click();
  // The row must have the password of its own shop, not that of the first. Under the `repeatedRow`
  // key it carries the id of the failed row, by which the history can later count it for that row.
  expect((await started()).rows).toEqual([{ ...rows[1], [repeatedRow]: 'r#2' }]);
});

// Three kinds of edits must survive a new reading of the same sheet: a removed row, an added row
// and a corrected cell.
test('rows that were removed or added stay so under another header, and corrections when another field gets another column', async () => {
  const { started } = await openLibrary();
  await button('执行技能「在商家后台上架商品」').click();
  await page.getByRole('tab', { name: '批量执行' }).click();
  const cells = [
    ['商品名称', '售价', '会员价'],
    ['龙井', '100', '90'],
    ['白茶', '200', '180'],
    ['红茶', '300', '270'],
  ];
  await importFile('c.xlsx', write(utils.book_new(utils.aoa_to_sheet(cells)), { type: 'base64', bookType: 'xlsx' }));
  // Removes the 100 and 200 sheet's middle entry, so the two remaining rows are numbered 1 and 2
  // and the added one becomes row 3.
  await button('删除第 2 行').click();
  await button('添加一行').click();
  await page.getByLabelText('第 3 行商品名称').fill('普洱');
  await page.getByLabelText('第 3 行售价').fill('1');
  // Without a header the first line becomes data and the rows shift by one. Going there and back
  // must neither revive the removed row nor lose the added one.
  for (const header of ['没有表头', /^表头在第 1 行/]) {
    await page.getByRole('combobox', { name: '表头' }).click();
    await page.getByRole('option', { name: header }).click();
  }
  await page.getByLabelText('第 1 行商品名称').fill('明前龙井');
  // This box maps the price field to a column. Untouched cells take the new column's values, 90
  // and 270, while the corrected name in row 1 stays.
  await page.getByRole('combobox', { name: '售价' }).click();
  await page.getByRole('option', { name: '会员价' }).click();
  await button('开始执行 3 条').click();
  // The added row keeps its price of 1, as it has no line in the sheet from which another column
  // could be read.
  expect((await started()).rows).toEqual([
    { inputStep2: '明前龙井', inputStep3: '90' },
    { inputStep2: '红茶', inputStep3: '270' },
    { inputStep2: '普洱', inputStep3: '1' },
  ]);
});

// Calls the row filling without a page. The folder's one image is named after another product than
// the task, so nothing can be linked.
test('a folder without matching images leaves the chosen ones as they are', async () => {
  desktop.answer({ pickFolderFiles: () => ({ files: ['/图/白茶.png'] }) as never });
  const photo: RunParamField = { name: 'photo', description: '', type: 'file', required: true, multiple: false };
  const update = vi.fn();
  const { linkImages } = createRowFilling([photo], { update, preview: async () => {} });
  const rows = { imageMatchField: 'name', tasks: [toTask({ name: '龙井', photo: '/图/旧.png' })], fixedValues: {} };
  await linkImages(photo, rows as unknown as RunForm);
  // Comparing all calls at once shows that there was a single update and that it held nothing but
  // the error. An update with tasks in it could have cleared the image chosen before.
  expect(update.mock.calls).toEqual([[{ error: expect.stringContaining('没有与任务对应的文件') }]]);
});

// The package is pasted as text and parsed first. The script's code must be visible, and the box
// ticked, before the import can be confirmed.
test('a package with a script is imported only after it was read, and once although the response is lost', async () => {
  await openLibrary('袁梦');
  const spec = JSON.stringify({ steps: [{ id: 's', action: 'script', script: { code: '' }, code: 'import os' }] });
  await button('导入技能').click();
  await page.getByLabelText('技能包内容').fill(buildSkillPackageText({ name: '对账', spec }));
  await button('解析技能包').click();
  await expect.element(text('import os')).toBeVisible();
  await expect.element(button('确认导入')).toBeDisabled();
  await page.getByLabelText('我已核对并信任这些脚本').click();
  // The import reaches the server but its answer doesn't arrive, so the dialog shows an error and
  // the user confirms again. The second attempt must not create another skill.
  loseAnswer(automationApi, 'importBrowserSkill');
  await button('确认导入').click();
  await expect.element(page.getByRole('dialog').getByRole('alert')).toBeVisible();
  await button('确认导入').click();
  await sendAnyway();
  // The locator has to match a single card; two cards of this name would make the expectation
  // fail.
  await expect.element(page.getByRole('article', { name: '对账' })).toBeVisible();
  // Before the first call there is no entry to take a copy of, which throws and is retried. The
  // arguments are the spec as JSON text and the list of what the user agreed to.
  const [imported, confirmed] = await eventually(() => desktop.callsOf('browser.confirmAccess')[0].slice());
  // The pasted spec had no `meta`, so the skill's id was added during the import. The confirmed
  // text must be the very code that was shown.
  expect([JSON.parse(imported as string).meta.skillId, confirmed]).toEqual([expect.any(String), [{ kind: 'script', text: 'import os' }]]);
});

// The steps build on each other: the skill is shared, scheduled, switched off and at last deleted,
// and the schedule has to disappear along with the permission to use the skill.
test('its creator shares, schedules, switches off and deletes a skill; the schedule follows', async () => {
  await openLibrary();
  let schedules: never[] = [];
  const scheduleSave = (input: object) => {
    schedules = [input as never];
    return { ...input, warning: '没能写入磁盘' } as never;
  };
  const drop = () => void (schedules = []) as never;
  desktop.answer({
    browser: { scheduleGet: () => null, scheduleList: () => schedules, scheduleSave, scheduleSetEnabled: drop, scheduleRemove: drop },
  });

  await manage('共享技能给他人');
  await page.getByRole('radio', { name: '共享给成员' }).click();
  // Sharing with members needs at least one chosen member, so the button stays disabled; sharing
  // with the whole team needs no choice.
  await expect.element(button('保存共享范围')).toBeDisabled();
  await page.getByRole('radio', { name: '共享给全团队' }).click();
  await button('保存共享范围').click();
  await expect.element(page.getByText(/已共享 \d+ 人/)).toBeVisible();

  await manage('定时自动执行');
  await expect.element(page.getByText('没有已保存的方案，每次都使用录制时的内容')).toBeVisible();
  await page.getByRole('combobox', { name: '执行周期' }).click();
  await page.getByRole('option', { name: '按周' }).click();
  // Monday is already selected for a weekly schedule. Adding Sunday gives "一、日", with Sunday at
  // the end of the week.
  await button('日').click();
  await button('保存设置').click();
  await expect.element(text('定时 · 每周一、日 09:00')).toBeVisible();
  // The save succeeded with a warning, so the new schedule and the warning must both be visible.
  await expect.element(text('没能写入磁盘')).toBeVisible();

  // The permission was on, so this click takes it away. The schedule's label must vanish with it,
  // and saving a new schedule is refused until the permission is back.
  await manage('允许梧宝使用');
  await expect.element(page.getByText('定时 · ')).not.toBeInTheDocument();
  await manage('定时自动执行');
  await button('保存设置').click();
  await expect.element(text('请先开启“允许梧宝使用”，再启用定时自动执行').first()).toBeVisible();
  await button('取消').click();

  await manage('删除');
  await button('确认删除').click();
  // An open dialog can hide the page behind it from the accessibility tree. With `includeHidden` a
  // card that is merely hidden isn't mistaken for a deleted one.
  await expect.element(page.getByRole('article', { name: '复核大额批发订单', includeHidden: true })).not.toBeInTheDocument();
  // One call in the whole test, made for the deleted skill, so a deletion leaves no schedule
  // behind.
  expect(desktop.callsOf('browser.scheduleRemove')).toEqual([['browser-skill-review-orders']]);
});

test('a failed reload is shown above the cards, which stay', async () => {
  await openLibrary('member');
  const card = page.getByRole('article', { name: '在商家后台上架商品' });
  // The first load has to be finished here, or it would meet the failure meant for the reload.
  await expect.element(card).toBeVisible();
  failOnce(automationApi, 'listBrowserSkills');
  // The message that a workflow was saved in the editor makes the library load its list again.
  desktop.push(browserBridge.onWorkflowEditorSaved, {} as never);
  await expect.element(page.getByRole('alert').getByRole('button', { name: '重新加载' })).toBeVisible();
  await expect.element(card).toBeVisible();
});
