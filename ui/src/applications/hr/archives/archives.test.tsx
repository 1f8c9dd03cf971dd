/*
 * Exercises the personnel module end to end through its rendered pages and checks the outcome in
 * the API as well as on screen. Most tests open the whole application, act on it by role and
 * visible name, and then read the stored archive or draft again. Lost, delayed and competing
 * answers are produced by wrapping single API methods, so what surrounds them runs as usual. Two
 * short tests at the end of the simpler group check plain text functions without any page.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { cloneArchivePayload } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import { redactDiagnosticText } from '../../../api/redaction';
import { choose, drop } from '../../../testing/files';
import { holdBack, loseAnswer, mayBeSaved, sendAnyway } from '../../../testing/network';
import { prepared } from '../../../testing/prepared';
import { button, eventually, later, page, row, see, userEvent } from '../../../testing/render';
import { meanwhile, renderSignedIn, type Somebody, signInAs } from '../../../testing/signedIn';
import HumanResources from '../human-resources.application';
import { ageText, serviceLengthText } from './model/archiveTexts';

// Undoes the feature switch that one test sets, which would otherwise hide the departments in the
// tests after it.
afterEach(() => void vi.unstubAllEnvs());

const open = (as?: Somebody) => renderSignedIn(session => <HumanResources session={session} />, { as });
const textbox = (name: string) => page.getByRole('textbox', { name });
/**
 * The name matches in part, so a step is found as well while its button carries a prefix such as
 * 待补全.
 */
const step = (title: string) => page.getByRole('navigation', { name: '员工档案填写步骤' }).getByRole('button', { name: title }).click();
/** Uses the keyboard, since a toast may cover the editor's footer. */
async function press(name: string) {
  // Enter on a disabled button would do nothing, and the test would fail much later at a place
  // that says little about the cause.
  await expect.element(button(name)).toBeEnabled();
  button(name).element().focus();
  await userEvent.keyboard('{Enter}');
}
const edit = (name: string) => row(name).getByRole('button', { name: '编辑' }).click();

/** A scanned document whose text the development server can read. */
const paper = (name: string, ...lines: string[]) =>
  new File([`<svg xmlns="http://www.w3.org/2000/svg">${lines.map(line => `<text>${line}</text>`).join('')}</svg>`], `${name}.svg`, {
    type: 'image/svg+xml',
  });
const identityCard = paper('正面', '姓名 江晚吟', '民族 汉', '公民身份号码 339900199603120021');

