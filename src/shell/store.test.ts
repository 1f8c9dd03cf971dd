import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore, type LocalState, type Protection } from './store';

const settings = (folder: string) => ({
  allowedDirs: [folder],
  allowShell: true,
  allowNetwork: true,
  allowSubagents: true,
  allowOpenApps: false,
  allowComputerUse: true,
});
const reversed = (text: string) => [...text].reverse().join('');
const protection: Protection = {
  isEncryptionAvailable: () => true,
  encryptString: text => Buffer.from(reversed(text)),
  decryptString: bytes => reversed(bytes.toString()),
};

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'store-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const path = () => join(folder, 'desktop-agent-state.json');
const onFile = (): Partial<LocalState> => JSON.parse(readFileSync(path(), 'utf8'));
const open = (options: Partial<Parameters<typeof createStore>[0]> = {}) =>
  createStore({ userDataDir: folder, protection, onFailure: () => {}, ...options });

test("each user's settings survive sign-out, restart and other users", () => {
  const first = open();
  const clientId = first.getClientId();
  expect(clientId).toMatch(/^[0-9a-f]{32}$/);
  first.saveState({ deviceToken: 'T1', deviceName: 'PC', zaruSessions: { a: {} }, browserZoomFactor: 1.5 });
  first.activateSecurityUser('ann');
  first.saveState({ security: settings('/ann') });
  first.activateSecurityUser('bob');
  expect(first.getState().security).toBeUndefined();
  first.saveState({ security: settings('/bob') });
  first.clearState();

  const second = open();
  expect(second.getState()).toEqual({
    clientId,
    browserZoomFactor: 1.5,
    securityProfiles: { ann: settings('/ann'), bob: settings('/bob') },
  });
  second.activateSecurityUser('ann');
  expect(second.getState().security).toEqual(settings('/ann'));
  second.saveState({ deviceToken: 'T2', deviceName: 'PC' });
  second.suspendBinding();
  expect(second.getState()).toMatchObject({ deviceName: 'PC' });
  expect(second.getState()).not.toHaveProperty('deviceToken');
  expect(() => second.saveState({ security: settings('/x') })).toThrow('请先登录并完成设备绑定，再保存操作权限');
  expect(() => second.activateSecurityUser(' ')).toThrow('缺少安全设置所属用户');
});

test('values passed in and returned are copies', () => {
  const store = open();
  const bookmarks = [{ url: 'a' }];
  store.saveState({ browserBookmarks: bookmarks });
  bookmarks[0].url = 'b';
  (store.getState().browserBookmarks as { url: string }[])[0].url = 'c';
  expect(store.getState().browserBookmarks).toEqual([{ url: 'a' }]);
  store.saveState({ browserBookmarks: undefined });
  expect(onFile()).not.toHaveProperty('browserBookmarks');
});

test('settings in the older format go only to the owner of their token', () => {
  const older = { clientId: 'c'.repeat(32), deviceToken: 'T', security: settings('/old') };
  const migrated = (securityProfiles?: object) => {
    writeFileSync(path(), JSON.stringify({ ...older, securityProfiles }));
    const store = open();
    expect(store.getState().security).toBeUndefined();
    store.clearState();
    store.migrateLegacySecurity('ann', 'another');
    expect(store.getState().securityProfiles).toEqual(securityProfiles);
    const restarted = open();
    restarted.migrateLegacySecurity('ann', 'T');
    expect(restarted.getState()).not.toHaveProperty('legacySecurity');
    return restarted.getState().securityProfiles;
  };
  expect(migrated()).toEqual({ ann: settings('/old') });
  expect(migrated({ ann: settings('/own') })).toEqual({ ann: settings('/own') });
});

test('a device token reaches the file only in protected form, or not at all', () => {
  writeFileSync(path(), JSON.stringify({ deviceToken: 'plain-token' }));
  const store = open();
  expect(store.getState().deviceToken).toBe('plain-token');
  expect(readFileSync(path(), 'utf8')).not.toContain('plain-token');
  expect(open().getState().deviceToken).toBe('plain-token');

  const unprotected = open({ protection: { ...protection, isEncryptionAvailable: () => false } });
  unprotected.saveState({ deviceToken: 'new-token' });
  expect(unprotected.getState().deviceToken).toBe('new-token');
  expect(onFile()).not.toHaveProperty('deviceToken');
});

test.each([
  ['torn', '{"clientId":"abc","browserBookm'],
  ['foreign', '[1, 2]'],
  ['empty', ''],
])('a %s file is set aside with its content, and the application continues', (_kind, text) => {
  writeFileSync(path(), text);
  const onFailure = vi.fn();
  const store = open({ onFailure });
  expect(onFailure.mock.calls).toEqual([['这台电脑的绑定、权限设置和书签已重置，因为保存它的文件损坏了', expect.stringContaining(path())]]);
  expect(onFile()).toEqual({ clientId: store.getClientId() });
  const aside = readdirSync(folder).filter(name => name.includes('damaged'));
  expect(aside.map(name => readFileSync(join(folder, name), 'utf8'))).toEqual([text]);
});

test('when the file cannot be written, the old file is kept, memory keeps the change and the reason is reported', () => {
  const onFailure = vi.fn();
  const store = open({ onFailure });
  // a folder at this path makes the write fail even for root, which ignores permissions
  mkdirSync(`${path()}.new`);
  chmodSync(folder, 0o500);
  try {
    store.saveState({ deviceName: 'PC' });
  } finally {
    chmodSync(folder, 0o700);
  }
  expect([store.getState().deviceName, store.isStored()]).toEqual(['PC', false]);
  expect(onFile()).toEqual({ clientId: store.getClientId() });
  expect(onFailure).toHaveBeenCalledWith(
    expect.stringMatching(/^这台电脑的绑定、权限设置和书签没有保存：(?!.*E[A-Z]+:)/),
    expect.stringContaining(path()),
  );
  rmSync(`${path()}.new`, { recursive: true, force: true });
  store.saveState({ browserZoomFactor: 1 });
  expect(onFile()).toMatchObject({ deviceName: 'PC', browserZoomFactor: 1 });
  expect(store.isStored()).toBe(true);
});
