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
])('%s', (_what, steps, expected) => {
  const flow = { steps: steps.map((step, at) => ({ id: `s${at}`, ...step })) } as BrowserSkillSpec;
  const listed = (spec: BrowserSkillSpec) => computerAccessOf(spec).map(({ kind, text }) => `${kind} ${text}`);
  expect(listed(flow)).toEqual(expected);
  const outer = { steps: [{ id: 'o', action: 'subflow', spec: flow }] } as BrowserSkillSpec;
  expect([listed(outer), listed({ steps: [], subflows: { a: flow } })]).toEqual([expected, expected]);
});
