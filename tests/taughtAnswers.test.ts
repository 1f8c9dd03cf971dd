// A run tells of each row what the site has answered: forms are taught by a success, and then filled in from a sheet.
import { expect, test } from 'vitest';
import type { BrowserSkillSpec } from '../common/skill/spec';
import { isOnElectron } from './support/app';
import { answerForm, answeringForms, framedForms, printingForms } from './support/siteAnswers';
import { setUpTeachingInApp } from './support/teachInApp';

const { teach, run, site } = setUpTeachingInApp(answerForm);

/** As long as people press a button. */
const aPress = { delay: 80 };
/** Here the person names the decisive click in the recorder's menu. */
const asked = 'longCode';

/** Records how a person fills in a form, with each of these texts until one is accepted. */
const teachForm = (name: string, ...texts: string[]) =>
  teach(`/${name}`, async tab => {
    const form = framedForms.includes(name) ? tab.frameLocator('iframe[name=work]') : tab;
    /** Some pages show it for a moment only, which a busy machine may miss. */
    const lastAnswer = () => tab.evaluate(() => (window as { lastAnswer?: string }).lastAnswer ?? '');
    const field = form.getByLabel('凭证号');
    for (const text of texts) {
      await field.click();
      await tab.keyboard.press('Control+A');
      await tab.keyboard.type(text);
      if (name === asked) await tab.getByText('节点标注：关').click();
      if (name === 'inSteps') await form.getByRole('button', { name: '下一步' }).click(aPress);
      const answered = tab.waitForResponse(response => response.request().method() === 'POST' || response.url().includes('?no='));
      await form.getByRole('button', { name: '保存' }).click(aPress);
      if (name === asked) await tab.locator('#__qiwu_rec_node_menu').getByRole('button', { name: '点击', exact: true }).click();
      await answered;
      const [, problem] = text.split('|');
      if (problem) await expect.poll(lastAnswer).toContain(problem);
      const box = tab.getByRole('dialog').getByRole('button', { name: '确定' });
      if (problem && (await box.count()) > 0) await box.click(aPress);
    }
    const staysFilled = ['staysFilled', 'codeKept', 'quietFragment', 'quietMessage', 'onlyRecord'].includes(name);
    const isDone = async () =>
      (await field.count()) === 0 || (await field.inputValue()) === '' || (staysFilled && (await lastAnswer()) !== '');
    await expect.poll(isDone).toBe(true);
    if (name === 'thenAsks') await expect.poll(() => site().requests.at(-1)).toContain('printed');
    if (name === 'passingResult') await tab.getByText('凭证列表').waitFor();
  });

/** How each row of a sheet has ended. Whatever isn't plainly done has to be told with the site's words. */
async function fillIn(spec: BrowserSkillSpec, rows: string[]): Promise<string[]> {
  const steps = spec.steps.map(step => (step.action === 'input' ? { ...step, value: '{{no}}' } : step));
  const meta = { ...spec.meta, paramDefinitions: { no: { required: true } } };
  const { batch } = await run({ ...spec, steps, meta, runtime: { batchRows: rows.map(no => ({ no })) } });
  return (batch?.items ?? []).map(({ index, ok, unconfirmed, error = '', note = '' }) => {
    const text = rows[index - 1].split('|')[1];
    if (!ok) return text && error.includes(text) ? 'refused' : error;
    if (!unconfirmed) return 'done';
    return text && note.includes(text) ? 'doubtful' : note;
  });
}

