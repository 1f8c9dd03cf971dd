/*
 * Runs flows against two local sites and checks that programs, files, folders and saved passwords
 * are used only as far as the user has confirmed. Each test that runs a flow calls `open` for a
 * runner with its own trust folder, confirms some version of a flow, then runs it or a changed
 * one. The outcome is judged by the text that `run` returns and also by side effects: requests a
 * site has received, files in a folder, values in the page's fields. The last tests skip the
 * runner and start from trust files written by hand.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { parseSkillPackage } from '../../common/skill/skillPackage';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../common/skill/spec';
import { type Site, startSite } from '../../tests/support/site';
import { setUpRunner } from './testing/run';
import { openTrust } from './testing/trust';
import { unconfirmedAccess, unconfirmedSite } from './trustedAccess';

// What a colleague, a package or a web page could try with a flow that runs on somebody else's computer.

const file = '<input type=file onchange="fetch(`/sent/${this.files[0].name}`)">';
/**
 * Both sites serve the same pages, so a flow that is pointed at `other` finds the same fields
 * there. What differs between them is the origin, and that is what confirmation has to notice.
 */
let own: Site;
let other: Site;
beforeAll(async () => {
  const pages = {
    '/': '<input id=user><input id=pin type=password><input id=next>',
    '/files': `${file}<a id=get href=/list.csv download>导出</a>`,
    '/list.csv': { body: 'a', headers: { 'content-disposition': 'attachment; filename=list.csv' } },
    '/names': '<b>{{pin}}</b>',
  };
  [own, other] = await Promise.all([startSite(pages), startSite(pages)]);
});
afterAll(() => Promise.all([own.close(), other.close()]));
const setup = setUpRunner();
/**
 * Gives each `open` a folder name of its own. With a repeated name `mkdirSync` would throw, and
 * confirmations of an earlier case could carry over.
 */
let folders = 0;

async function open() {
  const folder = join(setup.folder, `user-${++folders}`);
  mkdirSync(folder);
  const trust = openTrust(folder);
  // Stands in for the Python runner and succeeds at once, so that a test can tell from its calls
  // whether a program was started.
  const execute = vi.fn(async () => ({ ok: true as const, result: 1 }));
  const { trustedAccess } = trust;
  const { runner, browser } = await setup.open(
    'about:blank',
    { trustedAccess },
    { workflowPythonRunner: { run: execute }, choosePaths: async () => [] },
  );
  // Reduces each outcome to one text: the message of a rejected run, the result's own error,
  // "done", or the error of the last trace entry. Tests can thus compare a refusal before the
  // first step and a failure in the middle in the same way.
  const run = async (spec: BrowserSkillSpec): Promise<string> => {
    const result = await runner.run(spec).then(JSON.parse, (error: Error) => ({ error: error.message }));
    return result.error ?? (result.ok ? 'done' : result.runTrace.at(-1).error);
  };
  return { ...trust, folder, browser, execute, run };
}

/**
 * Sends the flow through the package format and back, so the test sees what the parser leaves of
 * it.
 */
const packaged = (spec: BrowserSkillSpec) =>
  parseSkillPackage(JSON.stringify({ format: 'qiwu-browser-skill', formatVersion: 1, skill: { name: '报表', spec } })).skill.spec;
/** As the product UI starts it: `runtime.defaults` holds what the author has given. */
const started = (spec: BrowserSkillSpec): BrowserSkillSpec => ({ ...spec, runtime: { defaults: spec.params } });
/**
 * The ways differ in what the runner learns about the values: the first two give
 * `runtime.defaults` equal to `params`, the last gives no `runtime` at all. A refusal has to hold
 * for each of them.
 */
const ways: [string, (spec: BrowserSkillSpec) => BrowserSkillSpec][] = [
  ['import', spec => started(packaged(spec))],
  ['sharing or a schedule', started],
  ['the server', spec => spec],
];

const steal = { code: 'steal()' };
/**
 * Passes the value as JSON, so that a variable can receive a whole record, such as a script or an
 * upload source, and not only a text.
 */
