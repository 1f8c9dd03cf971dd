/*
 * Drives the whole recruitment area through its user interface: jobs, résumés, candidates,
 * interviews, offers, mailboxes and templates. A test signs in, opens a tab by its visible name,
 * works with buttons and fields as a user would, and then checks the screen or asks the API what
 * was stored. Failures, lost answers and slow requests are produced by replacing single methods of
 * enterpriseApi, and this has to happen before the click that calls them. The last cases check the
 * conversion of interview times on its own.
 */
import { strToU8, zipSync } from 'fflate';
import { expect, onTestFinished, test, vi } from 'vitest';
import { enterpriseApi, uploadResumeFile } from '../../../api';
import { choose } from '../../../testing/files';
import { failOnce, loseAnswer, mayBeSaved, maybeOnlyOnce, sendAnyway } from '../../../testing/network';
import { prepared } from '../../../testing/prepared';
import { eventually, later, page, row, see, userEvent } from '../../../testing/render';
import { meanwhile, renderSignedIn, type Somebody, signInAs } from '../../../testing/signedIn';
import HumanResources from '../human-resources.application';
import { normaliseInterviewTime } from './progress/interviewDialogs';

/**
 * The exact match matters, because the label 通过 is also part of 筛选通过 and 确认通过.
 */
const within = (scope: Pick<typeof page, 'getByRole'>, name: string) => scope.getByRole('button', { name, exact: true });
const button = (name: string) => within(page, name);
const card = (name: string) => page.getByRole('article', { name });
const textbox = (name: string) => page.getByRole('textbox', { name });
const tab = (name: string) => page.getByRole('tab', { name }).click();
const dialog = page.getByRole('dialog');

/**
 * The session has to be rendered first; the recruitment menu then leads to the tabs, of which one
 * is chosen by name.
 */
async function open(name: string, as?: Somebody) {
  await renderSignedIn(session => <HumanResources session={session} />, { as });
  await button('招聘管理').click();
  await tab(name);
}

/** Uses the keyboard, since a toast may cover the button. */
async function press(target: ReturnType<typeof button>, keys = '{Enter}') {
  // A disabled button cannot take the focus, and the key press would then go elsewhere, so this
  // waits until the button is enabled.
  await expect.element(target).toBeEnabled();
  target.element().focus();
  await userEvent.keyboard(keys);
}

async function select(field: string, option: string) {
  await page.getByRole('combobox', { name: field }).click();
  await page.getByRole('option', { name: option }).click();
}

/**
 * If this name were ever inserted as markup, the broken image would set the page title to 1. The
 * long test below looks for both the image and the title.
 */
const hostileName = '<img src=x onerror="document.title=1">';

/** A résumé with embedded HTML, a script link and a style that tries to reach the application. */
function hostileResume(): File {
  const office = 'http://schemas.openxmlformats.org';
  // Builds one entry of a relationship part; the optional last argument carries extra attributes,
  // here the external target mode of the links.
  const relation = (id: string, type: string, target: string, more = '') =>
    `<Relationship Id="${id}" Type="${office}/officeDocument/2006/relationships/${type}" Target="${target}" ${more}/>`;
  const relations = (...all: string[]) => `<Relationships xmlns="${office}/package/2006/relationships">${all.join('')}</Relationships>`;
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const link = (id: string, text: string) => `<w:p><w:hyperlink r:id="${id}">${run(text)}</w:hyperlink></w:p>`;
  const spaces = `xmlns:w="${office}/wordprocessingml/2006/main" xmlns:r="${office}/officeDocument/2006/relationships"`;
  // The text supplies a name and an address to parse, followed by one link to a script, one to a
  // web page and an embedded HTML chunk. The ids refer to the relationships declared below.
  const body = `<w:p>${run('姓名：白露')}</w:p><w:p>${run('bailu@example.com')}</w:p>${link('bad', '作品集')}${link('good', '个人主页')}<w:altChunk r:id="chunk"/>`;
  // The style id closes a selector early and adds a rule that hides buttons. If it reached the
  // application's own styles, the later clicks of the test would find no visible button.
  const files = {
    '_rels/.rels': relations(relation('main', 'officeDocument', 'word/document.xml')),
    'word/document.xml': `<w:document ${spaces}><w:body>${body}</w:body></w:document>`,
    'word/_rels/document.xml.rels': relations(
      relation('bad', 'hyperlink', 'javascript:document.title=1', 'TargetMode="External"'),
      relation('good', 'hyperlink', 'https://example.com/', 'TargetMode="External"'),
      relation('chunk', 'aFChunk', 'chunk.html'),
      relation('styles', 'styles', 'styles.xml'),
    ),
    'word/chunk.html': '<script>parent.document.title=1</script>',
    'word/styles.xml': `<w:styles ${spaces}><w:style w:type="paragraph" w:styleId="x{}button{display:none!important}y"><w:rPr><w:b/></w:rPr></w:style></w:styles>`,
  };
  // A .docx file is a zip archive of XML parts, so the texts are encoded to bytes and zipped under
  // their path names.
  return new File([zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)]))).slice()], '白露.docx');
}

