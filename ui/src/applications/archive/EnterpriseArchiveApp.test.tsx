/*
 * Drives the whole archive app through its page as a signed-in user and checks what appears and
 * which requests were sent. The tests cover adding, paying for and removing a subject, discarding
 * edits, and the rights on records. Failures and lost answers are injected into enterpriseApi just
 * before the click that should meet them, so their position within a test matters.
 */
import { expect, test, vi } from 'vitest';
import { enterpriseApi, RequestKey } from '../../api';
import { choose, paste, picture } from '../../testing/files';
import { failOnce, loseAnswer, mayBeSaved, maybeOnlyOnce, sendAnyway } from '../../testing/network';
import { button, page, see, userEvent } from '../../testing/render';
import { renderSignedIn, type Somebody } from '../../testing/signedIn';
import { EnterpriseArchiveApp } from './EnterpriseArchiveApp';

/**
 * Called without an argument, it leaves the choice of user to renderSignedIn.
 */
const open = (as?: Somebody) => renderSignedIn(session => <EnterpriseArchiveApp session={session} />, { as });
const field = (name: string) => page.getByRole('textbox', { name });
const tab = (name: string) => page.getByRole('tab', { name }).click();

test('a subject read from a screenshot is added and filled once, even when the list cannot be read again', async () => {
  await open();
  await see('当前');
  await button('添加企业').click();
  await see('选择、拖入或粘贴截图');
  await expect.element(page.getByRole('checkbox', { name: '智能补录' })).toBeDisabled();
  // The code in the file name has lower-case letters and the field is expected in upper case, so
  // this covers the normalising too.
  paste(picture('安吉云雾茶业有限公司 91330523ma2ab0003z.png'));
  await expect.element(field('统一社会信用代码')).toHaveValue('91330523MA2AB0003Z');
  await page.getByRole('checkbox', { name: '智能补录' }).click();
  await see('最多消耗 195 算力');
  const pay = vi.spyOn(enterpriseApi, 'paidQueryBusinessData');
  // Set after the first list has loaded, so the reload that follows adding is the request that
  // fails. The new subject must still be shown.
  failOnce(enterpriseApi, 'listArchiveSubjects');
  await button('添加').click();
  await see('智能补录完成，消耗 85 算力');
  await see('企业档案加载失败');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await see('安吉云雾茶业有限公司，成立于');
  // A failed reload of the list must not lead to a second payment.
  expect(pay).toHaveBeenCalledOnce();

  await button('移除企业').click();
  await button('确认移除').click();
  // With the chosen subject gone, the selection falls back to the primary one.
  await expect.element(page.getByRole('option', { selected: true })).toHaveTextContent('杭州青岚茶业有限公司');
});

test('a paid fill whose response is lost is retried with the same key and reported as done', async () => {
  await open();
  await button('添加企业').click();
  await see('选择、拖入或粘贴截图');
  paste(picture('德清莫干茶业有限公司 91330521ma2ab0004z.png'));
  await expect.element(field('统一社会信用代码')).toHaveValue('91330521MA2AB0004Z');
  await page.getByRole('checkbox', { name: '智能补录' }).click();
  await see('最多消耗 195 算力');
  const pay = loseAnswer(enterpriseApi, 'paidQueryBusinessData');
  await button('添加').click();
  await see('智能补录完成，消耗 85 算力');
  // Comparing the second call with the first proves the retry repeats everything, key included.
  // The 195 is the quoted maximum; the page reports 85 as used.
  expect(pay.mock.calls).toEqual([[expect.any(Array), 195, expect.any(String), expect.any(RequestKey)], pay.mock.calls[0]]);
  await button('移除企业').click();
  await button('确认移除').click();
  await expect.element(page.getByRole('option', { selected: true })).toHaveTextContent('杭州青岚茶业有限公司');
});

test('the paid update needs a quote and is the same request after a lost response', async () => {
  await open();
  // Set before the dialog opens, so its first quote fails and the update stays disabled until a
  // changed selection brings a new one.
  failOnce(enterpriseApi, 'quoteBusinessDataQuery');
  await button('更新').click();
  await see('算力计算失败');
  await expect.element(button('更新档案')).toBeDisabled();
  await page.getByRole('checkbox', { name: '对外投资' }).click();
  await see('50 - 90 算力');
  const pay = loseAnswer(enterpriseApi, 'paidQueryBusinessData');
  await button('更新档案').click();
  await see(mayBeSaved);
  await button('关闭档案更新').click();
  await button('更新').click();
  await button('更新档案').click();
  await sendAnyway();
  await see(maybeOnlyOnce);
  // The upper end of the quoted 50 - 90 is sent. Closing and reopening the dialog in between must
  // not produce a different request.
  expect(pay.mock.calls).toEqual([[['base', 'shareholders'], 90, expect.any(String), expect.any(RequestKey)], pay.mock.calls[0]]);
});

test('the enterprise information asks before it discards changes, and only then', async () => {
  await open();
  const cancel = button('取消');
  // Leaving without a change must close the form at once, with no question.
  await button('编辑').click();
  await cancel.click();
  await expect.element(cancel).not.toBeInTheDocument();
  await button('编辑').click();
  await field('联系电话').fill('0571-1');
  // Text typed after Enter must land outside the phone field, which is checked below to hold
  // "0571-1" still.
  await userEvent.keyboard('{Enter}a@b.cn');
  await cancel.click();
  // Scoped to the dialog, because the form behind it has a button of the same name.
  await page.getByRole('dialog', { name: '放弃未保存的修改？' }).getByRole('button', { name: '取消' }).click();
  await expect.element(field('联系电话')).toHaveValue('0571-1');
  await cancel.click();
  await button('放弃修改').click();
  await expect.element(cancel).not.toBeInTheDocument();
});

test('an administrator can read their own enterprise and edit the records of another', async () => {
  await open('admin');
  await tab('股权与关系');
  // An administrator who is not the owner may read the primary enterprise but not change it.
  await see('只读');
  await page.getByRole('option', { name: '门店管理' }).click();
  await tab('股权与关系');
  await button('新增股东').click();
  await field('股东名称').fill('青岚茶业');
  await field('认缴出资').fill('200');
  await button('保存').click();
  // The cell pairs subscribed and paid capital, so 200 with no paid amount reads "200 / 未填写".
  await expect.element(page.getByRole('row', { name: '青岚茶业' })).toHaveTextContent('青岚茶业未填写未填写200 / 未填写');

  await tab('证照');
  await button('新增证照').click();
  await field('证照名称').fill('卫生许可证');
  // A name alone is not enough; a licence needs its file before it can be saved.
  await expect.element(button('保存')).toBeDisabled();
  choose(picture());
  await button('上传文件').click();
  await expect.element(page.getByRole('img', { name: '卫生许可证预览' })).toBeInTheDocument();
  await button('保存').click();
  await button('下载').click();
  await field('使用原因').fill('门店备案');
  await page.getByRole('dialog').getByRole('button', { name: '下载' }).click();
  await see('证照下载已开始');
});
