/*
 * Drives the approval workspace in a real browser as a user would, then checks the outcome on the
 * page and, where it matters, in what the API stored or was called with. The tests cover designing
 * and publishing templates, input that cannot be read, conflicting saves, reassignment, export and
 * printing. Controls are found by their accessible names, so changing a Chinese label or an
 * aria-label in the components breaks these tests.
 */
import { expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { enterpriseApi } from '../../api';
import { loseAnswer, mayBeSaved } from '../../testing/network';
import { prepared } from '../../testing/prepared';
import { button, closeToast, page, pick, userEvent } from '../../testing/render';
import { renderSignedIn, signInAs } from '../../testing/signedIn';
import { ApprovalWorkspace } from './ApprovalWorkspace';

const field = (name: string) => page.getByRole('textbox', { name });
const see = (text: string) => expect.element(page.getByText(text, { exact: true }).first()).toBeVisible();
/**
 * Narrows the search to one table row, since buttons such as 编辑 repeat from row to row.
 */
const inRow = (row: string, name: string) => page.getByRole('row', { name: row }).getByRole('button', { name, exact: true }).click();
/**
 * Goes through the DevTools protocol because a page cannot switch its own media type. An empty
 * string ends the emulation.
 */
const emulateMedia = (media: string) =>
  (cdp() as { send(method: string, values: object): Promise<unknown> }).send('Emulation.setEmulatedMedia', { media });
// Adds two controls, moves one, and builds a branch whose comparison value is missing at first.
// Publishing must then fail and leave the draft marked as unsaved; filling in the value makes the
// same steps succeed.
test('a template gets an amount branch, is refused while incomplete, and is published', async () => {
  await renderSignedIn(<ApprovalWorkspace canManage />);
  await inRow('通用审批', '编辑');
  await button('添加说明文字控件').click();
  await button('添加金额控件').click();
  await field('控件名称').fill('合同金额');
  await button('编辑说明文字控件').dropTo(button('编辑申请内容控件'));
  await page.getByRole('tab', { name: '规则设置' }).click();
  await button('设置审批流程').click();
  await button('添加流程节点').last().click();
  await page.getByRole('menuitem', { name: '添加条件分支' }).click();
  // The description control now stands before 申请内容, yet the condition starts on 申请内容: a
  // description holds no answer to compare.
  await expect.element(page.getByRole('combobox', { name: '表单字段' })).toHaveTextContent('申请内容');
  await pick('表单字段', '合同金额');
  await pick('判断条件', '大于');
  await button('应用流程').click();
  await button('发布').click();
  await see('“条件分支”的条件 1 缺少比较值');
  await see('未保存');

  await button('设置审批流程').click();
  await button(/2 个分支/).click();
  await field('比较值').fill('5000');
  await button('应用流程').click();
  await button('发布').click();
  await see('已发布 V2');
  // Reads the draft back from the API, so the order after the drop is checked in the stored data.
  // The amount control comes last, at index 4, and the condition must refer to its key; the value
  // stays the string '5000'.
  const { form, flow } = (await enterpriseApi.getApprovalTemplateDraft('template-general')).template;
  expect(form.fields.map(({ label }) => label)).toEqual(['说明文字', '申请内容', '详细说明', '附件', '合同金额']);
  expect(flow.edges.flatMap(edge => edge.condition ?? [])).toEqual([
    { fieldKey: form.fields[4].key, operator: 'greater_than', value: '5000' },
  ]);
});

// Tries five ways of leaving the field: another control, a new control, another tab, saving and
// publishing. None of them may discard the typed text or replace it with a number.
test('hours that can’t be read keep their control open and are never saved as the default', async () => {
  await renderSignedIn(<ApprovalWorkspace canManage />);
  await inRow('请假', '编辑');
  await button('编辑请假控件').click();
  const hours = field('每天折算小时数');
  await hours.fill('7.5小时');
  for (const leave of [
    button('编辑请假事由控件'),
    button('添加金额控件'),
    page.getByRole('tab', { name: '规则设置' }),
    button('保存'),
    button('发布'),
  ]) {
    await leave.click();
    await see('每天折算小时数不是有效的数字');
    await expect.element(hours).toHaveValue('7.5小时');
    // Closes the message so that the next round has to produce its own; a leftover one would
    // satisfy `see` too early.
    closeToast();
  }
  await hours.fill('7.5');
  // With a readable number the same click goes through, and returning to the control shows that
  // 7.5 was kept.
  await button('编辑请假事由控件').click();
  await expect.element(field('控件名称')).toHaveValue('请假事由');
  await button('编辑请假控件').click();
  await expect.element(hours).toHaveValue('7.5');
});

test('a template for one department says so, and an unknown department is refused by name', async () => {
  await signInAs();
  // The clone must exist before the workspace renders, as the test looks for its row in the first
  // list.
  await prepared(enterpriseApi).cloneApprovalBuiltin('seal');
  const [{ id, name }] = (await enterpriseApi.listHrDepartments()).departments;
  await renderSignedIn(<ApprovalWorkspace canManage />);
  await expect.element(page.getByRole('row', { name: '用章' })).toHaveTextContent('全团队可见');
  await inRow('用章', '编辑');
  await page.getByRole('tab', { name: '规则设置' }).click();
  await pick('适用范围', '指定部门和员工档案');
  // Enters the department's name where its id belongs, so the refusal can be checked to quote
  // exactly what was typed.
  await field('部门 ID').fill(name);
  await button('发布').click();
  await see(`可见范围中的部门“${name}”不存在，请核对 ID`);
  await field('部门 ID').fill(id);
  await button('发布').click();
  await see('已保存');
  await button('返回模板列表').click();
  await expect.element(page.getByRole('row', { name: '用章' })).toHaveTextContent('指定范围可见');
});

test('edits survive a lost response and a colleague’s save, and are discarded only after a confirmation', async () => {
  await renderSignedIn(<ApprovalWorkspace canManage />);
  await inRow('加班', '编辑');
  await expect.element(button('添加请假控件')).toBeDisabled();
  await field('模板名称').fill('加班申请');
  // The save is attempted but its answer is lost, so the user is told that it may have been saved.
  // The next save must end in 已保存 and not mistake the user's own earlier save for somebody else's.
  loseAnswer(enterpriseApi, 'saveApprovalTemplateDraft');
  await button('保存').click();
  await see(mayBeSaved);
  await field('模板名称').fill('加班登记');
  await button('保存').click();
  await see('已保存');

  const { template } = await enterpriseApi.getApprovalTemplateDraft('template-overtime');
  expect(template.name).toBe('加班登记');
  // Saves with the current draft revision, as a colleague would. The revision held by the open
  // editor is outdated from here on, which brings up the question below.
  await prepared(enterpriseApi).saveApprovalTemplateDraft(template.id, {
    ...template,
    name: '同事的修改',
    expectedDraftRevision: template.draftRevision,
  });
  await field('模板名称').fill('我的修改');
  await button('保存').click();
  const question = page.getByRole('dialog', { name: '其他人刚刚也做了修改' });
  await expect.element(question).toHaveTextContent('我的：我的修改对方的：同事的修改');
  // Going back keeps the user's text and settles nothing: the next save asks again, and confirming
  // there makes the user's version replace the colleague's.
  await question.getByRole('button', { name: '返回修改' }).click();
  await expect.element(field('模板名称')).toHaveValue('我的修改');
  await button('保存').click();
  await question.getByRole('button', { name: '保存' }).click();
  await see('已保存');
  expect((await enterpriseApi.getApprovalTemplateDraft(template.id)).template.name).toBe('我的修改');

  await field('模板名称').fill('未保存的名称');
  // Changing the section with unsaved edits asks first. Cancelling keeps the typed name;
  // discarding returns to the list, which shows the last saved name.
  await button(/^审批记录/).click();
  await button('取消').click();
  await expect.element(field('模板名称')).toHaveValue('未保存的名称');
  await button('返回模板列表').click();
  await button('放弃修改').click();
  await see('我的修改');
});

test('a stuck request is reassigned, and the filtered records are exported', async () => {
  await renderSignedIn(<ApprovalWorkspace canManage />);
  await button(/^审批异常/).click();
  await inRow('梁宇', '管理员改派');
  await page.getByRole('dialog').getByText('周远').click();
  await page.getByRole('dialog').getByRole('button', { name: /^确/ }).click();
  await button('确认改派').click();
  // An approver has been chosen by now, so it is the missing reason that holds the reassignment
  // back.
  await see('请选择接替审批人并填写改派原因');
  await field('改派原因').fill('原审批人已离职');
  await button('确认改派').click();
  await expect.element(page.getByRole('row', { name: '梁宇' })).not.toBeInTheDocument();

  await button(/^审批记录/).click();
  await page.getByRole('searchbox').fill('梁宇');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('row', { name: '魏晨' })).not.toBeInTheDocument();
  // The spy still calls the real method, so the export runs to its download button while its
  // arguments are recorded.
  const create = vi.spyOn(enterpriseApi, 'createApprovalExport');
  await button('导出单据').click();
  await page.getByRole('checkbox', { name: '预算金额' }).click();
  await button('创建导出任务').click();
  await expect.element(button('下载文件')).toBeVisible();
  // The export must carry the keyword filter of the list, and the field ticked last must be the
  // last one sent.
  const [{ filters, fields }] = create.mock.calls[0];
  expect([filters, fields.at(-1)]).toEqual([{ keyword: '梁宇' }, 'form.amount']);
});