const rows = ['ok|', 'no|该期间已结账', 'ok|报销单已送审，请先打印', 'no|单据已锁定'];
const expected = Object.fromEntries(answeringForms.map(name => [name, ['done', 'refused', 'done', 'refused']]));
/** A page that is nothing but a message tells only by its words, which a run can't judge. */
expected.result = ['done', 'doubtful', 'doubtful', 'doubtful'];
// A form that is emptied, or kept, whatever the answer.
for (const name of ['emptyForm', 'quietFragment', 'quietMessage', 'onlyRecord']) expected[name] = expected.result;
// One that is kept, or comes back empty, with a success that says more than the demonstration.
for (const name of ['keptWithHint', 'listOrNext']) expected[name] = ['done', 'refused', 'doubtful', 'refused'];
expected.errorPage = ['done', 'doubtful', 'done', 'doubtful'];
expected.tableResult = ['done', 'doubtful', 'done', 'doubtful'];
expected.redLine = ['done', 'refused', 'doubtful', 'refused'];
const signInFirst = '最后一步之后当前网页需要登录，内容可能没有保存，请核对后再决定是否重试';
for (const name of ['signIn', 'framedSignIn', 'newAccount']) expected[name] = ['done', signInFirst, 'done', signInFirst];
/** The same, on a page that goes on by itself. */
expected.passingResult = expected.result;
/** These count, and give no reason. */
const counted = '“点击「保存」”可能没有成功（成功 0 条，失败 1 条），请人工确认';
expected.countedCode = ['done', counted, 'done', counted];
expected.countedResult = expected.countedCode.map(told => told.replace('（', '（导入结果 '));
/** The code says only that the request was understood. */
expected.eachRecord = ['done', 'doubtful', 'done', 'doubtful'];

const atOnce = 12;
const groups = Array.from({ length: Math.ceil(answeringForms.length / atOnce) }, (_, at) =>
  answeringForms.slice(at * atOnce, (at + 1) * atOnce),
);

test.for(groups)('a row is told as the site has answered it: %j', async names => {
  const runs: Promise<[string, string[]]>[] = [];
  for (const name of names) {
    const spec = await teachForm(name, 'ok|');
    runs.push(fillIn(spec, rows).then(told => [name, told]));
  }
  expect(Object.fromEntries(await Promise.all(runs))).toEqual(Object.fromEntries(names.map(name => [name, expected[name]])));
});

test.for(['code200', 'nested'])('what %s has refused in the demonstration isn’t done again', async name => {
  const { steps } = await teachForm(name, 'no|余额不够', 'ok|');
  const pressed = steps.flatMap(({ action, intent }) => (action === 'click' && !intent?.includes('凭证号') ? [intent] : []));
  expect(pressed).toEqual(['点击「保存」']);
});

test('what a page asks a while after saving is answered in each row', async () => {
  const { requests } = site();
  const printed = () => requests.filter(request => request.endsWith('/thenAsks/printed')).length;
  const spec = await teachForm('thenAsks', 'ok|');
  expect(await fillIn(spec, rows)).toEqual(['done', 'refused', 'done', 'refused']);
  await expect.poll(printed).toBe(3);
});

/** Only Electron itself shows how a window without an opener begins. */
const printedHere = printingForms.filter(name => isOnElectron || name !== 'printsNewWindow');

test.for(printedHere)('a page that prints after saving goes on, and the user is told (%s)', async name => {
  const { origin, requests } = site();
  requests.length = 0;
  const result = await run({
    steps: [
      { id: 'open', action: 'navigate', url: `${origin}/${name}` },
      { id: 'no', action: 'input', locator: { css: '#no' }, value: 'ok|' },
      { id: 'save', action: 'click', locator: { text: '保存' } },
      ...(name === 'printsWindow' ? [{ id: 'window', action: 'tab' as const }] : []), // recorded with the window, which closes by itself
      ...(name === 'printsNewWindow' ? [{ id: 'printed', action: 'click' as const, locator: { text: '已打印' } }] : []),
    ],
  });
  expect(result).toMatchObject({ ok: true, summary: { outcome: { note: '网页要求打印，任务执行时没有打印' } } });
  await expect
    .poll(() => requests.filter(request => request.includes(`/${name}/`)))
    .toEqual(['GET', 'POST', 'GET'].map(method => `${method} /${name}/${method === 'GET' ? 'list' : 'save'}`));
});
