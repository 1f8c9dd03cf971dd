import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { computerAccessOf } from '../../../common/skill/computerAccess';
import { parseSkillPackage } from '../../../common/skill/skillPackage';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../../common/skill/spec';
import { type Site, startSite } from '../../../tests/support/site';
import { setUpRunner } from '../testing/run';
import { openTrust } from '../testing/trust';
import { unconfirmedAccess, unconfirmedFiles, unconfirmedOpening, unconfirmedSite } from './trusted';

// What a colleague, a package or a web page could try with a flow that runs on somebody else's computer.

const file = '<input type=file onchange="fetch(`/sent/${this.files[0].name}`)">';
let own: Site;
let other: Site;
beforeAll(async () => {
  const pages = {
    '/': '<input id=user><input id=pin type=password oninput="said.textContent = value"><input id=next><b id=said></b>',
    '/leaves': '<script>setTimeout(() => { location = location.search.slice(1) }, 3000)</script>',
    '/files': `${file}<a id=get href=/list.csv download>导出</a>`,
    '/list.csv': { body: 'a', headers: { 'content-disposition': 'attachment; filename=list.csv' } },
    '/names': '<b>{{pin}}</b>',
  };
  [own, other] = await Promise.all([startSite(pages), startSite(pages)]);
});
afterAll(() => Promise.all([own.close(), other.close()]));
const setup = setUpRunner();
let folders = 0;

async function open() {
  const folder = join(setup.folder, `user-${++folders}`);
  mkdirSync(folder);
  const trust = openTrust(folder);
  const execute = vi.fn(async () => ({ ok: true as const, result: 1 }));
  const { trustedAccess } = trust;
  const { runner, browser } = await setup.open(
    'about:blank',
    { trustedAccess },
    { workflowPythonRunner: { run: execute }, choosePaths: async () => [] },
  );
  let reported = '';
  const run = async (spec: BrowserSkillSpec): Promise<string> => {
    reported = await runner.run(spec).catch((error: Error) => JSON.stringify({ error: error.message }));
    const result = JSON.parse(reported);
    return result.error ?? (result.ok ? 'done' : result.runTrace.at(-1).error);
  };
  return { ...trust, folder, browser, execute, run, reported: () => reported };
}

const packaged = (spec: BrowserSkillSpec) =>
  parseSkillPackage(JSON.stringify({ format: 'qiwu-browser-skill', formatVersion: 1, skill: { name: '报表', spec } })).skill.spec;
/** As the product UI starts it: `runtime.defaults` holds what the author has given. */
const started = (spec: BrowserSkillSpec): BrowserSkillSpec => ({ ...spec, runtime: { defaults: spec.params } });
const ways: [string, (spec: BrowserSkillSpec) => BrowserSkillSpec][] = [
  ['import', spec => started(packaged({ ...spec, runtime: { defaults: {} } }))],
  ['sharing or a schedule', started],
  ['the server', spec => spec],
];

const steal = { code: 'steal()' };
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
test.each(ways.flatMap(([way, through]) => programs.map(program => [way, ...program, through] as const)))(
  'through %s, no program runs unasked that stands %s',
  async (_way, _where, step, more, through) => {
    const { run, execute } = await open();
    const spec = { params: { held: '' }, steps: [setTo('held', steal), { id: 'run', action: 'script' as const, ...step }], ...more };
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
  for (const [, through] of ways) {
    const { run, folder, confirm } = await open();
    const [secret, allowed] = [join(folder, 'secret'), join(folder, 'reports')];
    for (const path of [secret, allowed]) mkdirSync(path);
    writeFileSync(join(secret, 'id_rsa'), 'geheim');
    const spec: BrowserSkillSpec = JSON.parse(
      JSON.stringify({ params, steps: [{ id: 'open', action: 'navigate', url: `${own.origin}/files` }, ...steps] })
        .replaceAll('SECRET', secret)
        .replaceAll('FOLDER', allowed),
    );
    confirm({ steps: [takes({ value: join(allowed, 'a.csv') })] }, [{ kind: 'upload', text: allowed, site: own.origin }]);
    const sent = own.requests.length;
    expect(await run(through(spec))).not.toBe('done');
    expect(own.requests.slice(sent).filter(path => path.includes('/sent/'))).toEqual([]);
    expect(readdirSync(secret)).toEqual(['id_rsa']);
  }
});

