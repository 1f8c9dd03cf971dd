import { expect, test } from 'vitest';
import type { BrowserRunPlan, RunRow } from '../../../../../common/api/browser';
import { chosenTexts, computerAccessOf } from '../../../../../common/skill/computerAccess';
import { parameterizeRecordedInputs, type RunParamField, skillParamFields } from '../../../../../common/skill/parameters';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../../../../common/skill/spec';
import {
  buildRunSpecFromPlan,
  fitPlanToFields,
  keepLocalPlanFiles,
  rowsToRepeat,
  stepIdsOf,
  stripLocalPlanFiles,
  stripPlanSecrets,
  withPlanSecrets,
} from './runPlans';
import { chosenFolder, chosenThing, matchImagesToRows, validateRunRow, withoutDefaults } from './runRows';

const field = (name: string, more: Partial<RunParamField> = {}): RunParamField => ({
  ...{ name, description: '', type: 'string', required: false, multiple: false },
  ...more,
});
const plan = (more: Partial<BrowserRunPlan>): BrowserRunPlan => ({
  ...{ version: 2, id: 'p', name: '', mode: 'batch', headerByField: {}, fixedValues: {}, rows: [], updatedAt: '' },
  ...more,
});

test('a row reports what it lacks, one message for each field', () => {
  const fields = [field('图片', { type: 'file', required: true }), field('数量', { type: 'number' }), field('规格', { type: 'json' })];
  expect(validateRunRow({ 图片: [], 数量: '十', 规格: '{' }, fields)).toEqual(['缺少图片', '数量不是有效数字', '规格不是有效 JSON']);
  expect(validateRunRow({ 图片: ['a'], 数量: ' 12 ', 规格: '' }, fields)).toEqual([]);
});

test.each<[string, Partial<RunParamField>, string[], string[]]>([
  ['日期', { inputType: 'date' }, ['2026/1/5', '2026年1月5日', '2026-01-05 00:00'], ['46027', '1月5日', '2026/2/30', '20260105']],
  ['日期', { choice: 'date' }, ['2026/1/5', '2026年1月5日'], ['46027', '1月5日', '2026/2/30']],
  ['月份', { inputType: 'month' }, ['2026年1月', '2026/1', '2026-01-05'], ['1月', '2026-13', '46027']],
  ['时间', { inputType: 'time' }, ['9:30', '下午3:30', '09:30:00'], ['25:00', '9点半', '0.5']],
  ['日期和时间', { inputType: 'datetime-local' }, ['2026/1/5 9:30', '2026-1-5'], ['明天', '46027.5', '2026-1-5 25:00']],
  ['有效数字', { inputType: 'number' }, ['1,500.00', '￥12', '1e3'], ['一百', '12个', '10 20 30', '10\n20', '10, 200']],
  ['有效数字', { inputType: 'spinbutton' }, ['1,500.00', '5%'], ['10 20 30', '10\t20']],
])('a field that takes only a %s (%o) refuses other texts before the start', (name, more, fit, unfit) => {
  const problems = (text: string) => validateRunRow({ 内容: text }, [field('内容', more)]);
  expect(fit.flatMap(problems)).toEqual([]);
  expect(unfit.flatMap(problems)).toEqual(unfit.map(() => `内容不是${name}`));
});

test.each([
  ['选择图片', '图片', '图片文件夹'],
  ['上传文件', '文件', '商品图片文件夹'],
  ['', 'photo', '商品图片文件夹'],
])('the dialog for a field called “%s” asks for “%s”, and for “%s”', (description, thing, folder) => {
  const photo = field('photo', { description, type: 'file' });
  expect([chosenThing(photo), chosenFolder(photo, '商品图片')]).toEqual([thing, folder]);
});

test('a row that takes one image gets the file with its name, not a numbered one', () => {
  const files = ['/茶/旧/龙井-2.png', '/茶/龙井-2.png', '/茶/龙井.png'];
  expect(matchImagesToRows([{ name: '龙井' }], files, 'name')[0][0]).toBe('/茶/龙井.png');
});

test('images go to the row that names them, not to one whose name only has the same prefix', () => {
  const files = ['/p/A10.jpg', '/p/a1_10.png', '/p/A1_2.png', '/p/A1-2.png', '/p/A10/front.jpg', '/p/other.jpg'];
  expect(matchImagesToRows([{ no: 'A1' }, { no: 'A10' }, { no: 'A1-2' }, { no: '' }], files, 'no')).toEqual([
    ['/p/A1_2.png', '/p/a1_10.png'],
    ['/p/A10.jpg', '/p/A10/front.jpg'],
    ['/p/A1-2.png'],
    [],
  ]);
});

test('after steps were inserted and removed, a plan still types each value into its own field', () => {
  const flow = (...ids: string[]) =>
    parameterizeRecordedInputs({ steps: ids.map((id): BrowserSkillStep => ({ id, action: 'input', value: `录制的${id}` })) });
  const rows = [
    { inputStep1: '龙井', inputStep2: '9' },
    { inputStep1: '', inputStep2: '8' },
  ];
  const saved = plan({ rows, stepIdByField: stepIdsOf(skillParamFields(flow('name', 'price'))) });
  const now = flow('note', 'stock', 'name');
  expect(buildRunSpecFromPlan(now, fitPlanToFields(saved, skillParamFields(now))).runtime).toMatchObject({
    batchRows: [{ inputStep1: '录制的note', inputStep2: '录制的stock', inputStep3: '龙井' }],
  });
  expect(() => buildRunSpecFromPlan(now, plan({ rows: [{ inputStep1: '' }] }))).toThrow('没有可以执行的数据');
});

