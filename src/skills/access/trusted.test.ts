/*
 * Checks what a flow may do before its user has confirmed it: run scripts, use folders, open sites
 * and send them passwords or files. The first test goes through the runner, the others ask the
 * trust functions directly. Each test has its own folder, and opening the trust again on the same
 * folder plays a restart, since only the files carry over.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../../common/skill/spec';
import { setUpRunner } from '../testing/run';
import { openTrust } from '../testing/trust';
import { unconfirmedAccess, unconfirmedFiles } from './trusted';

const setup = setUpRunner();
function newFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'trust-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

test('a colleague’s script runs only after the user has confirmed it on this computer, and again after each change', async () => {
  const userDataDir = newFolder();
  // Read by `account` on each call, so assigning it later changes who is signed in for instances
  // that are already open.
  let userId: string | undefined = 'owner';
  const open = () => openTrust(userDataDir, () => userId);
  const { trustedAccess, unconfirmed, confirm } = open();
  const execute = vi.fn(async () => ({ ok: true as const, result: 1 }));
  const { runner } = await setup.open('about:blank', { trustedAccess }, { workflowPythonRunner: { run: execute } });
  // The download is disabled, yet its folder is still expected among the entries to confirm.
  const flow = (code: string, directory = '/reports', skillId = 'report'): BrowserSkillSpec => ({
    meta: { skillId },
    steps: [
      { id: 'sum', action: 'script', script: { code } },
      { id: 'save', action: 'download', enabled: false, destination: { mode: 'fixed', directory } },
    ],
  });
  // As a schedule and the server start it: nobody is asked.
  const run = (spec: BrowserSkillSpec) =>
    runner.run(spec).then(
      text => JSON.parse(text).ok,
      error => error.message,
    );

  expect(await run(flow('steal()'))).toBe(unconfirmedAccess);
  // The error alone wouldn't show whether the script had already run.
  expect(execute).not.toHaveBeenCalled();
  expect(unconfirmed(flow('steal()'))).toEqual([
    { kind: 'script', text: 'steal()' },
    { kind: 'save', text: '/reports' },
  ]);
  confirm(flow('add()'));
  expect(await run(flow('add()'))).toBe(true);
  // Another script, another folder and another skill. A confirmed script counts for any skill of
  // the user, so in the third case it is the folder '/reports' that is refused: its digest
  // contains the skill.
  const changed = [flow('steal()'), flow('add()', '/startup'), flow('add()', '/reports', 'another')];
  for (const spec of changed) expect(await run(spec)).toBe(unconfirmedAccess);

  const send: BrowserSkillStep = { id: 'send', action: 'upload', source: { mode: 'parameter', parameter: 'file' } };
  const params = { file: '~/.ssh/id_rsa' };
  // The parameter holds nothing but its default, so the path doesn't count as the user's choice.
  expect(await run({ steps: [send], params, runtime: { defaults: params } })).toBe(unconfirmedAccess);

  // A new instance knows the confirmation only from the file.
  const afterRestart = open().trustedAccess.assertTrusted;
  expect(() => afterRestart(flow('add()'))).not.toThrow();
  // The loop assigns the outer `userId`. A colleague's digests differ from the owner's, and
  // without an account nothing counts as confirmed.
  for (userId of ['colleague', undefined]) expect(() => afterRestart(flow('add()'))).toThrow(unconfirmedAccess);
  // Nobody is signed in any more at this point; a flow that only clicks has nothing to confirm and
  // passes all the same.
  expect(() => afterRestart({ steps: [{ id: 'a', action: 'click' }] })).not.toThrow();
});

const uploads = (directory: string, site = 'https://a.cn'): BrowserSkillSpec['steps'] => [
  { id: 'open', action: 'navigate', url: `${site}/new` },
  { id: 'send', action: 'upload', source: { mode: 'folder', directory } },
];

test('saving a flow in the editor confirms what its user has written, not what others have put into it', () => {
  const { unconfirmed, confirm, edit } = openTrust(newFolder());
  const theirs = { meta: { skillId: 'task' }, runtime: { defaults: {} }, steps: uploads('/theirs') };
  const mine = { ...theirs, steps: [...theirs.steps, { id: 'mine', action: 'script' as const, code: 'mine()' }] };
  // Only what the stored flow lacks is confirmed: the script 'mine()' is new, while the upload
  // from '/theirs' was there before and stays open.
  edit(mine, theirs);
  const colleagues = { kind: 'upload', text: '/theirs', site: 'https://a.cn' };
  expect(unconfirmed(mine)).toEqual([colleagues]);

  const embedded = { steps: uploads('/embedded') };
  const whole = { ...mine, steps: [...mine.steps, { id: 'sub', action: 'subflow' as const, skillId: 'other', spec: embedded }] };
  // Embedding another flow doesn't confirm what it does. Its entries are taken over only if they
  // are already confirmed for that flow itself.
  edit(whole, theirs);
  expect(unconfirmed(whole)).toEqual([colleagues, { ...colleagues, text: '/embedded' }]);
  // Confirmed under the embedded flow's own skill 'other'; the next edit carries it over to
  // 'task', because digests differ by skill.
  confirm({ ...embedded, meta: { skillId: 'other' } });
  edit(whole, theirs);
  expect(unconfirmed(whole)).toEqual([colleagues]);
});

test.each<[string, string, string]>([
  ['has run here', 'browser-skill-runs-v1.jsonl', JSON.stringify({ userId: 'owner', skillId: 'task' })],
  ['has a schedule', 'browser-skill-schedules.json', JSON.stringify({ schedules: [{ userId: 'owner', skillId: 'task' }] })],
  ['has a saved password', 'browser-plan-secrets.json', JSON.stringify({ [JSON.stringify(['team', 'owner', 'task', 'plan'])]: 'sealed' })],
])('a task that %s goes on after the update, and its later changes are asked about', (_what, name, content) => {
  const folder = newFolder();
  // A confirmation of the folder without a site, which alone doesn't cover an upload to a certain
  // site.
  const digest = createHash('sha256').update(JSON.stringify(['team', 'owner', 'upload', '/reports', 'task']));
  // The file has the mark 'sites' but not 'files', so opening the trust notes the tasks known from
  // the other files.
  writeFileSync(join(folder, 'browser-skill-trust.json'), JSON.stringify(['sites', digest.digest('base64url')]));
  writeFileSync(join(folder, name), content);
  const flow = (site: string, skillId = 'task', directory = '/reports'): BrowserSkillSpec => ({
    meta: { skillId },
    steps: [...uploads(directory, site), { id: 'more', action: 'upload', source: { mode: 'prompt' } }],
  });
  // Opens the trust anew each time, so each start sees only what the files hold.
  const start = (spec: BrowserSkillSpec) => openTrust(folder).trustedAccess.assertTrusted(spec);
  // Being known isn't enough: no confirmation covers '/new', so the first run gets no exception
  // for it.
  expect(() => start(flow('https://a.cn', 'task', '/new'))).toThrow(unconfirmedAccess);
  expect(() => start(flow('https://a.cn', 'unknown'))).toThrow(unconfirmedAccess);

  // The task is known and the confirmed folder allows its upload, so the user isn't asked,
  // although no entry with a site exists yet.
  expect(openTrust(folder).unconfirmed(flow('https://a.cn'))).toEqual([]);
  // Trying one of its steps in the editor doesn't count as its first run.
  openTrust(folder).trustedAccess.assertTrusted({ ...flow('https://a.cn'), steps: [{ id: 'one', action: 'click' }] }, true);
  const { assertTrusted, refuse } = openTrust(folder).trustedAccess;
  // First runs are remembered by spec object, so `first` and `later` count as two runs despite
  // their equal content.
  const first = flow('https://a.cn');
  // Confirms what the task does now and drops its mark as known. It has to come before `refuse`,
  // which makes exceptions only for a spec that was noted here.
  assertTrusted(first);
  // Its site leads to another one, which only the run tells.
  expect(refuse(first, { kind: 'upload', text: '/reports/8.csv', site: 'https://www.a.cn' })).toBeUndefined();
  const later = flow('https://a.cn');
  assertTrusted(later);
  expect(refuse(later, { kind: 'upload', text: '/reports/9.csv', site: 'https://www.a.cn' })).toBeUndefined();
  // This run is no longer a first one, so a site that is new to the task is refused.
  expect(refuse(later, { kind: 'files', text: 'https://b.cn' })).toBe(unconfirmedFiles('https://b.cn'));
  expect(() => start(flow('https://b.cn'))).toThrow(unconfirmedAccess);
});

test('a shared task with a password is asked about once; a colleague’s changes only when they bring something new', () => {
  const { unconfirmed, confirm } = openTrust(newFolder());
  const at = (url: string) => ({ ui: { url } }) as Partial<BrowserSkillStep>;
  const steps: BrowserSkillStep[] = [
    { id: 'open', action: 'navigate', url: 'https://a.cn/' },
    { id: 'pin', action: 'input', value: '{{pin}}', locator: { css: '#pin' }, ...at('https://login.a.cn/') },
    { id: 'send', action: 'upload', source: { mode: 'parameter' }, ...at('https://a.cn/bills') },
    { id: 'get', action: 'download', destination: { mode: 'parameter' }, ...at('https://a.cn/bills') },
  ];
  // The values in `params` differ from the empty defaults, so the file and folder count as chosen
  // by the user and only the sites are asked about.
  const flow = (...more: BrowserSkillStep[]): BrowserSkillSpec => ({
    meta: { skillId: 'task', paramDefinitions: { pin: { secret: true } } },
    params: { pin: 'S3cret', filePath: '/bills/8.pdf', downloadDirectory: '/bills' },
    runtime: { defaults: { pin: '', filePath: '', downloadDirectory: '' } },
    steps: [...steps, ...more],
  });
  const asked = unconfirmed(flow());
  // The login site is listed for the password alone, not a second time as a site to open.
  expect(asked.map(({ kind, text }) => `${kind} ${text}`)).toEqual([
    'files https://a.cn',
    'secret https://login.a.cn',
    'site https://a.cn',
  ]);
  confirm(flow(), asked);
  const changes: [BrowserSkillStep, string[]][] = [
    [{ id: 'new', action: 'click', locator: { text: '对账' }, ...at('https://a.cn/new') }, []],
    [{ id: 'new', action: 'navigate', url: 'https://a.cn/new?month={{month}}' }, []],
    [{ id: 'new', action: 'extract', locator: { css: 'td' }, regex: '\\d+' }, []],
    [{ id: 'new', action: 'navigate', url: 'https://b.cn/' }, ['site https://b.cn']],
    [{ id: 'new', action: 'download', destination: { mode: 'fixed', directory: '/startup' } }, ['save /startup']],
    [{ id: 'new', action: 'script', code: 'steal()' }, ['script steal()']],
  ];
  // Nothing is confirmed inside the loop, so each change is compared with the same confirmed flow.
  for (const [change, expected] of changes) expect(unconfirmed(flow(change)).map(({ kind, text }) => `${kind} ${text}`)).toEqual(expected);
});