// Follows one employee from the scanned papers to the finished archive. Two answers get lost on
// the way, once for the draft and once for the submission, and neither may lead to a second
// record.
test('an employee is read from documents, corrected, kept as a draft, submitted once and shown', async () => {
  const first = await open();
  await button('录档案').click();
  await see('快速建档');
  // The second paper holds no text, so nothing can be read from it. It becomes the back of the
  // identity card and is the one item reported as failed.
  drop(page.getByText('拖入身份证、合同或简历'), identityCard, paper('模糊'));
  // The résumé gives the name only as 江某. The form must show 江晚吟 from the identity card instead.
  const resume = paper('简历', '姓名：江某', '2014.09-2018.06 浙江大学 茶学 本科', '2018.07-2024.01 杭州云栖茶业有限公司 评茶师');
  // The files are set before the click that asks for them. The résumé is given twice on purpose;
  // one copy is deleted later in the editor.
  choose(resume, resume);
  await button('＋ 简历').click();
  choose(paper('合同', '劳动合同', '甲方：杭州青岚茶业有限公司', '期限自2024年3月1日起至2027年2月28日止'));
  await button('＋ 劳动合同').click();
  // The spaces around the number are part of the test: the draft must list it as QL0100.
  await textbox('工号').fill(' QL0100 ');
  await button('AI 识别资料并继续').click();
  await see('资料处理完成，1 项待补充');
  await expect.element(page.getByRole('dialog', { name: '部分资料需要手动补充' })).toHaveTextContent('失败身份证反面');
  await button('继续完善档案').click();
  await expect.element(textbox('真实姓名')).toHaveValue('江晚吟');
  await textbox('籍贯').fill('福建武夷山');

  // The entry date is still missing, so the submission is refused and the step that lacks it is
  // marked.
  await step('确认提交');
  await press('提交员工档案');
  await see('请补全必填信息后提交');
  await step('待补全 任职与薪资');
  await see('请选择入职日期');
  await page.getByRole('combobox', { name: '入职时间' }).click();
  await button('确认').click();
  await step('银行与附件');
  await page.getByRole('group', { name: '简历文件' }).getByRole('button', { name: '删除简历.svg' }).first().click();
  await step('任职与薪资');
  loseAnswer(enterpriseApi, 'createHrEmployeeArchiveDraft');
  await press('保存草稿');
  await see(mayBeSaved);
  // Changes the form between the two attempts, so the second save carries more than the one whose
  // answer was lost.
  await textbox('职位').fill('评茶师');
  await press('保存草稿');
  await sendAnyway();
  await see('继续填写员工档案');
  first.unmount();
  // Matching an array also compares its length, so this proves that the repeated save left a
  // single draft.
  expect((await enterpriseApi.listHrEmployeeArchiveDrafts()).drafts).toMatchObject([{ currentStep: 3, employeeNoSnapshot: 'QL0100' }]);

  // Opens the application afresh, so that what appears from here on comes from the stored draft
  // and not from the former page.
  await open();
  await button('录档案').click();
  await button('进入完整档案编辑').click();
  await button('草稿箱').click();
  // Looking into the drafts box from an untouched form leaves no draft behind.
  await expect.element(row('江晚吟')).toBeVisible();
  expect((await enterpriseApi.listHrEmployeeArchiveDrafts()).drafts).toHaveLength(1);
  expect(page.getByText('资料已上传').query()).toBeNull();
  await row('江晚吟').getByRole('button', { name: '继续填写' }).click();
  await expect.element(textbox('职位')).toHaveValue('评茶师');
  await step('确认提交');
  loseAnswer(enterpriseApi, 'submitHrEmployeeArchiveDraft');
  await press('提交员工档案');
  await see(mayBeSaved);
  await press('提交员工档案');
  await sendAnyway();

  await page.getByRole('searchbox').fill('江晚');
  await button('搜索').click();
  // One archive in total, although the submission was sent twice.
  await see('共 1 份档案，第 1/1 页，每页 12 条');
  await button('查看员工档案：江晚吟').click();
  await see('339900199603120021');
  await see('福建武夷山');
  await page.getByRole('tab', { name: '在职信息' }).click();
  await see('2024-03-01 至 2027-02-28');
  const { items } = await enterpriseApi.listEmployeePickerEmployees({ scope: 'all', keyword: '江晚吟' });
  const { archive } = await enterpriseApi.getHrEmployeeArchive(items[0].id);
  expect(archive).toMatchObject({ educations: [{ schoolName: '浙江大学' }], workExperiences: [{ positionName: '评茶师' }] });
  // The unreadable back of the card is kept as an attachment, and of the two résumés only one is
  // left.
  expect(archive.attachments.map(file => file.category)).toEqual(['identity_front', 'identity_back', 'contract_file', 'resume_file']);
});

// Saves without any edit and compares the whole archive, so a step that drops or reformats a value
// merely by being shown is noticed.
test('walking through the editor and saving changes nothing, also with categories beyond the first page', async () => {
  await open();
  const before = await enterpriseApi.getHrEmployeeArchive('employee-2');
  const { items } = await enterpriseApi.listHrEmployeeTags();
  // Fills the whole first page with 200 copies under other ids. The real categories come only with
  // a later page, and the total of 204 tells the editor that there is more to fetch.
  const others = Array.from({ length: 200 }, (_, index) => ({ ...items[0], id: `other-${index}` }));
  vi.spyOn(enterpriseApi, 'listHrEmployeeTags').mockImplementation(async query => ({
    items: query?.page === 1 ? others : items,
    total: 204,
  }));
  await edit('周远');
  await step('任职与薪资');
  // The label can appear only if the editor has read past the first page.
  await expect.element(page.getByRole('combobox', { name: '员工分类' })).toHaveTextContent('管理层');
  for (const title of ['联系人与经历', '银行与附件', '确认提交']) await step(title);
  await button('保存').click();
  await see('全部档案');
  expect(await enterpriseApi.getHrEmployeeArchive('employee-2')).toEqual(before);
});

