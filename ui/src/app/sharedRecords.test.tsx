/*
 * Checks that saving a form keeps what a colleague has changed in the same record since the form
 * was opened. A case prepares its record and names the form, the field the user fills in, and the
 * colleague's save, which goes straight to the API. The test at the end runs them in a fixed
 * order: open, type, colleague saves, user saves, then read until both changes are there. The form
 * must be open before the colleague saves, or it could simply load the new values and nothing
 * would be proved. Cases with `retry` add a failed save and a second change by the colleague in
 * between.
 */
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import { legalContractStatuses } from '../../../common/api/legal';
import { assetApi, enterpriseApi, financeApi } from '../api';
import { storesApi } from '../api/stores';
import { scheduledTaskApi } from '../api/tasks';
import { LeaveTypeEditorDrawer } from '../applications/approval/leave/LeaveTypeEditorDrawer';
import { AssetEditDialog } from '../applications/assets/AssetEditDialog';
import { FinanceApp } from '../applications/finance/FinanceApp';
import { AttendanceRuleEditor } from '../applications/hr/attendance/AttendanceRuleEditor';
import { PayrollFormulaEditor } from '../applications/hr/pay/PayrollFormulaEditor';
import { PerformanceGradeRulesPanel } from '../applications/hr/performance/PerformanceGradeRulesPanel';
import { JobEditorDrawer } from '../applications/hr/recruitment/jobs/JobEditorDrawer';
import { OfferTemplateEditor } from '../applications/hr/recruitment/settings/OfferTemplateEditor';
import { LegalComplianceApp } from '../applications/legal/LegalComplianceApp';
import { StoreEditDialog } from '../applications/stores/StoreEditDialog';
import { KnowledgeItemDialog } from '../sections/library/editors/KnowledgeItemDialog';
import { KnowledgeUploadProvider } from '../shared/knowledgeUpload';
import { ScheduledTaskDialog } from '../shared/scheduledTask/ScheduledTaskDialog';
import { failOnce, mayBeSaved } from '../testing/network';
import { prepared } from '../testing/prepared';
import { button, page, see } from '../testing/render';
import { renderSignedIn, signInAs } from '../testing/signedIn';

/**
 * Nothing around a form takes it away when it asks to be closed.
 */
const onClose = () => {};
/**
 * `exact` keeps out buttons whose longer label merely contains the word.
 */
const editIn = (row: string) => page.getByRole('row', { name: row }).first().getByRole('button', { name: '编辑', exact: true }).click();

interface Case {
  /** Shows the record's form, and returns what else has to be done to open it. */
  form: ReactNode;
  /**
   * For forms that are reached inside a whole application; without it the form is there as soon as
   * it is rendered.
   */
  open?(): Promise<unknown>;
  /**
   * Label of the text box that gets `我的`. It has to be another field than the one the colleague
   * changes, or one change would have to overwrite the other.
   */
  field: string;
  /**
   * Label of the save button, where it isn't `保存`.
   */
  save?: string;
  colleagueSaves(): Promise<unknown>;
  /**
   * Fetches the record anew; it is called repeatedly until the expected values show up.
   */
  read(): Promise<object>;
  /**
   * The values of both people after the last save. Other fields of the record are ignored.
   */
  both: object;
  /** The first save by this operation fails, and the colleague changes the same field again before the second. */
  retry?: { operation: keyof typeof enterpriseApi; colleagueSaves(): Promise<unknown> };
}

/**
 * The keys become test names. The values are functions because preparing a record calls the API,
 * which must wait until the test has signed in.
 */