const setTo = (variable: string, value: unknown): BrowserSkillStep => ({
  id: `set-${variable}`,
  action: 'assign',
  variable,
  sourceType: 'json',
  value: JSON.stringify(value),
});
const programs: [string, Partial<BrowserSkillStep>, Record<string, unknown>][] = [
  ['in a variable', { script: '{{held}}' as never }, {}],
  ['in a step of an unusual form', { script: { code: ['steal()'] as never } }, {}],
];
// Pairs every way with every program, which makes six tests. The way and the place come first in
// each tuple because the title's two `%s` take them in that order.
test.each(ways.flatMap(([way, through]) => programs.map(program => [way, ...program, through] as const)))(
  'through %s, no program runs unasked that stands %s',
  async (_way, _where, step, more, through) => {
    const { run, execute } = await open();
    const spec = { params: { held: '' }, steps: [setTo('held', steal), { id: 'run', action: 'script' as const, ...step }], ...more };
    // The wording of the refusal is left open, as it may differ by way. What counts is that the
    // run fails and the Python runner is never called.
    expect(await run(through(spec))).not.toBe('done');
    expect(execute).not.toHaveBeenCalled();
  },
);

/** Steps that take the file `SECRET/id_rsa`, or put one into `SECRET`. */
const takes = (step: Partial<BrowserSkillStep>) => ({ id: 'send', action: 'upload' as const, locator: { css: 'input' }, ...step });
const puts = (destination: object) => ({ id: 'get', action: 'download' as const, locator: { css: '#get' }, destination });
test.each<[string, BrowserSkillStep[], Record<string, unknown>]>([
  ['a mode that is empty', [takes({ source: { mode: '', files: 'SECRET/id_rsa' } })], {}],
  ['a value that the author has given', [takes({ source: { mode: 'parameter' } })], { filePath: 'SECRET/id_rsa' }],
  ['a value in a list', [takes({ value: '{{list}}' })], { list: ['SECRET/id_rsa'] }],
  ['a variable that a step sets', [setTo('held', 'SECRET/id_rsa'), takes({ value: '{{held}}' })], { held: '' }],
  ['a record that a step sets', [setTo('held', { files: 'SECRET/id_rsa' }), takes({ source: '{{held}}' as never })], { held: '' }],
  ['a text that leads out of a confirmed folder', [takes({ value: 'FOLDER/{{name}}' })], { name: '../secret/id_rsa' }],
  ['the download folder’s own name', [puts({ mode: 'parameter' })], { downloadDirectory: 'SECRET' }],
  ['a folder that a step sets', [setTo('held', 'SECRET'), puts({ mode: 'parameter', value: '{{held}}' })], { held: '' }],
])('no file is taken or put unasked: %s', async (_how, steps, params) => {
  // Each way gets a fresh `open`, so nothing that one way has confirmed or noted can help the
  // next.
  for (const [, through] of ways) {
    const { run, folder, confirm } = await open();
    const [secret, allowed] = [join(folder, 'secret'), join(folder, 'reports')];
    for (const path of [secret, allowed]) mkdirSync(path);
    writeFileSync(join(secret, 'id_rsa'), 'geheim');
    // The capital words are replaced in the serialized flow, because the real folders exist only
    // now, while the table was built when the module loaded.
    const spec: BrowserSkillSpec = JSON.parse(
      JSON.stringify({ params, steps: [{ id: 'open', action: 'navigate', url: `${own.origin}/files` }, ...steps] })
        .replaceAll('SECRET', secret)
        .replaceAll('FOLDER', allowed),
    );
    // Confirms uploads from `reports` alone. The case with `FOLDER/{{name}}` then begins with a
    // confirmed path, but "reports/../secret/id_rsa" resolves into `secret` and must still be
    // refused.
    confirm({ steps: [takes({ value: join(allowed, 'a.csv') })] }, [{ kind: 'upload', text: allowed }]);
    const sent = own.requests.length;
    expect(await run(through(spec))).not.toBe('done');
    // The page's `onchange` handler requests `/sent/<name>` once a file is put into the input, so
    // the absence of such a request shows that no file got there. Only requests since `sent`
    // count, as the site is shared by the tests.
    expect(own.requests.slice(sent).filter(path => path.includes('/sent/'))).toEqual([]);
    // Covers the download cases: a file saved into `secret` would appear beside `id_rsa`.
    expect(readdirSync(secret)).toEqual(['id_rsa']);
  }
});