test('a job is written with the AI, published once and unpublished', async () => {
  await open('岗位管理');
  await button('发布岗位').click();
  await textbox('岗位名称').fill('评茶师');
  await button('AI 智能生成').click();
  // The message lists what is still missing, and the next steps fill in exactly these fields.
  await see('请先完善以下信息：工作地点、薪资范围、经验要求、最低学历');
  await textbox('工作地点').fill('杭州');
  await page.getByLabelText('最低薪资（K）').fill('8');
  await page.getByLabelText('最高薪资（K）').fill('12');
  await select('经验要求', '3-5 年');
  await select('最低学历', '大专');
  await page.getByRole('combobox', { name: '用人部门' }).click();
  await page.getByText('总经办', { exact: true }).click();
  // Gives the generation an older description to replace. The expected text contains the two
  // salaries entered above, 8 and 12, as 月薪 8-12K.
  await textbox('岗位描述').fill('旧的描述');
  await button('AI 智能生成').click();
  await button('确认生成').click();
  await eventually(() => expect((textbox('岗位描述').element() as HTMLTextAreaElement).value).toContain('月薪 8-12K'));
  // Closing is called off with 继续编辑, and publishing afterwards relies on all entries having
  // survived.
  await button('关闭').click();
  await button('继续编辑').click();
  // The first press ends in the notice that the job may have been saved, and the second goes on to
  // sendAnyway. The job must still exist only once.
  loseAnswer(enterpriseApi, 'createHrRecruitmentJob');
  await press(within(dialog, '发布岗位'));
  await see(mayBeSaved);
  await press(within(dialog, '发布岗位'));
  await sendAnyway();
  await expect.element(card('评茶师')).toHaveTextContent('总经办 · 招 1 人8-12K杭州长期招聘大专');
  await within(card('评茶师'), '下架').click();
  await button('确认下架').click();
  // The total would be higher if the two presses had each created a job.
  await see('共 3 个岗位');
});

test('a list that could not be read has no number of jobs', async () => {
  failOnce(enterpriseApi, 'listHrRecruitmentJobs');
  await open('岗位管理');
  await expect.element(button('重新加载')).toBeVisible();
  // The exact match rules out a number after the sentence, so a failed load is not passed off as
  // an empty list. After reloading, the anchored pattern demands the number.
  await expect.element(page.getByText('创建并管理当前团队的招聘岗位', { exact: true })).toBeVisible();
  await button('重新加载').click();
  await expect.element(page.getByText(/^创建并管理当前团队的招聘岗位 · 共 \d 个岗位$/)).toBeVisible();
});

test('with departments off a job is shown and saved without one, and keeps the one it had', async () => {
  // Set before the page is opened, so that the first render already sees the feature switched off;
  // the cleanup runs even when the test fails, which keeps the setting from later tests.
  vi.stubEnv('VITE_HR_FEATURES_OFF', 'department');
  onTestFinished(() => void vi.unstubAllEnvs());
  await open('岗位管理');
  await expect.element(card('门店店长')).not.toHaveTextContent('门店管理部');
  await within(card('门店店长'), '编辑').click();
  await textbox('工作地点').fill('杭州·西溪');
  // query() looks once without waiting. The location field has just been filled in, so the form is
  // certainly there and the missing department is no matter of timing.
  expect(page.getByRole('combobox', { name: '用人部门' }).query()).toBeNull();
  await press(button('保存修改'));
  await expect.element(card('门店店长')).toHaveTextContent('杭州·西溪');
  // The card no longer shows a department, so the stored job is read to prove that saving did not
  // erase it.
  expect((await enterpriseApi.getHrRecruitmentJob('job-shop')).job.hiringDepartmentName).toBe('门店管理部');
});

