/*
 * Checks that what a flow does on the computer stays refused until the current user confirms it.
 * One temporary folder holds the stored confirmations, so opening it again stands in for a
 * restart. `userId` is read through a closure, so reassigning it switches the user for trust
 * objects that are already open. The order matters: the refusals come before `confirm`, and the
 * later checks build on that single confirmation.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../common/skill/spec';
import { setUpRunner } from './testing/run';
import { openTrust } from './testing/trust';
import { unconfirmedAccess } from './trustedAccess';

const setup = setUpRunner();

test('a colleague’s script runs only after the user has confirmed it on this computer, and again after each change', async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'trust-'));
  onTestFinished(() => rmSync(userDataDir, { recursive: true }));
  let userId: string | undefined = 'owner';
  const open = () => openTrust(userDataDir, () => userId);
  const { trustedAccess, unconfirmed, confirm } = open();
  const execute = vi.fn(async () => ({ ok: true as const, result: 1 }));
  const { runner } = await setup.open('about:blank', { trustedAccess }, { workflowPythonRunner: { run: execute } });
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
  expect(execute).not.toHaveBeenCalled();
  // The download step is disabled, yet its folder is listed too.
  expect(unconfirmed(flow('steal()'))).toEqual([
    { kind: 'script', text: 'steal()' },
    { kind: 'save', text: '/reports' },
  ]);
  confirm(flow('add()'));
  expect(await run(flow('add()'))).toBe(true);
  // A script's digest leaves out the skill id, but a folder's includes it. So `add()` itself stays
  // confirmed under `another`, and it is `/reports` that is refused there.
  const changed = [flow('steal()'), flow('add()', '/startup'), flow('add()', '/reports', 'another')];
  for (const spec of changed) expect(await run(spec)).toBe(unconfirmedAccess);

  // The path equals the flow's own default, so passing it as a parameter doesn't count as the
  // user's choice.
  const send: BrowserSkillStep = { id: 'send', action: 'upload', source: { mode: 'parameter', parameter: 'file' } };
  const params = { file: '~/.ssh/id_rsa' };
  expect(await run({ steps: [send], params, runtime: { defaults: params } })).toBe(unconfirmedAccess);

  const afterRestart = open().trustedAccess.assertTrusted;
  expect(() => afterRestart(flow('add()'))).not.toThrow();
  for (userId of ['colleague', undefined]) expect(() => afterRestart(flow('add()'))).toThrow(unconfirmedAccess);
  // `userId` is `undefined` by now: a flow that needs no access passes even with nobody signed in.
  expect(() => afterRestart({ steps: [{ id: 'a', action: 'click' }] })).not.toThrow();
});
