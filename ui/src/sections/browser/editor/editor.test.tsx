/*
 * Drives the whole editor page as a user would, with clicks, keys and drag events, and checks what
 * is stored afterwards. Each test imports a skill through openEditor, edits it on the page and
 * calls save, which reads the stored spec back through the API. The expected values are therefore
 * what a later reader of the skill gets, not the state of the page. The last two tests also mount
 * the page a second time, to see what became of unsaved edits.
 */
import { expect, test } from 'vitest';
import { stepActionLabels, stepActions } from '../../../../../common/skill/actions';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { automationApi } from '../../../api/browser';
import { failOnce } from '../../../testing/network';
import { prepared } from '../../../testing/prepared';
import { button, page, render, see, until, userEvent } from '../../../testing/render';
import { meanwhile, signInAs } from '../../../testing/signedIn';
import { StandaloneWorkflowEditorPage } from './StandaloneWorkflowEditorPage';
import { createStep } from './workflowSpec';

const field = (name: string) => page.getByRole('textbox', { name, exact: true });

async function openEditor(spec: BrowserSkillSpec) {
  await page.viewport(1280, 800);
  await signInAs();
  // A random name keeps the skills of different tests apart.
  const about = { name: crypto.randomUUID(), description: '', triggers: '', siteOrigin: '', notes: '' };
  const { id } = await prepared(automationApi).importBrowserSkill({ ...about, spec });
  const open = () => render(<StandaloneWorkflowEditorPage hash={`#/browser-workflow-editor?skillId=${id}`} />);
  async function save(): Promise<BrowserSkillSpec> {
    await button('保存新版本').click();
    // The message has to appear before the spec is fetched, or the read could overtake the save
    // and return the previous version.
    await expect.element(page.getByText(/已保存为版本/)).toBeVisible();
    return JSON.parse((await automationApi.getBrowserSkill(id)).spec);
  }
  // The page is opened here already; open is handed out as well so that a test can mount the same
  // skill again after unmount.
  return { id, ...open(), open, save };
}

// The remainder by 3 spreads the actions over three shorter tests: group 1 takes the actions at
// places 1, 4, 7 and so on.
test.each([0, 1, 2])('every action has a form and a guide, and looking at them changes nothing (group %i)', async group => {
  const steps = stepActions.filter((_, index) => index % 3 === group).map(createStep);
  const { save } = await openEditor({ params: { filePath: '' }, steps });
  // Searching by role would take longer than drawing the forms.
  const find = (selector: string) => until(() => document.querySelector<HTMLElement>(selector));
  for (const { id, action } of steps) {
    // Waiting for the guide after each click makes sure that the form of this step was really
    // drawn before the next one is selected.
    (await find(`[data-workflow-tree-row="${id}"] [data-workflow-step-selected]`)).click();
    await find(`[aria-label="${stepActionLabels[action]}节点使用指南"]`);
  }
  expect(await save()).toEqual({ params: { filePath: '' }, steps });
});

test('numbers and names are typed key by key, and are committed on blur', async () => {
  const { save } = await openEditor({ params: { a: 1, ab: 2 }, steps: [createStep('script', 0), createStep('wait', 1)] });
  await field('超时(ms)').clear();
  await userEvent.type(field('超时(ms)'), '500');
  // Selecting the other step takes the focus from the timeout field, and that commits the 500.
  await button(/^2\. /).click();
  await field('等待时间(ms)').clear();
  // In userEvent.type a doubled opening brace stands for one, so this types {{abc}}. The name abc
  // is not defined yet; the rename below creates it.
  await userEvent.type(field('等待时间(ms)'), '{{{{abc}}');

  await button(/^a 尚未/).click();
  // The b is added to the name a, which gives ab, a name already taken. The refused name must not
  // stay in the field: only from a does typing bc then lead to abc.
  await userEvent.type(field('动态值名称'), 'b{Tab}');
  await expect.element(page.getByText('已有同名的动态内容')).toBeVisible();
  await userEvent.type(field('动态值名称'), '{End}bc{Tab}');
  // Eighteen digits are more than a JavaScript number holds exactly, so this default has to stay a
  // string.
  await field('默认内容').fill('330102199003071234');
  const { params, steps } = await save();
  // Comparing entries instead of objects checks the order too: the renamed value keeps its first
  // place.
  expect(Object.entries(params ?? {})).toEqual([
    ['abc', '330102199003071234'],
    ['ab', 2],
  ]);
  expect([steps[0].timeoutMs, steps[1].durationMs]).toEqual([500, '{{abc}}']);
});

