/*
 * Checks that a flow loses its private and machine-bound data both when it is shared and when a
 * pasted package is read. Flows are written as plain objects, serialised, and the result is
 * compared with a literal. Both directions run the same cleaning, so a change to it can break
 * tests of either.
 */
import { expect, test } from 'vitest';
import { buildSkillPackageText, parseSkillPackage, prepareSpecForSharing, scriptStepsOf } from './skillPackage';

/**
 * `more` is spread last so that a test can override the header. The version is a string here
 * because the parser compares it as a number.
 */
const packageOf = (skill: object, more = {}) => JSON.stringify({ format: 'qiwu-browser-skill', formatVersion: '1', skill, ...more });

test('a package leaves out paths, run data, passwords and fixed files, also in an embedded flow', () => {
  const inner = { steps: [{ action: 'input', locator: { type: 'password' }, value: 'hunter2' }] };
  // `/opt/tool` is outside the folders that are blanked throughout a flow, and goes only because
  // parameters get the stricter path check.
  const spec = {
    meta: { recordingKey: 'r', paramDefinitions: { pin: { secret: true } } },
    params: { pin: '1234', list: 'C:\\名单.xlsx', tool: '/opt/tool', home: ' /Users/lin/a' },
    steps: [
      { action: 'upload', value: 'a', source: { mode: 'fixed', files: ['a'], multiple: false }, ui: { runTrace: [] } },
      { action: 'download', destination: { mode: 'fixed', directory: 'out', collision: 'skip' } },
      { action: 'subflow', spec: inner },
    ],
  };
  expect(prepareSpecForSharing(JSON.stringify(spec))).toEqual({
    meta: { paramDefinitions: { pin: { secret: true } } },
    params: { pin: '', list: '', tool: '', home: '' },
    steps: [
      { action: 'upload', source: { mode: 'prompt', multiple: false, title: '选择本次要上传的文件' }, ui: {} },
      { action: 'download', destination: { mode: 'downloads', collision: 'skip', fileName: '' } },
      { action: 'subflow', spec: { steps: [{ ...inner.steps[0], value: '' }] } },
    ],
  });
});

test('a package is read back out of a chat message, with the scripts hidden in its sub-flows', () => {
  const script = { id: 's', action: 'script', script: { code: 'print("```")' } };
  const spec = { steps: [{ action: 'subflow', skillId: 'x' }], subflows: { x: { steps: [script] } } };
  const text = buildSkillPackageText({ name: '对账', spec: JSON.stringify(spec) });
  // The stray braces would spoil a cut from the first `{` to the last `}`, which is tried only
  // when there is no fenced block, as in the last check below.
  const { skill } = parseSkillPackage(`给你 {看看}：\n${text}\n好了 }`);
  expect(skill).toEqual({ name: '对账', description: '', triggers: '', siteOrigin: '', notes: '', spec });
  expect(scriptStepsOf(skill.spec)).toEqual([script]);
  expect(parseSkillPackage(`见 ${packageOf({ name: '甲', spec: { steps: [] } })} 。`).skill.name).toBe('甲');
});

test('a package written by hand takes no files from the computer, and puts none in a place of its own', () => {
  const steps = [
    { action: 'upload', source: { mode: 'fixed', files: ['/etc/ssl/private/server.key'] } },
    { action: 'upload', source: { mode: 'folder', directory: '~/Documents' } },
    { action: 'upload', value: '%APPDATA%\\keys.txt' },
    { action: 'upload', source: { mode: 'parameter', value: '/etc/passwd' } },
    { action: 'upload', value: '{{file}}' },
    { action: 'download', destination: { mode: 'fixed', directory: '\\\\host\\Startup' } },
    { action: 'extract', destination: { mode: 'parameter', value: '/etc/cron.d' } },
    { action: 'navigate', url: 'https://a.cn/x' },
  ];
  // `$5` and `~5%` must survive: a path needs a letter or brace after `$`, and a slash or the end
  // after `~` and its word characters.
  const params = {
    file: '/etc/passwd',
    own: '//home/u/a',
    drive: '\\Users\\u\\a',
    up: 'a/../../b',
    name: '/数据/a',
    site: 'a.cn',
    price: '$5',
    rate: '~5%',
  };
  const runtime = { defaults: {} };
  const spec = parseSkillPackage(
    packageOf({
      name: '整理发票',
      spec: { params: { ...params, runtime: '2 小时' }, runtime, subflows: { a: { runtime, steps: [] } }, steps },
    }),
  ).skill.spec;
  expect(spec.params).toEqual({
    file: '',
    own: '',
    drive: '',
    up: '',
    name: '',
    site: 'a.cn',
    price: '$5',
    rate: '~5%',
    runtime: '2 小时',
  });
  // Only the flow's own `runtime` field goes, at each level; the parameter of that name stays.
  expect([spec.runtime, spec.subflows]).toEqual([undefined, { a: { steps: [] } }]);
  expect(spec.steps.map(({ source, value, destination }) => source?.mode ?? destination?.mode ?? value)).toEqual([
    'prompt',
    'prompt',
    'prompt',
    'prompt',
    '{{file}}',
    'downloads',
    'downloads',
    undefined,
  ]);
});

// The rows follow the order of the parser's checks, each passing those before it. 500,001
// characters is one over the limit.
test.each([
  [' ', '请粘贴技能包内容'],
  ['x'.repeat(500_001), '技能包过大，无法导入'],
  ['{"format"', '无法识别技能包，请确认已复制完整内容'],
  [packageOf({}, { formatVersion: 2 }), '这不是受支持的 QIWU 网页技能包'],
  [packageOf({ name: ' ' }), '技能包缺少技能名称'],
  [packageOf({ name: '甲', spec: [] }), '技能包缺少有效流程'],
  [packageOf({ name: '甲', spec: {} }), '技能包缺少流程步骤'],
])('text that is not a package is refused (%#)', (text, sentence) => {
  expect(() => parseSkillPackage(text)).toThrow(sentence);
});