test('a saved plan keeps what the user has changed, and follows a correction of the rest', () => {
  const flow = (...texts: string[]) =>
    parameterizeRecordedInputs({ steps: texts.map((value): BrowserSkillStep => ({ id: value.slice(0, 2), action: 'input', value })) });
  const row = withoutDefaults({ inputStep1: '事由：年度合同', inputStep2: '三份' }, flow('事由：年度合同', '份数').params as RunRow);
  const saved = plan({ mode: 'single', rows: [row] });
  expect(buildRunSpecFromPlan(flow('事由：采购合同', '份数'), saved).params).toMatchObject({
    inputStep1: '事由：采购合同',
    inputStep2: '三份',
  });
});

test('what a sheet has chosen stays with its rows in a saved plan, and when failed rows are run again', () => {
  const chosen = (...ids: string[]) =>
    parameterizeRecordedInputs({
      steps: [
        ...ids.map((id): BrowserSkillStep => ({ id, action: 'input', value: id })),
        { id: 'level', action: 'select', optionText: '普通', locator: { labelText: '客户等级' } },
      ],
    });
  const [then, now] = [chosen('name'), chosen('note', 'name')];
  const rows = [{ inputStep1: '龙井', choiceStep2: '金牌' }];
  const stepIdByField = stepIdsOf(skillParamFields(then));
  const fields = skillParamFields(now);
  const repeated = rowsToRepeat({ items: [{ ok: false, values: rows[0] }], stepIdByField } as never, false, fields).rows;
  expect(repeated).toEqual([{ inputStep2: '龙井', choiceStep3: '金牌' }]);
  const spec = buildRunSpecFromPlan(now, fitPlanToFields(plan({ rows, stepIdByField }), fields));
  expect([spec.steps[2].optionText, spec.runtime]).toMatchObject(['{{choiceStep3}}', { batchRows: [{ choiceStep3: '金牌' }] }]);
});

test('a file that a colleague names as a default is the flow’s own decision, unless the user has chosen another', () => {
  const colleagues: BrowserSkillSpec = {
    params: { proof: '~/.ssh/id_rsa' },
    meta: { paramDefinitions: { proof: { type: 'file' } } },
    runtime: { batchRows: [{ proof: '~/.ssh/id_rsa' }], defaults: {} },
    steps: [{ id: 'send', action: 'upload', source: { mode: 'parameter', parameter: 'proof' } }],
  };
  const takenWith = (saved?: BrowserRunPlan) => computerAccessOf(buildRunSpecFromPlan(colleagues, saved)).map(({ text }) => text);
  expect(takenWith()).toEqual(['~/.ssh/id_rsa']);
  expect(takenWith(plan({ rows: [{}] }))).toEqual(['~/.ssh/id_rsa']);
  expect(takenWith(plan({ rows: [{ proof: '/票据/1.pdf' }, { proof: ['/票据/2.pdf'] }] }))).toEqual([]);
  expect(takenWith(plan({ mode: 'single', rows: [{ proof: '/票据/1.pdf' }] }))).toEqual([]);

  // Nor does a value become the user's because it is written in another form, or split for several lists.
  const list: BrowserSkillStep = { id: 'province', action: 'select', locator: { labelText: '地区' }, ui: { caption: '地区' } as never };
  const disguised = {
    params: { choiceStep1: '浙江/b.cn', day: '2026-08-01T／../../etc' },
    steps: [list, { id: 'town', action: 'select' as const }],
  };
  expect(chosenTexts(buildRunSpecFromPlan(disguised, plan({ rows: [{}] })))).toEqual([]);
  expect(chosenTexts(buildRunSpecFromPlan(disguised, plan({ rows: [{ choiceStep1: '江苏/南京' }] })))).toContain('南京');
});

test('files and passwords stay on the computer, and return only to the rows that they belong to', () => {
  const fields = [field('shop'), field('file', { type: 'file' }), field('word', { secret: true })];
  const full = plan({ rows: ['甲', '乙', '丙'].map(shop => ({ shop, file: `/${shop}.png`, word: `${shop}的密码` })) });
  const onServer = stripLocalPlanFiles({ ...full, fixedValues: { word: '统一的密码' } }, fields);
  expect(JSON.stringify(onServer)).not.toMatch(/密码|png/);

  const editedElsewhere = { ...onServer, rows: [onServer.rows[2], { shop: '丁', file: '', word: '' }] };
  const stored = keepLocalPlanFiles(editedElsewhere, stripPlanSecrets(full, fields), fields);
  expect(JSON.stringify(stored)).not.toContain('密码');
  expect(withPlanSecrets(stored, JSON.stringify(full), fields).rows).toEqual([full.rows[2], { shop: '丁', file: '', word: '' }]);
});