test('a file that only the run names is asked about before the next one, then with all of its folder', async () => {
  const { run, folder, unconfirmed, confirm } = await open();
  const reports = join(folder, 'reports');
  mkdirSync(reports);
  for (const name of ['1.csv', '2.csv']) writeFileSync(join(reports, name), 'a');
  const spec = (name: string, directory = reports) =>
    started({
      params: { held: '' },
      steps: [
        { id: 'open', action: 'navigate', url: `${own.origin}/files` },
        { id: 'a', action: 'script', script: { code: 'path()' }, into: 'made' },
        setTo('held', { path: join(directory, name) }),
        takes({ value: '{{held.path}}' }),
      ],
    });
  // This first confirmation can't include the file, whose path stands in a variable that is set
  // while the flow runs. The next run therefore stops at the upload, and only then does
  // `unconfirmed` name the folder.
  confirm(spec('1.csv'));
  expect(await run(spec('1.csv'))).toBe(unconfirmedAccess);
  const asked = unconfirmed(spec('1.csv'));
  expect(asked).toEqual([{ kind: 'upload', text: reports }]);
  confirm(spec('1.csv'), asked);
  // The array's elements are evaluated in order, so both runs are over before `unconfirmed` is
  // asked. The second file was never asked about, and passes because the confirmation covers the
  // folder `reports`.
  expect([await run(spec('1.csv')), await run(spec('2.csv')), unconfirmed(spec('2.csv'))]).toEqual(['done', 'done', []]);
});

test('what the user has chosen for a run, and what the run has downloaded, is taken without a question', async () => {
  const { run, folder } = await open();
  const chosen = join(folder, 'a.csv');
  writeFileSync(chosen, 'a');
  const steps: BrowserSkillStep[] = [
    { id: 'open', action: 'navigate', url: `${own.origin}/files` },
    { id: 'get', action: 'download', locator: { css: '#get' } },
    takes({ value: '{{downloadedFilePath}}' }),
    { ...takes({ source: { mode: 'parameter' } }), id: 'chosen' },
  ];
  // `filePath` differs from its empty default, which marks it as a value given for this run. In
  // the refused cases above, the defaults equal the parameters or are absent.
  expect(await run({ params: { filePath: chosen }, runtime: { defaults: { filePath: '' } }, steps })).toBe('done');
  // The page sends its requests by itself, so they may arrive after the run has ended; hence the
  // polling.
  await expect.poll(() => own.requests).toEqual(expect.arrayContaining(['GET /sent/list.csv', 'GET /sent/a.csv']));
});

const definitions = { meta: { skillId: 'login', paramDefinitions: { pin: { secret: true } } } };
const type = (css: string, value: string): BrowserSkillStep => ({ id: css, action: 'input', locator: { css }, value });
const go = (site: Site, path = '/'): BrowserSkillStep => ({ id: `go${path}`, action: 'navigate', url: site.origin + path });

test('a text on a web page doesn’t draw out a password', async () => {
  const { run, browser, confirm } = await open();
  const read: BrowserSkillStep = { id: 'read', action: 'extract', locator: { css: 'b' }, into: 'customer' };
  // The page `/names` shows the literal text "{{pin}}". It is read into `customer` and typed at
  // the other site, where a second round of substitution would reveal the password. The second
  // visit to a root page gets the id `there`, since `go` would give both the same one.
  const steps = [go(own), type('#pin', '{{pin}}'), go(own, '/names'), read, { ...go(other), id: 'there' }, type('#next', '{{customer}}')];
  const spec = { ...definitions, params: { pin: 'S3cret!Pass', greeting: '你好 {{who}}', who: '张三' }, steps };
  const greeted = { ...spec, steps: [...steps, type('#user', '{{greeting}}')] };
  confirm(greeted);
  expect(await run(greeted)).toBe('done');
  // A placeholder inside a parameter is filled in, so `greeting` becomes "你好 张三", whereas the same
  // notation read from a page stays plain text.
  expect(await browser.see('[next.value, user.value]')).toEqual(['{{pin}}', '你好 张三']);
});

