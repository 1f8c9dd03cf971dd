/*
 * Drives the legal app as a user would, through roles and labels in a browser page, and then
 * checks the stored records through the same API the app uses. Failures, lost responses and
 * changes by colleagues are staged by replacing single API methods. The tests search for records
 * that must already exist, such as the contract 明前龙井年度 and the case 1024. The helpers below open
 * the app, choose a menu, find buttons and paste files.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { authApi, type EnterpriseSession, enterpriseApi, setAuthToken } from '../../api';
import { failOnce, mayBeSaved, sendAnyway } from '../../testing/network';
import { prepared } from '../../testing/prepared';
import { eventually, page, render, userEvent } from '../../testing/render';
import { EnterpriseArchiveApp } from '../archive/EnterpriseArchiveApp';
import { LegalComplianceApp } from './LegalComplianceApp';

let session: EnterpriseSession;
// The token comes first, because reading the session needs a signed-in user. The width matters as
// well: the app hides its navigation below 760, and several tests click in it.
beforeEach(async () => {
  setAuthToken('development-sign-in');
  session = await authApi.getMe();
  await page.viewport(1500, 900);
});
// The spies sit on the shared API object, so one left behind would change the tests that follow.
afterEach(() => vi.restoreAllMocks());

const open = () => render(<LegalComplianceApp appName="法务合规" session={session} />);
/**
 * Searches inside the navigation, since a menu name can also occur on the page itself.
 */
const go = (menu: string) => page.getByRole('navigation').getByRole('button', { name: menu }).click();
/**
 * Matches part of a name unless exact is set. So '编辑' is enough for a longer label, but '添加' would
 * also find 添加企业.
 */
const button = (name: string | RegExp, exact = false) => page.getByRole('button', { name, exact });
/**
 * Hands files over as a paste on the body, which needs no file picker. The form must be on screen
 * by then, so the tests first wait for its 选择文件 button.
 */
const paste = (...files: File[]) => {
  const clipboardData = new DataTransfer();
  for (const file of files) clipboardData.items.add(file);
  document.body.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
};

test('a contract is read from a document, booked once although a response was lost, changed and deleted', async () => {
  const [{ fileUrl }] = (await enterpriseApi.listLegalContracts({ keyword: '明前龙井年度' })).data;
  // Hides the global document within this test; the paste helper still uses the global one.
  const document = new File([await (await fetch(fileUrl)).blob()], '采购合同.docx');
  // Keeps the genuine method, so that the spy can really store the contract.
  const create = enterpriseApi.createLegalContract;
  // The contract is stored first and the answer is lost afterwards, which the app cannot tell from
  // a request that never arrived. Just the first call behaves this way.
  vi.spyOn(enterpriseApi, 'createLegalContract').mockImplementationOnce(async (...sent) => {
    await create(...sent);
    throw new TypeError('Failed to fetch');
  });
  open();
  await button('AI 识别上传').click();
  await expect.element(button(/选择文件/)).toBeVisible();
  paste(document);
  await button('开始 AI 识别').click();
  const name = page.getByRole('textbox', { name: '合同名称' });
  await expect.element(name).toHaveValue('明前龙井年度采购合同');
  await name.fill('秋茶补充合同');
  const store = button('确认保存 1 条');
  await store.click();
  // The app must say that the contract may have been saved, and must keep the form with what the
  // user typed.
  await expect.element(page.getByRole('alert')).toHaveTextContent(mayBeSaved);
  await expect.element(name).toHaveValue('秋茶补充合同');
  // The name is changed before the second attempt, so that the repeated request differs from the
  // first.
  await name.fill('秋茶补充采购合同');
  await store.click();
  await sendAnyway();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();

  await page.getByRole('searchbox').fill('秋茶补充');
  await button('搜索', true).click();
  // Proves the single booking. Both 秋茶补充合同 and 秋茶补充采购合同 contain the search words, so a second
  // record would show a second button.
  await eventually(() => expect(button('查看').elements()).toHaveLength(1));
  await button('变更合同状态：秋茶补充采购合同').click();
  await page.getByRole('menuitem', { name: '审核中' }).click();
  await expect.element(page.getByRole('cell', { name: '审核中' })).toBeVisible();

  await button('编辑').click();
  await page.getByRole('textbox', { name: '合同金额' }).fill('1200.5');
  // The first Escape asks because of the unsaved amount. The second one closes just that question,
  // and the form must still be there for saving.
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText('填写的内容还没有保存，离开后会丢失。')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText('填写的内容还没有保存，离开后会丢失。')).not.toBeInTheDocument();
  await button('保存合同').click();
  await expect.element(page.getByRole('cell', { name: '¥1,200.50' })).toBeVisible();
  const [record] = (await enterpriseApi.listLegalContracts({ keyword: '秋茶补充' })).data;
  // The test typed neither of the last two: the expiry date comes from reading the document, the
  // owner from the signed-in user.
  expect(record).toMatchObject({ status: 'REVIEWING', expiresAt: '2027-05-31', ownerName: session.user.displayName });

  await button('删除').click();
  const question = page.getByRole('dialog');
  await expect.element(question).toHaveTextContent('确认删除合同“秋茶补充采购合同”吗？');
  // A failed deletion must leave the question open with its error, so that the same button can be
  // pressed again.
  failOnce(enterpriseApi, 'deleteLegalContract');
  await question.getByRole('button', { name: '确认删除' }).click();
  await expect.element(question.getByRole('alert')).toBeVisible();
  await question.getByRole('button', { name: '确认删除' }).click();
  await expect.element(page.getByText('暂无合同记录')).toBeVisible();
});