const cases: Record<string, () => Promise<Case>> = {
  async 'a store'() {
    const store = await storesApi.getStore('store-1');
    return {
      form: <StoreEditDialog store={store} onClose={onClose} />,
      field: '店铺名称',
      // Name and status are sent back as they were, so the picture is the colleague's one change.
      // The old name sent here must not win over the user's later one.
      colleagueSaves: () =>
        storesApi.updateStore(store.id, { storeName: store.storeName, storeStatus: store.storeStatus, avatarUrl: '/a.png' }),
      read: () => storesApi.getStore(store.id),
      both: { storeName: '我的', avatarUrl: '/a.png' },
    };
  },
  async 'an asset'() {
    const [asset] = (await assetApi.listAssets({ page: 1, pageSize: 1 })).items;
    // Counted from the current value, so it differs from what the form has loaded: 3 would become
    // 5.
    const quantity = asset.quantity + 2;
    return {
      form: <AssetEditDialog asset={asset} onClose={onClose} />,
      field: '备注',
      colleagueSaves: () => assetApi.updateAsset(asset.id, { ...asset, quantity }),
      read: () => assetApi.getAsset(asset.id),
      both: { quantity, remark: '我的' },
    };
  },
  async 'a scheduled task'() {
    const fields = { title: '日报', prompt: '总结', scheduleType: 'daily' as const, timeOfDay: '09:00' };
    // Creates a task of its own, so the values before the change are known.
    const { task } = await prepared(scheduledTaskApi).create(fields);
    return {
      form: <ScheduledTaskDialog task={task} onClose={onClose} />,
      field: '任务标题',
      colleagueSaves: () => scheduledTaskApi.update(task.id, { ...fields, prompt: '只总结销售' }),
      // Looked up by id among the first 100 tasks, so the new one has to be on that page.
      read: async () => (await scheduledTaskApi.list(1, 100)).tasks.find(({ id }) => id === task.id)!,
      both: { title: '我的', prompt: '只总结销售' },
    };
  },
  async 'a text of the library'() {
    const fields = { spaceId: 'space-team-qinglan', sourceType: 'text' as const, title: '话术', content: '旧', isActive: true };
    const { source } = await prepared(enterpriseApi).createKnowledgeSource(fields);
    // The dialog takes the bases and spaces as props, so they are fetched before it is rendered.
    const { knowledgeBases } = await enterpriseApi.listKnowledgeBases({ dataSource: 'self' });
    const { spaces } = await enterpriseApi.listKnowledgeSpaces({ dataSource: 'self' });
    return {
      form: (
        <KnowledgeUploadProvider>
          <KnowledgeItemDialog source={source} knowledgeBases={knowledgeBases} knowledgeSpaces={spaces} onClose={onClose} />
        </KnowledgeUploadProvider>
      ),
      field: '资料标题',
      save: '保存资料',
      // Sends the content alone, unlike most colleagues here, who send the other fields along.
      colleagueSaves: () => enterpriseApi.updateKnowledgeSource(source.id, { content: '同事补充的话术' }),
      read: async () => (await enterpriseApi.getKnowledgeSource(source.id)).source,
      both: { title: '我的', content: '同事补充的话术' },
    };
  },
  async 'a job'() {
    const { job } = await enterpriseApi.getHrRecruitmentJob('job-shop');
    // The id is passed separately, so it is left out of the fields that are sent back.
    const { id: _id, ...fields } = job;
    return {
      form: <JobEditorDrawer job={job} onClose={onClose} />,
      field: '岗位名称',
      save: '保存修改',
      colleagueSaves: () => enterpriseApi.updateHrRecruitmentJob(job.id, { ...fields, headcount: 7 }),
      read: async () => (await enterpriseApi.getHrRecruitmentJob(job.id)).job,
      both: { title: '我的', headcount: 7 },
    };
  },
  async 'an offer template'() {
    const [template] = (await enterpriseApi.listHrOfferTemplates()).templates;
    return {
      form: <OfferTemplateEditor template={template} onClose={onClose} />,
      field: '模板标题',
      // The title goes along unchanged; what has to survive the user's save is the new text.
      colleagueSaves: () => enterpriseApi.updateHrOfferTemplate(template.id, { title: template.title, contentHtml: '<p>欢迎</p>' }),
      read: async () => (await enterpriseApi.listHrOfferTemplates()).templates.find(({ id }) => id === template.id)!,
      both: { title: '我的', contentHtml: '<p>欢迎</p>' },
    };
  },
  async 'an attendance rule'() {
    const [rule] = (await enterpriseApi.listHrAttendanceRules()).rules;
    // Builds on the rule as first read, so both saves of the colleague differ from it in the
    // check-in time alone.
    const start = (checkInTime: string) =>
      enterpriseApi.updateHrAttendanceRule(rule.id, { ...rule, config: { ...rule.config, checkInTime } });
    return {
      form: <AttendanceRuleEditor rule={rule} onClose={onClose} onSaved={onClose} />,
      field: '规则名称',
      save: '保存规则',
      // First 08:45, then 08:30 in `retry`. A form that merged with the state seen at its first
      // attempt would bring 08:45 back.
      colleagueSaves: () => start('08:45'),
      read: async () => (await enterpriseApi.listHrAttendanceRules()).rules.find(({ id }) => id === rule.id)!,
      retry: { operation: 'updateHrAttendanceRule', colleagueSaves: () => start('08:30') },
      both: { name: '我的', config: expect.objectContaining({ checkInTime: '08:30' }) },
    };
  },
  async 'a leave type'() {
    // Takes the first type of the list each time, so the renamed one has to keep its place.
    const read = async () => (await enterpriseApi.listHrLeaveTypes(true)).leaveTypes[0];
    const type = await read();
    // The number of months is sent together with the rule that uses it, and both are expected in
    // the end.
    const wait = (newHireWaitMonths: number) =>
      enterpriseApi.updateHrLeaveType(type.id, { ...type, newHireRule: 'after_months', newHireWaitMonths });
    return {
      form: <LeaveTypeEditorDrawer value={type} onClose={onClose} />,
      field: '假期名称',
      colleagueSaves: () => wait(3),
      read,
      retry: { operation: 'updateHrLeaveType', colleagueSaves: () => wait(4) },
      both: { typeName: '我的', newHireRule: 'after_months', newHireWaitMonths: 4 },
    };
  },
  async 'a salary formula'() {
    // The form gets the entry from the list, while the colleague's save builds on the formula
    // fetched by id.
    const [listed] = (await enterpriseApi.listHrPayrollFormulas()).formulas;
    const read = async () => (await enterpriseApi.getHrPayrollFormula(listed.id)).formula;
    // The ids may be absent; the empty list makes sure that a value is sent back with the note.
    const { archiveIds = [], ...formula } = await read();
    const note = (text: string) => enterpriseApi.updateHrPayrollFormula(formula.id, { ...formula, archiveIds, note: text });
    return {
      form: <PayrollFormulaEditor formula={listed} onClose={onClose} />,
      field: '公式名称',
      save: '确定',
      colleagueSaves: () => note('同事的说明'),
      read,
      retry: { operation: 'updateHrPayrollFormula', colleagueSaves: () => note('同事改过的说明') },
      both: { name: '我的', note: '同事改过的说明' },
    };
  },
  async 'a grade'() {
    const { rules } = await enterpriseApi.listHrPerformanceGradeRules();
    // Grades are saved as one list. `with` returns a copy with the first grade replaced, so
    // `rules` stays as it was read and the second save starts from the same list as the first.
    const score = (maxScore: number) => enterpriseApi.saveHrPerformanceGradeRules(rules.with(0, { ...rules[0], maxScore }));
    return {
      form: <PerformanceGradeRulesPanel />,
      field: '说明',
      save: '保存规则',
      // The limit goes to 110 and, after the failed save, to 120; the user's description has to
      // end up beside 120.
      colleagueSaves: () => score(110),
      // The panel loads the grades itself and shows them together, so the test fills the first
      // description box and reads the first grade.
      read: async () => (await enterpriseApi.listHrPerformanceGradeRules()).rules[0],
      retry: { operation: 'saveHrPerformanceGradeRules', colleagueSaves: () => score(120) },
      both: { description: '我的', maxScore: 120 },
    };
  },
  async 'a contract'() {
    // The search has to find the contract after the changes too, which is why neither person
    // touches its name.
    const read = async () => (await enterpriseApi.listLegalContracts({ keyword: '明前龙井年度' })).data[0];
    const contract = await read();
    // Takes a status that may follow the current one, so the colleague's change is a permitted
    // step.
    const [status] = legalContractStatuses[contract.status].next;
    return {
      form: <LegalComplianceApp appName="法务合规" session={await signInAs()} />,
      // The whole application is rendered here, and the form opens from the contract's row.
      open: () => editIn(contract.contractName),
      field: '合同编号',
      save: '保存合同',
      colleagueSaves: () => prepared(enterpriseApi).updateLegalContract(contract.id, { ...contract, description: '同事的说明', status }),
      read,
      both: { contractNo: '我的', description: '同事的说明', status },
    };
  },
  async 'a business partner of the books'() {
    const read = async () => (await financeApi.listPartners({ page: 1, pageSize: 1 })).data[0];
    const partner = await read();
    return {
      form: <FinanceApp />,
      // The partners are two steps into the application: first the settings in the navigation,
      // then their tab, and then the row to edit.
      async open() {
        await page.getByRole('navigation').getByText('基础设置', { exact: true }).click();
        await page.getByRole('tab', { name: '往来企业' }).click();
        await editIn(partner.name);
      },
      field: '税号',
      save: '确定',
      // Sends the partner as first read with a new account number, so the old tax number goes
      // along and must not replace the user's.
      colleagueSaves: () => financeApi.updatePartner(partner.id, { ...partner, bankAccount: '6222' }),
      read,
      both: { taxNo: '我的', bankAccount: '6222' },
    };
  },
};

test.each(Object.entries(cases))('%s keeps what two people have changed', async (_record, prepare) => {
  // Has to come before `prepare`, which already reads and writes records.
  await signInAs();
  const { form, open, field, save = '保存', colleagueSaves, retry, read, both } = await prepare();
  await renderSignedIn(form);
  await open?.();
  // `first` is needed where a form has several boxes of that name.
  await page.getByRole('textbox', { name: field }).first().fill('我的');
  await colleagueSaves();
  if (retry) {
    // Set up after the colleague's first save, because that save uses the same operation and would
    // otherwise take the failure meant for the user.
    failOnce(enterpriseApi, retry.operation);
    await button(save).click();
    // Waits until the form says that the save may have gone through, so the colleague's next
    // change surely comes after the failed attempt.
    await see(mayBeSaved);
    await retry.colleagueSaves();
  }
  // In the `retry` cases this is the second attempt, and the record has changed once more since
  // the first.
  await button(save).click();
  // The click returns before the save has reached the record, so it is read until it matches.
  await expect.poll(read).toMatchObject(both);
});