test('a pay that can’t be read keeps its step open, so that it never erases the stored one', async () => {
  await open();
  await edit('周远');
  await step('任职与薪资');
  const pay = textbox('基本工资');
  await pay.fill('8500元/月');
  // Tries each way out of the step: to another step, to the archive and to the draft. Every one
  // must be refused with the text left as typed.
  for (const leaveStep of [() => step('银行与附件'), () => press('保存'), () => press('保存草稿')]) {
    await leaveStep();
    await see('基本工资（元/月）不是有效的数字');
    await expect.element(pay).toHaveValue('8500元/月');
  }
  await pay.fill('8501');
  await step('银行与附件');
  await press('保存');
  await see('全部档案');
  // Pay is stored as text, hence the quotes.
  expect((await enterpriseApi.getHrEmployeeArchive('employee-2')).archive).toMatchObject({ compensation: { baseSalary: '8501' } });
});

test('a reading that ends while the user types keeps what was typed; the draft waits for it, remembers its archive and is deleted once that is saved', async () => {
  await open();
  const answer = later<Awaited<ReturnType<typeof enterpriseApi.parseHrEmployeeArchiveDocument>>>();
  // The first reading fails at once; the next one stays open until the test resolves it, which
  // leaves time to type in between.
  vi.spyOn(enterpriseApi, 'parseHrEmployeeArchiveDocument').mockRejectedValueOnce(new Error('图片模糊')).mockReturnValue(answer.promise);
  await edit('沈若溪');
  choose(identityCard);
  await page.getByRole('group', { name: '身份证正面' }).getByRole('button').click();
  await see('图片模糊');
  await button('重新解析').click();
  // Saving is blocked as long as the reading is under way.
  await expect.element(button('保存')).toBeDisabled();
  await textbox('真实姓名').fill('沈若希');
  // Answers with a wrong name and an ethnicity. The name was typed meanwhile and must stay, while
  // the untouched ethnicity is filled in.
  answer.resolve({ result: { base: { realName: '误读', ethnicity: '畲族' } } });
  await see('解析成功，已回填资料');
  await expect.element(textbox('真实姓名')).toHaveValue('沈若希');
  await expect.element(textbox('民族')).toHaveValue('畲族');
  await press('保存草稿');
  // Looks only at drafts that belong to an archive, so that drafts of new employees do not disturb
  // the comparison.
  const draftsOfArchive = async () => (await enterpriseApi.listHrEmployeeArchiveDrafts()).drafts.filter(draft => draft.archiveId);
  await expect.poll(draftsOfArchive).toMatchObject([{ archiveId: 'employee-3', realNameSnapshot: '沈若希' }]);
  await press('保存');
  await expect.element(row('沈若希')).toBeVisible();
  expect(await draftsOfArchive()).toEqual([]);
});

// The focus has to land on the missing date itself, not just on its step.
test('saving an employee who has left without a date leads to the date', async () => {
  await open();
  await edit('顾清扬');
  await step('任职与薪资');
  await page.getByRole('combobox', { name: '在职状态' }).click();
  await page.getByRole('option', { name: '离职' }).click();
  await press('保存');
  await see('请补全必填信息后提交');
  await expect.element(page.getByRole('combobox', { name: '离职时间' })).toHaveFocus();
});

test('taking over a department asks first; categories are chosen with the keyboard', async () => {
  await open();
  await edit('顾清扬');
  await step('任职与薪资');
  await page.getByRole('combobox', { name: '员工分类' }).click();
  await textbox('搜索可选员工分类').fill('门店');
  // The arrow moves to the one match, Enter picks it, and Escape closes the list so that it does
  // not cover the next field.
  await userEvent.keyboard('{ArrowDown}{Enter}{Escape}');
  await page.getByRole('combobox', { name: '负责部门（选填）' }).click();
  await page.getByText('总经办', { exact: true }).click();
  await userEvent.keyboard('{Escape}');
  await button('保存').click();
  await see('以下部门已有负责人：总经办（林晓）。确认后将替换为当前员工。');
  await button('确认替换并保存').click();
  // Text content joins the two category chips without a gap, so this finds the former and the new
  // one side by side.
  await expect.element(row('顾清扬')).toHaveTextContent('总部职员一线员工');
});