test('a member can only read, and prints a long record completely, with its approval history as text', async () => {
  await renderSignedIn(<ApprovalWorkspace canManage={false} />, { as: '唐心怡' });
  await see('门店物料申购');
  // The check for absent buttons comes after a template is visible; on a list that is still
  // loading it would pass without proving anything.
  expect(page.getByRole('button', { name: /添加模板|编辑|删除/ }).elements()).toEqual([]);
  const [instance] = (await enterpriseApi.listApprovalHistory({ keyword: '唐心怡' })).items;
  // Ninety lines make the record far longer than a screen. They reach the 2000 pixels checked
  // below at about 22 pixels a line, which fails if the sheet is clipped to the window.
  const formValues = { ...instance.formValues, reason: '一行说明\n'.repeat(90) };
  vi.spyOn(enterpriseApi, 'getApprovalHistoryDetail').mockResolvedValue({ instance: { ...instance, formValues } });
  await button(/^审批记录/).click();
  await inRow('唐心怡', '查看详情');
  await expect.element(button('打印')).toBeVisible();

  const sheet = document.querySelector<HTMLElement>('[data-approval-print-view]')!;
  // On screen the print sheet takes up no height; it unfolds under print media, where it must be
  // the only child of the body that is rendered.
  expect(sheet.offsetHeight).toBe(0);
  await emulateMedia('print');
  try {
    await expect.poll(() => sheet.innerText).toMatch(/报销金额：¥12,800[\s\S]*林晓\u3000同意/);
    expect([...document.body.children].filter(child => child.getClientRects().length > 0)).toEqual([sheet]);
    expect(document.body.offsetHeight).toBeGreaterThan(2000);
  } finally {
    // Runs even when a check fails, as the emulated print media would otherwise carry over into
    // later tests.
    await emulateMedia('');
  }
});