test('a dynamic value that a step uses keeps its use when it is renamed, and is deleted only after a question', async () => {
  const { save } = await openEditor({
    params: { variable1: '' },
    steps: [{ id: '1', action: 'input', intent: '填写备注', value: '{{variable1}}' }],
  });
  await button(/^variable1 尚未/).click();
  // The step holds {{variable1}}, and placeholders take only Latin letters, digits and
  // underscores, so this name is refused while the value is in use.
  await field('动态值名称').fill('重要备注');
  await userEvent.tab();
  await expect.element(page.getByText(/名称只能由字母、数字和下划线组成/)).toBeVisible();
  await field('动态值名称').fill('note');
  await userEvent.tab();
  expect(await save()).toMatchObject({ params: { note: '' }, steps: [{ value: '{{note}}' }] });

  await button('删除动态内容 note').click();
  await expect.element(page.getByRole('dialog')).toHaveTextContent('节点“填写备注”用到了“note”');
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click();
  // Deleting the value leaves the placeholder in the step, which the editor then reports as
  // undefined.
  await expect.element(page.getByText('用到了没有定义的动态值“note”')).toBeVisible();
});

test('a dynamic value is inserted at the end of a text that has not been clicked, else at the caret', async () => {
  const { save } = await openEditor({ params: { n: '' }, steps: [{ id: '1', action: 'input', value: '10 件' }] });
  const insert = async () => {
    await button('插入动态值').first().click();
    await page.getByRole('menuitem').first().click();
  };
  await insert();
  // The insertion gives the focus to the field, which the Home key below relies on.
  await expect.poll(() => document.activeElement).toHaveProperty('value', '10 件{{n}}');
  await userEvent.keyboard('{Home}');
  await insert();
  expect((await save()).steps[0].value).toBe('{{n}}10 件{{n}}');
});

test('steps are moved by key and by dragging', async () => {
  const wait = (id: string) => ({ id, action: 'wait' as const, intent: id });
  const { save } = await openEditor({ steps: [wait('甲'), wait('乙'), { id: 'if', action: 'if' }] });
  await button('拖动步骤 1 调整顺序或所属分支').click();
  // The first press puts 甲 behind 乙. The second passes the whole condition step, so 甲 ends in
  // third place.
  await userEvent.keyboard('{Alt>}{ArrowDown}{ArrowDown}{/Alt}');
  await expect.element(button(/^3\. 甲/)).toBeVisible();

  // The same DataTransfer goes through both events, as it would in a real drag.
  const dataTransfer = new DataTransfer();
  const fire = (selector: string, type: string) =>
    document.querySelector(selector)!.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true }));
  fire('[data-workflow-tree-row="乙"]', 'dragstart');
  // The drop zone is looked up without waiting, so the drag has to show on the page first.
  await expect.element(page.getByText('放到“条件分支 / 否则”末尾')).toBeVisible();
  fire('[data-workflow-branch-drop-zone="if:elseBody"]', 'drop');
  await expect.element(page.getByText('已将节点移到“条件分支 / 否则”')).toBeVisible();
  // In the stored list 乙 follows its container directly, and 甲 comes last.
  expect((await save()).steps).toMatchObject([{ id: 'if', elseBody: ['乙'] }, { id: '乙' }, { id: '甲' }]);
});