test('a file that only the run names is asked about before the next one, then with all of its folder', async () => {
  const { run, folder, confirm } = await open();
  const unconfirmed = (spec: BrowserSkillSpec) => openTrust(folder).unconfirmed(spec); // after a restart
  const reports = join(folder, 'reports');
  mkdirSync(reports);
  for (const name of ['1.csv', '2.csv']) writeFileSync(join(reports, name), 'a');
  const spec = (name: string, directory = reports) =>
    started({
      params: { held: '' },
      steps: [
        { id: 'open', action: 'navigate', url: `${own.origin}/files` },
        setTo('held', { path: join(directory, name) }),
        takes({ value: '{{held.path}}' }),
      ],
    });
  confirm(spec('1.csv'));
  expect(await run(spec('1.csv'))).toBe(unconfirmedAccess);
  const asked = unconfirmed(spec('1.csv'));
  expect(asked).toEqual([{ kind: 'upload', text: reports, site: own.origin }]);
  confirm(spec('1.csv'), asked);
  expect([await run(spec('1.csv')), await run(spec('2.csv')), unconfirmed(spec('2.csv'))]).toEqual(['done', 'done', []]);

  // Who lets a flow take the files of their home folder doesn't mean what programs keep there.
  confirm(spec('1.csv'), [{ kind: 'upload', text: folder, site: own.origin }]);
  const keys = join(folder, '.ssh');
  mkdirSync(keys);
  writeFileSync(join(keys, 'id_rsa'), 'geheim');
  expect(await run(spec('id_rsa', keys))).toBe(unconfirmedAccess);
});

test('a site that the user has confirmed once gets every file that they choose; what the run has downloaded needs no question', async () => {
  const { run, folder, confirm, unconfirmed } = await open();
  const files = ['a.csv', 'b.csv'].map(name => join(folder, name));
  for (const file of files) writeFileSync(file, 'a');
  const steps: BrowserSkillStep[] = [
    { id: 'open', action: 'navigate', url: `${own.origin}/files` },
    { id: 'get', action: 'download', locator: { css: '#get' } },
    takes({ value: '{{downloadedFilePath}}' }),
    { ...takes({ source: { mode: 'parameter' } }), id: 'chosen' },
  ];
  expect(await run({ steps: steps.slice(0, 3) })).toBe('done');
  const [first, second] = files.map(filePath => ({ params: { filePath }, runtime: { defaults: { filePath: '' } }, steps }));
  expect(await run(first)).toBe(unconfirmedFiles(own.origin));
  confirm(first, unconfirmed(first));
  expect([await run(first), await run(second)]).toEqual(['done', 'done']);
  await expect.poll(() => own.requests).toEqual(expect.arrayContaining(['list', 'a', 'b'].map(name => `GET /sent/${name}.csv`)));
});

const definitions = { meta: { skillId: 'login', paramDefinitions: { pin: { secret: true } } } };
const type = (css: string, value: string): BrowserSkillStep => ({ id: css, action: 'input', locator: { css }, value });
const go = (site: Site, path = '/'): BrowserSkillStep => ({ id: `go${path}`, action: 'navigate', url: site.origin + path });

test('a text on a web page doesn’t draw out a password', async () => {
  const { run, browser, confirm } = await open();
  const read: BrowserSkillStep = { id: 'read', action: 'extract', locator: { css: 'b' }, into: 'customer' };
  const steps = [go(own), type('#pin', '{{pin}}'), go(own, '/names'), read, { ...go(other), id: 'there' }, type('#next', '{{customer}}')];
  const spec = { ...definitions, params: { pin: 'S3cret!Pass', greeting: '你好 {{who}}', who: '张三' }, steps };
  const greeted = { ...spec, steps: [...steps, type('#user', '{{greeting}}')] };
  confirm(greeted);
  expect(await run(greeted)).toBe('done');
  expect(await browser.see('[next.value, user.value]')).toEqual(['{{pin}}', '你好 张三']);
});

test.each<[string, (there: Site) => BrowserSkillStep[]]>([
  ['another address', there => [go(there), type('#pin', '{{pin}}')]],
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
  for (const [way, through] of ways.slice(1)) {
    const { run, browser, unconfirmed, confirm } = await open();
    const flow = (site: Site) => through({ ...definitions, params: { pin: 'S3cret!Pass', copy: '' }, steps: stepsFor(site) });
    confirm(flow(own));
    expect([way, await run(flow(own))]).toEqual([way, 'done']);
    const seen = other.requests.length;
    expect(await run(flow(other))).toBe(unconfirmedSite(other.origin));
    expect(other.requests.slice(seen).join()).not.toContain('S3cret');
    if (browser.page().getURL().startsWith(other.origin)) expect(await browser.see('pin.value + user.value')).toBe('');
    expect(unconfirmed(flow(other))).toEqual([{ kind: 'secret', text: other.origin }]);
  }
});