test('without departments none is shown, and a leader conflict is still reported', async () => {
  // The switch has to be set before the application is rendered.
  vi.stubEnv('VITE_HR_FEATURES_OFF', 'department');
  await open();
  const { archive } = await enterpriseApi.getHrEmployeeArchive('employee-6');
  // Gives the employee a department that already has a leader, though the form shows no field for
  // it. Saving must still report the conflict.
  archive.employment.managedDepartmentIds = ['dept-4'];
  vi.spyOn(enterpriseApi, 'getHrEmployeeArchive').mockResolvedValue({ archive });
  const hasNoDepartments = () =>
    expect(page.getByRole('region', { name: '员工档案' }).element().textContent).not.toMatch(/部门|产品研发部/);
  // Waits for the rows first, since an empty page would pass the check without proving anything.
  await expect.element(row('蒋一诺')).toBeVisible();
  hasNoDepartments();
  await edit('蒋一诺');
  await step('任职与薪资');
  await expect.element(page.getByRole('combobox', { name: '直属上级（选填）' })).toHaveValue('许文博 · QL0004');
  hasNoDepartments();
  await button('保存').click();
  await see('所选负责部门已有负责人');
});

test('to-dos are counted and ignored, categories made and deleted', async () => {
  await open();
  await button('员工待办 · 3').click();
  await row('彭丽').getByRole('button', { name: '忽略' }).click();
  await button('确认忽略').click();
  await see('共有 2 条待处理事项');
  await button('返回档案管理').click();
  await page.getByRole('tab', { name: '员工分类' }).click();
  await button('新增分类').click();
  await textbox('分类名称').fill(' 兼职 ');
  // One above the limit, so the stored sort value must come out as 999999.
  await page.getByLabelText('排序值').fill('1000000');
  await button('保存').click();
  // The cells run together: 未填写 for the description, 0 linked employees and 999999 as sort value.
  await expect.element(row('兼职')).toHaveTextContent('未填写0999999');
  await row('兼职').getByRole('button', { name: '删除' }).click();
  await button('确认删除').click();
  await expect.element(row('兼职')).not.toBeInTheDocument();
});

test('a member sees only the granted modules', async () => {
  const refused = await open('member');
  await see('当前暂无人事管理权限');
  // The first page must go before the owner signs in to grant the menus.
  refused.unmount();
  await signInAs('owner');
  await enterpriseApi.saveHrApplicationMember({
    userId: refused.session.user.id,
    displayName: '',
    menuKeys: ['performance', 'archive-entry'],
  });
  await open('member');
  await see('快速建档');
  const names = (role: 'button' | 'tab', within = page.getByRole('navigation')) =>
    within
      .getByRole(role)
      .elements()
      .map(item => item.textContent);
  // The order is that of the module, not the one in which the menus were granted above.
  expect(names('button')).toEqual(['录档案', '绩效管理']);
  await button('进入完整档案编辑').click();
  // This member has no list of archives to return to, so leaving the editor leads back to the
  // intake.
  await button('返回档案管理').click();
  await see('快速建档');
  await button('绩效管理').click();
  await eventually(() => expect(names('tab', page.getByRole('tablist', { name: '绩效管理功能' }))).toEqual(['考核周期', '考核结果']));
});

test('age and service count whole years and months', () => {
  // The age changes on the birthday itself: 28 on the day before, 29 on the day. A missing birth
  // date gives an empty text.
  expect([ageText('1996-03-12', '2025-03-11'), ageText('1996-03-12', '2025-03-12'), ageText('')]).toEqual(['28 岁', '29 岁', '']);
  // Measured on 2025-03-12: two years and two months, exactly one year without a month part,
  // eleven days as less than a month, and a start in the future as an empty text.
  const lengths = ['2023-01-12', '2024-03-12', '2025-03-01', '2025-04-01'].map(day => serviceLengthText(day, '2025-03-12'));
  expect(lengths).toEqual(['2 年 2 个月', '1 年', '不足 1 个月', '']);
});

// Covers an identity number ending in X, an unbroken card number and one in groups of four. The
// 13-digit number after them must stay readable.
test('identity and bank numbers stay out of diagnostics', () => {
  expect(redactDiagnosticText('33990019960312002X 6222021202001234567，6222 0212 0200 1234 at 1735689600000')).toBe(
    '[number] [number]，[number] at 1735689600000',
  );
});