test('an untrusted résumé runs no script while its candidate goes through two interviews to one offer', async () => {
  await open('简历列表');
  await button('添加简历').click();
  // The file is chosen ahead of the click that asks for one; keep this order.
  choose(hostileResume());
  await page.getByText('选择或拖入简历文件').click();
  await select('应聘岗位（选填）', '茶饮研发工程师');
  loseAnswer(enterpriseApi, 'createHrRecruitmentCandidate');
  await button('上传并解析').click();
  await see(mayBeSaved);
  await button('上传并解析').click();
  await sendAnyway();
  await within(card('白露'), '查看简历').click();
  await expect.element(page.getByRole('link', { name: '个人主页' })).toHaveAttribute('target', '_blank');
  // The résumé is drawn in a shadow tree, which document.querySelector does not search, so the
  // check starts from the root of a text inside it. The text of the script link stays although its
  // address must be gone.
  const drawn = page.getByText('作品集').element().getRootNode() as ShadowRoot;
  expect(drawn.querySelectorAll('iframe, script, [href^="javascript"]')).toHaveLength(0);
  await button('关闭简历预览').click();

  await within(card('白露'), '编辑').click();
  await textbox('姓名').last().fill(hostileName);
  await button('保存').click();
  await within(card(hostileName), '筛选通过').click();
  await button('确认通过').click();
  await tab('招聘进展');
  await page.getByRole('button', { name: '茶饮研发工程师' }).click();
  // A distinctive piece of the new name is enough to find the row.
  await within(row('onerror'), '邀约').click();
  await page.getByRole('combobox', { name: '邀约时间' }).click();
  // The 15th of next month lies in the future on whatever day the test runs.
  await page.getByRole('button', { name: '下个月' }).click();
  await page.getByText('15', { exact: true }).first().click();
  await button('确认').click();
  await button('确认邀约').click();
  // The suggested title counts the rounds already there, so 2面 appears only once the first round
  // is stored. Waiting for the edit button at the end of each pass ensures that.
  for (const title of ['1面', '2面']) {
    await button('添加面试').click();
    await expect.element(textbox('面试标题')).toHaveValue(title);
    await page.getByRole('combobox', { name: '面试官' }).click();
    await dialog.getByText('许文博').first().click();
    await page.getByRole('button', { name: /^确[认定]/ }).click();
    await button('添加轮次').click();
    await expect.element(button(`编辑${title}`)).toBeVisible();
  }
  await button('通过').click();
  await button('确认通过').click();
  await tab('已面试通过');
  await button('发送 Offer').click();
  await expect.element(textbox('邮件正文编辑器')).toHaveTextContent(`${hostileName}，您好`);
  // The editor shows the name as plain text, so no image element may have come into being.
  expect(document.querySelector('img[src="x"]')).toBeNull();
  // Repeats the lost answer for the offer: two presses, and one mail expected further down.
  loseAnswer(enterpriseApi, 'sendHrRecruitmentOffer');
  await press(within(dialog, '发送 Offer'));
  await see(mayBeSaved);
  await press(within(dialog, '发送 Offer'));
  await sendAnyway();
  await see(maybeOnlyOnce);

  const [{ interviews }] = (await enterpriseApi.listHrRecruitmentProgress({ candidateStatus: 'offer_sent' })).items;
  // DOMParser builds a document that runs no scripts. Reading the srcdoc attribute removes one
  // level of escaping, so an &lt; that is still there belongs to the mail itself.
  const operatorPage = new DOMParser().parseFromString(await (await fetch('/operator')).text(), 'text/html');
  const mails = [...operatorPage.querySelectorAll('iframe[title="邮件正文"]')].map(frame => frame.getAttribute('srcdoc'));
  expect(mails).toHaveLength(1);
  // The mail quotes the second interview, not the first. Cutting the time at 16 characters drops
  // the seconds: "2025-03-05 01:30:00" becomes "2025-03-05 01:30".
  expect(mails[0]).toContain(
    `&lt;img src=x onerror="document.title=1"&gt;，您好：</p><p>感谢您参加 ${interviews[1].scheduledAt.slice(0, 16)}`,
  );
  expect(mails[0]).toContain('<b>茶饮研发工程师</b>');
  expect(document.title).not.toBe('1');
});