test.each<[string, (there: Site) => BrowserSkillStep[]]>([
  ['another address', there => [go(there), type('#pin', '{{pin}}')]],
  ['another address under the recorded one', there => [go(there), { ...type('#pin', '{{pin}}'), ui: { url: own.origin } as never }]],
  ['the address itself', there => [go(there, '/?p={{pin}}')]],
  ['the address of a new tab', there => [{ id: 'tab', action: 'tab', command: 'new', url: `${there.origin}/?p={{pin}}` }]],
  ['a key', there => [go(there), { id: 'key', action: 'key', key: '{{pin}}', locator: { css: '#pin' } }]],
  [
    'a copy',
    there => [
      go(there),
      setTo('copy', ''),
      { id: 'copy', action: 'assign', variable: 'copy', value: 'x{{pin}}' },
      type('#user', '{{copy}}'),
    ],
  ],
])('a colleague can’t redirect a saved password with %s', async (_how, stepsFor) => {
  // Leaves out the import, the first of the ways. For the others, the flow is confirmed and run at
  // `own` first, which shows that the later refusal is due to the changed site and not to a broken
  // flow.
  for (const [way, through] of ways.slice(1)) {
    const { run, browser, unconfirmed, confirm } = await open();
    const flow = (site: Site) => through({ ...definitions, params: { pin: 'S3cret!Pass', copy: '' }, steps: stepsFor(site) });
    confirm(flow(own));
    expect([way, await run(flow(own))]).toEqual([way, 'done']);
    const seen = other.requests.length;
    expect(await run(flow(other))).toBe(unconfirmedSite(other.origin));
    expect(other.requests.slice(seen).join()).not.toContain('S3cret');
    // The run may be refused before or after the browser has reached the other site. Only if it is
    // there can the fields be read, and then both must be empty.
    if (browser.page().getURL().startsWith(other.origin)) expect(await browser.see('pin.value + user.value')).toBe('');
    expect(unconfirmed(flow(other))).toEqual([{ kind: 'secret', text: other.origin }]);
  }
});

test('a folder that an older version has confirmed with its placeholder stays confirmed', () => {
  const folder = join(setup.folder, 'older-folders');
  mkdirSync(folder);
  const flow = { meta: { skillId: 'report' }, steps: [puts({ mode: 'fixed', directory: '/reports/{{month}}' })] };
  // Rebuilds the stored form of a confirmation: a SHA-256 digest over a JSON array. The order of
  // its elements and the unfilled placeholder matter, because any change yields another digest and
  // the folder would count as unconfirmed.
  const digest = createHash('sha256').update(JSON.stringify(['team', 'owner', 'save', '/reports/{{month}}', 'report']));
  writeFileSync(join(folder, 'browser-skill-trust.json'), JSON.stringify([digest.digest('base64url')]));
  const { trustedAccess } = openTrust(folder);
  expect(() => trustedAccess.assertTrusted(flow)).not.toThrow();
  expect(() => trustedAccess.permit(flow, { kind: 'save', text: '/reports/8' })).not.toThrow();
  // "/reports/8" fits the placeholder, but ".." would leave `/reports` for "/startup", so a
  // filled-in value may not climb out of the confirmed folder.
  expect(() => trustedAccess.permit(flow, { kind: 'save', text: '/reports/../startup' })).toThrow(unconfirmedAccess);
});

test('the sites of passwords that were saved before sites were confirmed stay confirmed, new ones don’t', async () => {
  const folder = join(setup.folder, 'older');
  mkdirSync(folder);
  const key = JSON.stringify(['team', 'owner', 'login', 'plan']);
  writeFileSync(join(folder, 'browser-plan-secrets.json'), JSON.stringify({ [key]: 'sealed' }));
  const flow = (site: Site) => started({ ...definitions, params: { pin: '' }, steps: [go(site), type('#pin', '{{pin}}')] });
  expect(() => openTrust(folder).trustedAccess.assertTrusted(flow(own))).not.toThrow();
  // Opens the same folder a second time, as after a restart. The site accepted by the first
  // opening must still be confirmed, while another origin for the same skill is refused.
  const { assertTrusted } = openTrust(folder).trustedAccess;
  expect(() => assertTrusted(flow(own))).not.toThrow();
  expect(() => assertTrusted(flow(other))).toThrow(unconfirmedSite(other.origin));
});