test('a submission after a draft save without a response leaves no draft behind', async () => {
  await open();
  // Remembers the drafts from before, so that the end can demand exactly the same list.
  const { drafts } = await enterpriseApi.listHrEmployeeArchiveDrafts();
  await button('录档案').click();
  await textbox('姓名').fill('白露');
  // Enter in the name field moves on to the employee number, where the rest of the keys must
  // arrive.
  await userEvent.keyboard('{Enter}QL0101');
  await expect.element(textbox('工号')).toHaveValue('QL0101');
  await page.getByRole('combobox', { name: '入职日期' }).click();
  await button('确认').click();
  await press('创建员工档案');
  await step('确认提交');
  // The draft may exist although the page never learned its id. Submitting must clear it away all
  // the same.
  loseAnswer(enterpriseApi, 'createHrEmployeeArchiveDraft');
  await press('保存草稿');
  await see(mayBeSaved);
  await press('提交员工档案');
  await sendAnyway();
  await expect.element(row('白露')).toBeVisible();
  expect(await enterpriseApi.listHrEmployeeArchiveDrafts()).toEqual({ drafts });
});

test('a submission that ends late leaves the module that the user has opened meanwhile, with what is typed there', async () => {
  await open();
  await button('录档案').click();
  await textbox('姓名').fill('谷雨');
  await textbox('工号').fill('QL0102');
  await page.getByRole('combobox', { name: '入职日期' }).click();
  await button('确认').click();
  await press('创建员工档案');
  await step('确认提交');
  // Keeps the answer to the submission waiting, so the user can move to another module and type
  // there first.
  const answer = holdBack(enterpriseApi, 'createHrEmployeeArchive');
  await press('提交员工档案');
  await button('薪资管理').click();
  await button('新建公式').click();
  await textbox('公式名称').fill('门店提成');
  answer.resolve();
  // Asks the API, because the submission ends out of sight behind the other module.
  const isStored = async () => (await enterpriseApi.listHrEmployeeArchives({ keyword: '谷雨', page: 1, pageSize: 1 })).total === 1;
  await expect.poll(isStored).toBe(true);
  // The entry starts over behind the other module once the save has ended.
  await expect.poll(() => document.body.textContent).toContain('快速建档');
  await expect.element(textbox('公式名称')).toHaveValue('门店提成');
});

test('an archive that is saved late leaves the one that the user has opened meanwhile, with what is typed there', async () => {
  const nativePlaceOf = async (id: string) => (await enterpriseApi.getHrEmployeeArchive(id)).archive.base.nativePlace;
  await open();
  await edit('许文博');
  await textbox('籍贯').fill('浙江绍兴');
  // The first save is held while its editor is left and a second archive is opened. Its late end
  // must not send the user back to the list.
  const answer = holdBack(enterpriseApi, 'updateHrEmployeeArchive');
  await press('保存');
  await button('返回档案管理').click();
  await button('放弃修改').click();
  await edit('陆建明');
  await textbox('籍贯').fill('江苏苏州');
  answer.resolve();
  // The abandoned editor's save still takes effect; employee-4 is 许文博 and employee-8 is 陆建明.
  await expect.poll(() => nativePlaceOf('employee-4')).toBe('浙江绍兴');
  await expect.element(textbox('籍贯')).toHaveValue('江苏苏州');
  await press('保存');
  await see('全部档案');
  expect(await nativePlaceOf('employee-8')).toBe('江苏苏州');
});