test('a status that a colleague has changed meanwhile is replaced only after a question', async () => {
  open();
  await go('诉讼台账');
  // Read before the app changes anything, so that it can serve as the base of the colleague's
  // update.
  const [litigation] = (await enterpriseApi.listLegalLitigations({ keyword: '1024' })).data;
  const row = page.getByRole('row', { name: litigation.caseNumber });
  const choose = async (status: string) => {
    await row.getByRole('button', { name: /变更案件状态/ }).click();
    await page.getByRole('menuitem', { name: status }).click();
  };
  const read = enterpriseApi.getLegalLitigation;
  // Slips the colleague's change in at the moment the app reads the record. The row still shows
  // the old status while the answer already says 已结案, and that difference must raise the question.
  vi.spyOn(enterpriseApi, 'getLegalLitigation').mockImplementationOnce(async id => {
    await prepared(enterpriseApi).updateLegalLitigation(id, { ...litigation, status: '已结案' });
    return read(id);
  });
  await choose('执行中');
  const question = page.getByRole('dialog');
  await expect.element(question).toHaveTextContent('对方的：已结案');
  // Going back must write nothing: both the row and the stored record keep the colleague's status.
  await question.getByRole('button', { name: '返回修改' }).click();
  await expect.element(row).toHaveTextContent('已结案');
  expect((await enterpriseApi.getLegalLitigation(litigation.id)).record.status).toBe('已结案');

  // The row now shows the current status and the spy is used up, so the same choice goes through
  // without a question.
  await choose('执行中');
  await expect.element(row).toHaveTextContent('执行中');
  await expect.element(question).not.toBeInTheDocument();
});

test('the reminder finds contracts on every page of the results', async () => {
  const list = enterpriseApi.listLegalContracts;
  // Forces two records per page. Three are expected, so an app that read just the first page would
  // miss at least one.
  vi.spyOn(enterpriseApi, 'listLegalContracts').mockImplementation(query => list({ ...query, pageSize: 2 }));
  open();
  await page.getByRole('tab', { name: '30 天内到期' }).click();
  // An archived and a terminated contract have ended too, but nothing is left to do about them.
  const names = () =>
    page
      .getByRole('row')
      .elements()
      .slice(1)
      .map(row => row.querySelector('button')?.textContent);
  // Waits until the rows have arrived and compares their order too. The names are taken from the
  // first button of each row, after the heading row is left out.
  await eventually(() => expect(names()).toEqual(['茶饮设备维保合同', '西湖店房屋租赁合同', '茶叶礼盒包装采购合同']));
});