test('a drag that is over before the page is drawn again moves its step too, but not into itself', async () => {
  const { save } = await openEditor({
    steps: [
      { id: 'if', action: 'if', body: ['甲'] },
      { id: '甲', action: 'wait' },
      { id: '乙', action: 'wait' },
    ],
  });
  const drag = (id: string, target: string) => {
    const dataTransfer = new DataTransfer();
    // The three events are fired in one go with nothing awaited between them, so the drop cannot
    // rely on anything drawn after dragstart.
    for (const [row, type] of [
      [id, 'dragstart'],
      [target, 'drop'],
      [id, 'dragend'],
    ])
      document
        .querySelector(`[data-workflow-tree-row="${row}"]`)!
        .dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }));
  };
  // The rows must be there before the drags, because querySelector does not wait.
  await expect.element(button('拖动步骤 3 调整顺序或所属分支')).toBeVisible();
  // The condition step is dropped on its own child, which must change nothing. The next drag puts
  // 乙 before the condition step.
  drag('if', '甲');
  drag('乙', 'if');
  expect((await save()).steps).toMatchObject([{ id: '乙' }, { id: 'if', body: ['甲'] }, { id: '甲' }]);
});

test('edits survive a failed save and a closed window, until they are saved', async () => {
  const { unmount, open, save } = await openEditor({ steps: [createStep('wait', 0)] });
  await field('节点说明').fill('等一等');
  failOnce(automationApi, 'updateBrowserSkill', new Error('服务器正忙'));
  await button('保存新版本').click();
  await expect.element(page.getByText('服务器正忙')).toBeVisible();
  await button('关闭').click();
  // Cancelling the question keeps the editor open with its edits; unmounting then stands for a
  // window that closes without asking.
  await page.getByRole('dialog').getByRole('button', { name: '取消' }).click();
  unmount();

  open();
  await see('已恢复上次未保存的修改');
  expect((await save()).steps[0].intent).toBe('等一等');
  // Saving has to remove the stored draft too. This is polled because the removal may come a
  // moment after the message.
  await expect.poll(() => JSON.stringify(localStorage)).not.toContain('等一等');
});

test('a version that somebody else has saved meanwhile is merged only after a question, also under a restored draft', async () => {
  const wait = (id: string, intent: string) => ({ id, action: 'wait' as const, intent, enabled: true });
  const { id, unmount, open, save } = await openEditor({ steps: [wait('1', '甲'), wait('2', '乙')] });
  const colleagueSaves = (...steps: BrowserSkillSpec['steps']) =>
    meanwhile(() => automationApi.updateBrowserSkill(id, { spec: JSON.stringify({ steps }) }));
  const question = page.getByRole('dialog', { name: '其他人刚刚也做了修改' });
  await field('节点说明').fill('甲，我的');
  // The colleague changes step 2 and adds step 3, while the edit here is in step 1, so both sides
  // can be merged without a choice.
  await colleagueSaves(wait('1', '甲'), wait('2', '乙，同事的'), wait('3', '丙'));
  await button('保存新版本').click();
  await expect.element(question).toHaveTextContent('对方修改了节点“乙”、其他节点');
  await question.getByRole('button', { name: '返回修改' }).click();
  await expect.element(field('节点说明')).toHaveValue('甲，我的');
  // Going back from the question saves nothing: version 2 is the colleague's.
  expect((await automationApi.getBrowserSkill(id)).version).toBe(2);
  await button('保存新版本').click();
  await question.getByRole('button', { name: '保存' }).click();
  await expect.element(page.getByText('已保存为版本 3')).toBeVisible();
  await expect.element(button(/^3\. 丙/)).toBeVisible();

  await field('节点说明').fill('甲，再改');
  unmount();
  // Now both sides have changed the title of step 1, and the colleague's version lacks step 3. The
  // draft was begun on version 3, and this save makes version 4.
  await colleagueSaves(wait('1', '甲，同事的'), wait('2', '乙'));
  open();
  await expect.element(page.getByText(/技能此后已更新到版本 4/)).toBeVisible();
  await button('保存新版本').click();
  await question.getByRole('radio', { name: '对方的：甲，同事的' }).click();
  await question.getByRole('button', { name: '保存' }).click();
  await expect.element(page.getByText('已保存为版本 5')).toBeVisible();
  // The chosen title is the colleague's, and 丙 stays deleted because nobody edited it here.
  expect((await save()).steps.map(({ intent }) => intent)).toEqual(['甲，同事的', '乙']);
});
