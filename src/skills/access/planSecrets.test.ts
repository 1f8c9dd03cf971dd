/*
 * Runs the read and write handlers for plan passwords against a temporary folder, with a simulated
 * ipc and system encryption. Each `open` registers new handlers that load the file again, so two
 * calls on one folder behave like two starts of the app and share only what was written.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { browserBridge } from '../../../common/bridge/browser';
import type { Ipc } from '../../ipc';
import { handlePlanSecrets } from './planSecrets';

function folder() {
  const path = mkdtempSync(join(tmpdir(), 'secrets-'));
  onTestFinished(() => rmSync(path, { recursive: true }));
  return path;
}

function open(userDataDir: string, userId: string, isAvailable = true) {
  const handlers = new Map<object, (given: object) => unknown>();
  const ipc = { handle: (method: object, handler: never) => handlers.set(method, handler) } as unknown as Ipc;
  // Handlers are found by the bridge method object itself, the same key they were registered
  // under.
  const ask = (method: object, text?: string) => handlers.get(method)?.({ skillId: 'skill', planId: 'plan', text });
  const protection = {
    isEncryptionAvailable: () => isAvailable,
    // Reversed bytes are enough to show that the stored text went through `encryptString`.
    encryptString: (text: string) => Buffer.from(text).reverse(),
    decryptString: (bytes: Buffer) => bytes.reverse().toString(),
  };
  handlePlanSecrets({ ipc, userDataDir, protection, account: () => ({ enterpriseId: 'team', userId }), log() {} });
  return {
    read: () => ask(browserBridge.readPlanSecrets),
    write: (text: string) => ask(browserBridge.writePlanSecrets, text),
  };
}

test('a password survives a restart, encrypted and for its own account only, until it is removed', async () => {
  const path = folder();
  await open(path, 'a').write('龙井-2026');
  const stored = readFileSync(join(path, readdirSync(path)[0]), 'utf8');
  // The module stores base64, so a password that skipped encryption would show up only in the
  // second form.
  expect([stored.includes('龙井'), stored.includes(Buffer.from('龙井-2026').toString('base64'))]).toEqual([false, false]);
  expect([await open(path, 'a').read(), await open(path, 'b').read()]).toEqual(['龙井-2026', '']);
  await open(path, 'a').write('');
  expect(await open(path, 'a').read()).toBe('');
});

test('without system encryption nothing is stored, and the caller is informed', async () => {
  const path = folder();
  expect(await open(path, 'a', false).write('龙井-2026')).toMatchObject({ ok: false });
  // The refusal comes before the file is written, so not even an empty one appears.
  expect(readdirSync(path)).toEqual([]);
});