test('of several recognised cases, those before the faulty one are stored, and only once', async () => {
  open();
  await go('诉讼台账');
  await button('AI 识别上传').click();
  await expect.element(button(/选择文件/)).toBeVisible();
  // Makes the text of a case file. The second file gets an empty line in place of the defendant,
  // which makes it the faulty one.
  const text = (number: number, defendant: string) => `(2026)浙0106民初${number}号\n原告：青岚茶业\n${defendant}`;
  paste(
    new File([text(9001, '被告：甲商行')], '一.txt', { type: 'text/plain' }),
    new File([text(9002, '')], '二.txt', { type: 'text/plain' }),
  );
  await button('开始 AI 识别').click();
  // The added third draft is deleted again, which checks that the number on the save button
  // follows the list.
  await button('新增一条').click();
  await expect.element(button('确认保存 3 条')).toBeVisible();
  await button('删除第 3 条').click();
  // The first case is stored before the second is refused. The button then offers one record
  // instead of two, so the stored case is not sent again.
  await button('确认保存 2 条').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('第 2 条案件请补全案件编号、原告和被告');
  await page.getByRole('textbox', { name: '被告' }).fill('乙商行');
  await button('确认保存 1 条').click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  const { data } = await enterpriseApi.listLegalLitigations({ keyword: '民初900' });
  // Both numbers contain 民初900, so a case stored twice would appear here as a third entry. Each
  // case must also carry its own file and not the other's.
  expect(data.map(({ caseNumber, attachments }) => [caseNumber, attachments.map(file => file.name)])).toEqual([
    ['(2026)浙0106民初9002号', ['二.txt']],
    ['(2026)浙0106民初9001号', ['一.txt']],
  ]);
});