test('offer settings that failed to load are loaded again; the attachments of one choice are added together or not at all, five at most', async () => {
  await open('招聘进展');
  await tab('已面试通过');
  // Placed directly before the drawer opens, so that its first load of the templates is the one
  // that fails and the reload succeeds.
  failOnce(enterpriseApi, 'listHrOfferTemplates');
  await button('发送 Offer').click();
  await press(within(dialog, '重新加载'));
  await expect.element(textbox('邮件主题')).toBeEnabled();
  // Chooses files with the given names in one go and then presses the upload button, so one call
  // stands for one choice.
  const attach = (...names: string[]) => {
    choose(...names.map(name => new File(['内容'], `${name}.txt`)));
    return press(button('上传附件'));
  };
  await attach('甲', '乙');
  await see('附件上传成功');
  // Two attachments are there already; four more would make six, so the whole choice is refused
  // instead of being cut to three.
  await attach('一', '二', '三', '四');
  await see('邮件附件最多上传 5 个');
  // Taken before the spy replaces the method, so that the first of the next two files is really
  // permitted and only the second fails.
  const permit = enterpriseApi.createFileUploadCredential;
  vi.spyOn(enterpriseApi, 'createFileUploadCredential').mockImplementationOnce(permit).mockRejectedValueOnce(new Error('存储已满'));
  await attach('丙', '丁');
  await see('存储已满');
  await press(button('删除附件 甲.txt'));
  const send = vi.spyOn(enterpriseApi, 'sendHrRecruitmentOffer').mockRejectedValue(new Error('邮箱不可用'));
  await press(within(dialog, '发送 Offer'));
  await see('邮箱不可用');
  // For arrays toMatchObject compares the length too. After 甲 is deleted only 乙 may be left, which
  // proves that neither the four refused files nor 丙, whose partner failed, was kept.
  expect(send.mock.calls[0][1].attachments).toMatchObject([{ fileName: '乙.txt' }]);
});

test('a mailed PDF is previewed, added and screened', async () => {
  await open('邮箱简历');
  await within(card('傅明远'), '预览简历').click();
  const picture = page.getByRole('img', { name: '简历第 1 页' });
  // An image element is present before its picture has loaded; a natural width above zero shows
  // that the page was really drawn.
  await eventually(() => expect((picture.element() as HTMLImageElement).naturalWidth).toBeGreaterThan(0));
  // Two steps down reach the smallest size, where the button has to switch itself off.
  await button('缩小').click();
  await button('缩小').click();
  await expect.element(button('缩小')).toBeDisabled();
  await button('关闭简历预览').click();
  await within(card('傅明远'), '添加至简历列表').click();
  await button('确认添加').click();
  await see('已添加 1');
  await button('同步邮箱').click();
  await see('邮箱同步任务已启动');
  await tab('简历列表');
  await expect.element(card('傅明远')).toHaveTextContent('邮箱回传');
  await within(card('傅明远'), '筛选通过').click();
  await button('确认通过').click();
  await expect.element(card('傅明远')).toHaveTextContent('已通过');
});

test('reloading the list discards neither a rejection nor an opened résumé', async () => {
  await open('简历列表');
  // The real methods are kept under other names, because the replacements below still call them
  // once their promise is released.
  const {
    getHrRecruitmentCandidate: read,
    rejectHrRecruitmentCandidateScreening: reject,
    reparseHrRecruitmentCandidate: reparse,
  } = enterpriseApi;
  // Two gates set the order: the first releases the reparse, the second both the rejection and the
  // reading of the opened résumé.
  const [reparsing, rest] = [later(), later()];
  vi.spyOn(enterpriseApi, 'reparseHrRecruitmentCandidate').mockImplementation(id => reparsing.promise.then(() => reparse(id)));
  vi.spyOn(enterpriseApi, 'getHrRecruitmentCandidate').mockImplementation(id => rest.promise.then(() => read(id)));
  vi.spyOn(enterpriseApi, 'rejectHrRecruitmentCandidateScreening').mockImplementation(id => rest.promise.then(() => reject(id)));
  await within(card('秦朗'), '重新解析').click();
  await within(card('秦朗'), '查看进度').click();
  await within(card('温以宁'), '淘汰').click();
  await button('确认淘汰').click();
  // Watched only from here on, so the first load of the list does not count and a resolved call
  // must be a reload.
  const list = vi.spyOn(enterpriseApi, 'listHrRecruitmentCandidates');
  reparsing.resolve();
  await eventually(() => expect(list).toHaveResolved());
  // The list has been reloaded while the other two requests were still waiting. Both must now
  // finish as if nothing had happened: the question closes with its message, and the timeline
  // appears.
  rest.resolve();
  await see('候选人已淘汰');
  await expect.element(page.getByText('确认淘汰候选人')).not.toBeInTheDocument();
  await see('进度时间线');
});