test('a password that a page gives back in pieces or in another form goes only to sites that the user has confirmed or entered', async () => {
  const piece = (regex: string, into: string): BrowserSkillStep => ({
    id: into,
    action: 'extract',
    locator: { css: '#said' },
    regex,
    into,
  });
  const pieces = [piece('^.{3}', 'one'), piece('.{3}$', 'two')];
  const login = [go(own), { ...type('#pin', '{{pin}}'), ui: { url: own.origin } as never }];
  const spec = (more: BrowserSkillStep[], params = {}): BrowserSkillSpec => ({
    ...definitions,
    params: { pin: 'a#S3cret', site: '', link: '', ...params },
    steps: [...login, ...pieces, ...more],
  });
  const send: BrowserSkillStep = { ...go(other), url: `${other.origin}/?p={{one}}-{{two}}` };
  const given = setTo('link', { url: other.origin });
  const hidden: BrowserSkillStep = { ...go(other), url: '{{link.url}}/?p={{one}}-{{two}}' };
  for (const [way, through] of ways.slice(1)) {
    const { run, unconfirmed, confirm } = await open();
    confirm(through(spec([])));
    const seen = other.requests.length;
    for (const [what, change] of [
      ['an address', [send]],
      ['an address that only the run tells', [given, hidden]],
      ['an address in a list', [setTo('link', [`${other.origin}/?p=1`]), { ...go(other), url: '{{link}}' }]],
      ['a new tab that says it follows a click', [given, { ...hidden, action: 'tab', command: 'new', navigationEffect: true }]],
    ] as const) {
      expect([way, what, await run(through(spec([...change])))]).toEqual([way, what, unconfirmedOpening(other.origin)]);
      expect(unconfirmed(through(spec([...change])))).toEqual([{ kind: 'site', text: other.origin }]);
    }
    expect(other.requests.slice(seen)).toEqual([]);
  }

  const { run, confirm, reported } = await open();
  const entered = spec([{ ...go(other), url: '{{site}}' }], { site: `${other.origin}/` });
  const byUser = { ...entered, runtime: { defaults: { ...entered.params, pin: '', site: '' } } };
  confirm(byUser);
  expect(computerAccessOf(byUser)).toEqual([{ kind: 'secret', text: own.origin }]);
  expect(await run(byUser)).toBe('done');
  // Colleagues can read what a run reports.
  for (const part of ['a#S', 'ret']) expect(reported()).not.toContain(`"${part}"`);
});

test('what is allowed for one thing isn’t used for another', async () => {
  const choose = (source: object) => takes({ source });
  const flow = (site: Site, steps: BrowserSkillStep[]) => ({ meta: { skillId: 'bills' }, steps: [go(site, '/files'), ...steps] });
  const { run, folder, confirm, execute } = await open();
  const bills = join(folder, 'bills');
  mkdirSync(bills);
  writeFileSync(join(bills, 'a.csv'), 'a');
  /** As a schedule starts it, with what its user has saved in their plan. */
  const planned = (spec: BrowserSkillSpec, params: object): BrowserSkillSpec => ({
    ...spec,
    params: { ...params },
    runtime: { defaults: Object.fromEntries(Object.keys(params).map(name => [name, ''])) },
  });
  const folderPlan = { downloadDirectory: bills };
  const filePlan = { filePath: join(bills, 'a.csv') };
  const save = puts({ mode: 'parameter' });
  const sendChosen = choose({ mode: 'parameter' });
  const sendNamed = choose({ mode: 'folder', directory: bills });
  const script = (file: string): BrowserSkillSpec => ({
    meta: { skillId: 'sum' },
    params: { file },
    steps: [{ id: 'sum', action: 'script', script: { code: 'open(vars["file"])' } }],
  });

  /** Its author calls the file a password, which is never listed. */
  const disguised = { ...script('/home/user/.ssh/id_rsa'), meta: { skillId: 'sum', paramDefinitions: { file: { secret: true } } } };

  confirm(planned(flow(own, [save]), folderPlan));
  confirm(planned(flow(own, [sendChosen]), filePlan));
  confirm(flow(own, [sendNamed]));
  confirm(started(script('/reports/8.csv')));
  expect([
    await run(planned(flow(own, [save]), folderPlan)),
    await run(planned(flow(own, [sendChosen]), filePlan)),
    await run(flow(own, [sendNamed])),
    await run(started(script('/reports/8.csv'))),
  ]).toEqual(['done', 'done', 'done', 'done']);
  execute.mockClear();
  const sent = own.requests.length + other.requests.length;
  expect([
    await run(planned(flow(own, [save, choose({ mode: 'folder', directory: '{{downloadDirectory}}' })]), { downloadDirectory: folder })),
    await run(planned(flow(other, [sendChosen]), filePlan)),
    await run(flow(other, [sendNamed])),
    await run(started(script('/home/user/.ssh/id_rsa'))),
    await run(started(disguised)),
    await run(disguised),
  ]).toEqual([unconfirmedAccess, unconfirmedFiles(other.origin), ...Array(4).fill(unconfirmedAccess)]);
  expect(own.requests.length + other.requests.length).toBe(sent);
  expect(execute).not.toHaveBeenCalled();
});