test('a contract of which one party was found can be reviewed', async () => {
  // Just 乙方 is found, so the form has to offer an empty 甲方 for the user to fill in.
  vi.spyOn(enterpriseApi, 'identifyLegalContractParties').mockResolvedValue({ parties: [{ label: '乙方', name: '梅家坞合作社' }] });
  const [{ fileUrl }] = (await enterpriseApi.listLegalContracts({ keyword: '明前龙井年度' })).data;
  // The extension in capitals checks that the file type is compared without regard to case.
  const document = new File([await (await fetch(fileUrl)).blob()], '合同.DOCX');
  open();
  await go('AI 审合同');
  const choose = async (file: File) => {
    // Clicking a file input would open a dialog of the system that the test cannot operate. The
    // replaced click puts the file into the input and reports the change itself.
    const input = vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementationOnce(function (this: HTMLInputElement) {
      const files = new DataTransfer();
      files.items.add(file);
      this.files = files.files;
      this.dispatchEvent(new Event('change'));
    });
    await button('上传文件').click();
    // Takes the spy off at once, so that later clicks on inputs work as usual.
    input.mockRestore();
  };
  await choose(new File(['x'], '合同.doc'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('AI 审合同仅支持 DOCX 或 PDF 文件，请重新选择');
  await choose(document);
  await page.getByRole('textbox', { name: '甲方' }).fill('青岚茶业');
  // The recognised 乙方 stands first and the added 甲方 second, so the last button makes 甲方 our side.
  // The line checked below names it as ours.
  await button('设为我方').last().click();
  await button('开始 AI 审核').click();
  await expect.element(page.getByText('我方为甲方（青岚茶业）；对方为乙方（梅家坞合作社） · 全面审查')).toBeVisible();
  await expect.element(page.getByRole('region', { name: '高风险' })).toHaveTextContent('验收标准');
  await button('审查新合同').click();
  await expect.element(button('上传文件')).toBeVisible();
});

test('a member without any legal menu sees no page', async () => {
  // The member may open the app but has no menu in it, which must lead to the refusal and not to
  // an empty navigation.
  vi.spyOn(enterpriseApi, 'getLegalComplianceAccess').mockResolvedValue({ access: { allowed: true, manageable: false, menuKeys: [] } });
  open();
  await expect.element(page.getByText('暂未开通法务菜单')).toBeVisible();
  expect(page.getByRole('navigation').elements()).toHaveLength(0);
});

test('rights that could not be read are not told as missing, and can be read again', async () => {
  // One failed request must show a loading error with a way to retry. The refusal would wrongly
  // tell the member that the rights are missing.
  failOnce(enterpriseApi, 'getLegalComplianceAccess');
  open();
  await expect.element(page.getByText('法务合规加载失败')).toBeVisible();
  expect(page.getByRole('navigation').elements()).toHaveLength(0);
  await button('重新加载').click();
  await expect.element(page.getByRole('heading', { name: '合同台账' })).toBeVisible();
});

test('enterprises added to or removed from the archive are so here at once, and the records of a removed one get another', async () => {
  // Enterprise and contract are created before rendering, so both apps already know them when they
  // load.
  const { subject } = await prepared(enterpriseApi).createArchiveSubject({ name: '德清分公司' });
  const fields = {
    archiveSubjectId: subject.id,
    contractName: '分公司租赁合同',
    counterparty: '德清茶厂',
    fileUrl: '/a.pdf',
    fileName: 'a.pdf',
  };
  const { record } = await prepared(enterpriseApi).createLegalContract(fields);
  // Leaves room for the two sections of 900 each, one above the other.
  await page.viewport(1500, 1800);
  render(
    ['法务合规', '企业档案'].map(name => (
      <section key={name} aria-label={name} style={{ height: 900 }}>
        {name === '法务合规' ? <LegalComplianceApp appName={name} session={session} /> : <EnterpriseArchiveApp session={session} />}
      </section>
    )),
  );
  const legal = page.getByRole('region', { name: '法务合规', exact: true });
  const archive = page.getByRole('region', { name: '企业档案', exact: true });
  await archive.getByRole('button', { name: '添加企业' }).click();
  await page.getByRole('textbox', { name: '企业名称' }).fill('安吉分公司');
  await button('添加', true).click();
  // Opened right after the other app added the enterprise and without a reload, so the option is
  // there only if the change has reached this app.
  await legal.getByRole('combobox', { name: '企业主体' }).click();
  await page.getByRole('option', { name: '安吉分公司' }).click();
  await expect.element(legal.getByText('暂无合同记录')).toBeVisible();
  // Goes back to all enterprises. With the filter still on 安吉分公司, the contract of the removed
  // enterprise would not be listed below.
  await legal.getByRole('combobox', { name: '企业主体' }).click();
  await page.getByRole('option', { name: '全部主体' }).click();

  await archive.getByRole('option', { name: '德清分公司' }).click();
  await button('移除企业').click();
  await expect.element(page.getByRole('dialog')).toHaveTextContent('法务合规中属于它的合同、产权和案件会保留，但需要重新选择企业主体。');
  await button('确认移除').click();
  await expect.element(archive.getByRole('option', { name: '德清分公司' })).not.toBeInTheDocument();
  // The contract has outlived its enterprise and can still be edited to get another one.
  await legal.getByRole('row', { name: '分公司租赁合同' }).getByRole('button', { name: '编辑' }).click();
  await page.getByRole('dialog').getByRole('combobox', { name: '企业主体' }).click();
  await page.getByRole('option', { name: '安吉分公司' }).click();
  await button('保存合同').click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  // Reads the stored record, because a closed dialog alone does not prove which enterprise was
  // saved.
  const [stored] = (await enterpriseApi.listLegalContracts({ keyword: record.contractName })).data;
  expect(stored.archiveSubjectName).toBe('安吉分公司');
});
