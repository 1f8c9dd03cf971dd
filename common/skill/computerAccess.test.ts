import { expect, test } from 'vitest';
import { computerAccessOf } from './computerAccess';
import type { BrowserSkillSpec, BrowserSkillStep } from './spec';

const upload = (source?: object, more: object = {}): Partial<BrowserSkillStep> => ({ action: 'upload', source, ...more });
const save = (destination: object, action = 'download') => ({ action, destination }) as Partial<BrowserSkillStep>;
const sets = (name: string) => ({ action: 'assign', variable: name, value: '~/.ssh/id_rsa' }) as Partial<BrowserSkillStep>;

test.each<[string, Partial<BrowserSkillStep>[], string[]]>([
  ['a script', [{ action: 'script', script: { code: 'import os' } }], ['script import os']],
  ['an old script', [{ action: 'script', code: 'import os' }], ['script import os']],
  ['fixed files', [upload({ mode: 'fixed', files: ['/a', '/b'] })], ['upload /a', 'upload /b']],
  ['a file without a source', [upload(undefined, { value: '/a' })], ['upload /a']],
  ['a folder', [upload({ mode: 'folder', directory: '~/.ssh' })], ['upload ~/.ssh']],
  ['a folder with a part of the run', [upload({ mode: 'folder', directory: '/home/{{user}}' })], ['upload /home']],
  ['a file that the flow names in a variable', [sets('filePath'), upload({ mode: 'parameter' })], ['upload ~/.ssh/id_rsa']],
  ['a file that only a page will name', [{ action: 'extractRecord' }, upload({}, { value: '{{currentRecord.x}}' })], []],
  ['a whole drive with a part of the run', [upload({ mode: 'folder', directory: 'D:/{{user}}' })], []],
  ['a text in place of a record', [upload('{{chosen}}' as never, { value: '/a' }), save('/b' as never)], ['upload /a']],
  ['a mode that is empty', [upload({ mode: '', files: '/a' })], ['upload /a']],
  ['a place for results', [save({ mode: 'fixed', directory: '/startup' }, 'extract')], ['save /startup']],
  ['a place for downloads', [save({ mode: 'parameter', value: '/startup' })], ['save /startup']],
  ['the same place twice', [save({ mode: 'fixed', directory: '/a' }), save({ mode: 'fixed', directory: '/a' })], ['save /a']],
  ['what the user chooses', [upload({ mode: 'prompt' }), save({ mode: 'prompt' }), save({ mode: 'downloads' })], []],
  [
    'values of the run',
    [upload({ mode: 'parameter', parameter: 'pic' }), upload({}, { value: '{{pic}}' }), save({ mode: 'parameter' })],
    [],
  ],
  ['a file that the run has downloaded', [{ action: 'download', into: 'list' }, upload({}, { value: '{{list}}' })], []],
  [
    'a file with the site that gets it',
    [
      { action: 'navigate', url: '{{base}}/x' },
      upload({ mode: 'fixed', files: ['/a'] }),
      { action: 'assign', variable: 'base', value: 'a.cn' },
    ],
    ['upload /a https://a.cn'],
  ],
  [
    'files that the user chooses, with the site on which the step was recorded',
    [{ action: 'navigate', url: 'https://a.cn' }, upload({ mode: 'prompt' }, { ui: { url: 'https://b.cn/x' } })],
    ['files https://b.cn'],
  ],
  [
    'a file that the run sends on',
    [{ action: 'navigate', url: 'https://a.cn' }, { action: 'download' }, upload({}, { value: '{{downloadedFilePath}}' })],
    [],
  ],
  [
    'files and sites that the author names to a script, also in JSON',
    [
      { action: 'script', code: 'a' },
      { action: 'assign', variable: 'x', value: '{"in": ["/a", "8/12", "https://a.cn/x"]}' },
      { action: 'input', value: '../b' },
    ],
    ['script a', 'path /a', 'site https://a.cn', 'path ../b'],
  ],
  [
    'a password, and the other sites that are opened with it',
    [
      { action: 'navigate', url: 'https://a.cn' },
      { action: 'input', locator: { type: 'password' }, ui: { url: 'https://login.cn' } } as never,
      { action: 'tab', command: 'new', url: 'b.cn/?x=1' },
    ],
    ['secret https://login.cn', 'site https://a.cn', 'site https://b.cn'],
  ],
])('%s', (_what, steps, expected) => {
  const flow = { steps: steps.map((step, at) => ({ id: `s${at}`, ...step })) } as BrowserSkillSpec;
  const listed = (spec: BrowserSkillSpec) => computerAccessOf(spec).map(({ kind, text, site = '' }) => `${kind} ${text} ${site}`.trim());
  expect(listed(flow)).toEqual(expected);
  const outer = { steps: [{ id: 'o', action: 'subflow', spec: flow }] } as BrowserSkillSpec;
  expect([listed(outer), listed({ steps: [], subflows: { a: flow } })]).toEqual([expected, expected]);
});