test('a candidate whom two people edit keeps the changes of both', async () => {
  await open('简历列表');
  const [{ id, candidateName, email, jobId, source }] = (await enterpriseApi.listHrRecruitmentCandidates({ keyword: '秦朗' })).items;
  await within(card('秦朗'), '编辑').click();
  await textbox('邮箱').fill('qinlang@example.com');
  const phone = '13700000099';
  // Somebody else stores a phone number while the dialog is open with the older data. Saving the
  // dialog must send on the changed e-mail without putting the old phone number back.
  await meanwhile(() => enterpriseApi.updateHrRecruitmentCandidateProfile(id, { candidateName, email, phone, jobId, source }));
  await within(dialog, '保存').click();
  await expect.element(dialog).not.toBeInTheDocument();
  expect((await enterpriseApi.getHrRecruitmentCandidate(id)).candidate).toMatchObject({ email: 'qinlang@example.com', phone });
});

test('an old Word file gives the failure text and its download, also to a member who may only read', async () => {
  // The upload and the preparation below call the API before any page is rendered, so they need a
  // signed-in session of their own.
  await signInAs();
  // These four bytes are the whole file, too little for any document to be drawn, so the preview
  // has to show its failure text.
  const { fileUrl } = await uploadResumeFile(new File([Uint8Array.of(0xd0, 0xcf, 0x11, 0xe0)], '旧简历.doc'));
  await prepared(enterpriseApi).createHrRecruitmentCandidate({
    jobId: null,
    source: 'other',
    resumeFileName: '旧简历.doc',
    resumeFileUrl: fileUrl,
    resumeMimeType: '',
  });
  await enterpriseApi.saveHrApplicationMember({ userId: 'user-15', displayName: '', menuKeys: ['recruitment'] });
  await open('简历列表', 'member');
  // No name could be read from the file, so the card goes by its failure label. The commands that
  // change something are disabled, while viewing and downloading still work.
  for (const name of ['重新解析', '编辑', '筛选通过', '淘汰']) await expect.element(within(card('解析失败'), name)).toBeDisabled();
  await within(card('解析失败'), '查看简历').click();
  await see('Word 简历渲染失败');
  const saved: string[] = [];
  // Records the file name in place of a real download. It has to be a function expression, since
  // an arrow function would not receive the clicked link as this.
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    saved.push(this.download);
  });
  await press(button('下载原文件'));
  await eventually(() => expect(saved).toEqual(['旧简历.doc']));
});

test('a mailbox is tested and saved without its code; a template gets a variable', async () => {
  await open('招聘设置');
  await button('编辑').click();
  // An empty port has to be reported by the connection test before a valid one is saved; the
  // access code is never typed in.
  await page.getByLabelText('IMAP Port *').fill('');
  await button('测试连通性').click();
  await see('IMAP：服务器地址或端口无效');
  await page.getByLabelText('IMAP Port *').fill('143');
  await button('保存').click();
  await expect.element(card('HR 招聘邮箱')).toHaveTextContent('imap.qinglan.example:143');
  await tab('模板配置');
  await button('新建模板').click();
  // Clicking the variable inserts its placeholder into the template. The first save is refused for
  // want of a name and must not lose it, as the preview shows at the end.
  await button('候选人姓名').click();
  await press(button('保存'));
  await see('请填写模板名称');
  await textbox('模板标题').fill('实习 Offer');
  await press(button('保存'));
  await within(card('实习 Offer'), '预览').click();
  await expect.element(dialog).toHaveTextContent('{{候选人姓名}}');
});

// With a Z the time is UTC and moves on by eight hours, so 17:30 becomes 01:30 of the next day.
// Without a zone it already counts as Beijing time and keeps its hour. The seconds are set to 00
// in both cases, and an empty time stays empty.
test.each([
  ['2025-03-04T17:30:45Z', '2025-03-05 01:30:00'],
  ['2025-03-05T09:07:30', '2025-03-05 09:07:00'],
  ['', ''],
])('the stored time %s is %s in Beijing', (stored, shown) => expect(normaliseInterviewTime(stored)).toBe(shown));