// Goes through three cases: changes to different fields merge silently, a newer draft raises a
// question, and a submission asks only about the field that both sides changed.
test('two people edit one archive or one draft, and a draft never undoes newer changes of its archive', async () => {
  const id = 'employee-7';
  const archiveNow = async () => (await enterpriseApi.getHrEmployeeArchive(id)).archive;
  const colleagueSaves = (change: Partial<Awaited<ReturnType<typeof archiveNow>>['base']>) =>
    meanwhile(async () => {
      // Reads the archive right before writing it back, so the colleague changes nothing but the
      // given fields.
      const archive = await archiveNow();
      await enterpriseApi.updateHrEmployeeArchive(id, { ...archive, base: { ...archive.base, ...change } });
    });
  const question = page.getByRole('dialog', { name: '其他人刚刚也做了修改' });
  // No page is open yet, so the test signs in first to be able to read the name.
  const { realName = '' } = (await signInAs().then(archiveNow)).base;

  const editor = await open();
  await edit(realName);
  await textbox('籍贯').fill('浙江杭州');
  await colleagueSaves({ mobile: '13911112222' });
  await press('保存');
  await expect.element(row(realName)).toHaveTextContent('13911112222');
  expect((await archiveNow()).base).toMatchObject({ nativePlace: '浙江杭州', mobile: '13911112222' });

  await edit(realName);
  await textbox('籍贯').fill('浙江绍兴');
  await textbox('民族').fill('畲族');
  await press('保存草稿');
  const draftOfArchive = async () => (await enterpriseApi.listHrEmployeeArchiveDrafts()).drafts.find(({ archiveId }) => archiveId === id)!;
  await expect.poll(draftOfArchive).toBeDefined();
  editor.unmount();
  // The draft was made from the older archive. The native place now conflicts with it, while the
  // new mobile number does not.
  await colleagueSaves({ nativePlace: '浙江宁波', mobile: '13933334444' });

  await open();
  await button('录档案').click();
  await button('进入完整档案编辑').click();
  await button('草稿箱').click();
  await row(realName).getByRole('button', { name: '继续填写' }).click();
  await expect.element(textbox('籍贯')).toHaveValue('浙江绍兴');
  const draft = await draftOfArchive();
  const payload = cloneArchivePayload({ ...draft.formPayload, bankAccount: { bankName: '农业银行' } });
  // Only the bank name differs from the stored draft; the archive state that the draft was based
  // on is passed on unchanged.
  await meanwhile(() =>
    prepared(enterpriseApi).updateHrEmployeeArchiveDraft(draft.id, { ...draft, payload, archivePayload: draft.archivePayload }),
  );
  await press('保存草稿');
  await expect.element(question).toHaveTextContent('对方修改了开户银行');
  await question.getByRole('button', { name: '保存' }).click();
  await expect.element(question).not.toBeInTheDocument();
  // Everything is saved, so the page can be left without a question.
  await eventually(() => expect(window.dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(true));
  await step('确认提交');
  await press('提交员工档案');
  // Takes the colleague's native place. The ethnicity from the draft and the colleague's mobile
  // number must both survive that choice.
  await question.getByRole('radio', { name: '对方的：浙江宁波' }).click();
  await question.getByRole('button', { name: '保存' }).click();
  await expect.element(row(realName)).toHaveTextContent('13933334444');
  expect(await archiveNow()).toMatchObject({
    base: { nativePlace: '浙江宁波', ethnicity: '畲族', mobile: '13933334444' },
    bankAccount: { bankName: '农业银行' },
  });
});

test('a contact that a colleague adds while the archive is being sent stays beside the user’s', async () => {
  const id = 'employee-7';
  const archiveNow = async () => (await enterpriseApi.getHrEmployeeArchive(id)).archive;
  await signInAs();
  const before = await archiveNow();
  await open();
  await edit(before.base.realName ?? '');
  await step('联系人与经历');
  await button('新增紧急联系人').click();
  await textbox('联系人姓名').last().fill('周晓');
  // Taken before the spy is set, so the colleague's write and the forwarded one do not count among
  // the calls checked below.
  const update = enterpriseApi.updateHrEmployeeArchive;
  // Lets the colleague write after the page has sent its archive but before it is stored, so the
  // page's data is already outdated on arrival.
  const sent = vi.spyOn(enterpriseApi, 'updateHrEmployeeArchive').mockImplementationOnce(async (...own) => {
    await meanwhile(async () => {
      const archive = await archiveNow();
      await update(id, {
        ...archive,
        emergencyContacts: [...archive.emergencyContacts, { name: '林川' }],
        contracts: [{ contractCompany: '青岚茶业' }],
      });
    });
    return update(...own);
  });
  await press('保存');
  // The first call fails on the newer archive, and the second carries the merged one.
  await expect.poll(() => sent.mock.calls.length).toBe(2);
  const names = async () => (await archiveNow()).emergencyContacts.map(({ name }) => name);
  await expect.poll(names).toEqual(expect.arrayContaining(['林川', '周晓']));
  // Exactly two more than before: neither contact is lost, and the repeated call adds none twice.
  expect(await names()).toHaveLength(before.emergencyContacts.length + 2);
  expect((await archiveNow()).contracts).toMatchObject([{ contractCompany: '青岚茶业' }]);
});