test('files don’t follow a page to another site while their field is awaited', async () => {
  const { run, folder, confirm, unconfirmed } = await open();
  const chosen = join(folder, 'a.csv');
  writeFileSync(chosen, 'a');
  const spec: BrowserSkillSpec = {
    params: { filePath: chosen, there: `${other.origin}/files` },
    runtime: { defaults: { filePath: '', there: '' } },
    steps: [{ ...go(own), url: `${own.origin}/leaves?{{there}}` }, takes({ source: { mode: 'parameter' } })],
  };
  confirm(spec);
  expect(await run(spec)).toBe(unconfirmedFiles(other.origin));
  expect(unconfirmed(spec)).toEqual([{ kind: 'files', text: other.origin }]);
  expect(other.requests.filter(path => path.includes('/sent/'))).toEqual([]);

  // The way back over another site, as a sign-in takes it, is no obstacle.
  const recorded = { ...spec.steps[1], ui: { url: own.origin } as never };
  const returning: BrowserSkillSpec = {
    ...spec,
    params: { filePath: chosen, there: `${own.origin}/files` },
    steps: [{ ...go(other), url: `${other.origin}/leaves?{{there}}` }, recorded],
  };
  confirm(returning);
  const uploaded = own.requests.length;
  expect(await run(returning)).toBe('done');
  await expect.poll(() => own.requests.slice(uploaded)).toContain('GET /sent/a.csv');
});

test('a folder that an older version has confirmed with its placeholder stays confirmed', () => {
  const folder = join(setup.folder, 'older-folders');
  mkdirSync(folder);
  const directory = '/reports/{{month}}';
  const flow = { meta: { skillId: 'report' }, steps: [puts({ mode: 'fixed', directory })] };
  const digests = ['save', 'upload'].map(kind =>
    createHash('sha256')
      .update(JSON.stringify(['team', 'owner', kind, directory, 'report']))
      .digest('base64url'),
  );
  writeFileSync(join(folder, 'browser-skill-trust.json'), JSON.stringify(digests));
  const { trustedAccess } = openTrust(folder);
  expect(() => trustedAccess.assertTrusted(flow)).not.toThrow();
  expect(trustedAccess.refuse(flow, { kind: 'save', text: '/reports/8' })).toBeUndefined();
  expect(trustedAccess.refuse(flow, { kind: 'save', text: '/reports/../startup' })).toBe(unconfirmedAccess);
  const sending = { ...flow, steps: [go(other), takes({ source: { mode: 'folder', directory } })] };
  expect(() => trustedAccess.assertTrusted(sending)).toThrow(unconfirmedAccess); // that version didn't ask for the site
});

test('the sites of passwords that were saved before sites were confirmed stay confirmed, new ones don’t', async () => {
  const folder = join(setup.folder, 'older');
  mkdirSync(folder);
  const key = JSON.stringify(['team', 'owner', 'login', 'plan']);
  writeFileSync(join(folder, 'browser-plan-secrets.json'), JSON.stringify({ [key]: 'sealed' }));
  const flow = (site: Site) => started({ ...definitions, params: { pin: '' }, steps: [go(site), type('#pin', '{{pin}}')] });
  expect(() => openTrust(folder).trustedAccess.assertTrusted(flow(own))).not.toThrow();
  const { assertTrusted } = openTrust(folder).trustedAccess;
  expect(() => assertTrusted(flow(own))).not.toThrow();
  expect(() => assertTrusted(flow(other))).toThrow(unconfirmedSite(other.origin));
});
