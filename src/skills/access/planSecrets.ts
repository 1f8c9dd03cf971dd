/*
 * Keeps the passwords of run plans in one JSON file that maps a key of account, skill and plan to
 * encrypted text in base64. The handlers load it once and then answer from `sealed`, which follows
 * the file after each successful write. `skillsWithSecrets` reads the file afresh and needs only
 * the keys, so it decrypts nothing.
 */
import { join } from 'node:path';
import { browserBridge } from '../../../common/bridge/browser';
import { isRecord } from '../../../common/skill/values';
import type { Ipc } from '../../ipc';
import type { Protection } from '../../shell';
import { openStateFile } from '../../stateFile';

interface Deps {
  ipc: Pick<Ipc, 'handle'>;
  userDataDir: string;
  protection: Protection;
  /** The signed-in account, if any. */
  account(): { enterpriseId: string; userId: string } | undefined;
  log(message: string): void;
}

const openFile = (userDataDir: string, log: (message: string) => void) =>
  openStateFile({
    path: join(userDataDir, 'browser-plan-secrets.json'),
    content: '执行方案的保密内容',
    onFailure: (_sentence, details) => log(details),
  });

/** The skills for which passwords are stored, each with its account. */
export function skillsWithSecrets(userDataDir: string): [enterpriseId: string, userId: string, skillId: string][] {
  const stored = openFile(userDataDir, () => {}).read(isRecord) ?? {};
  // The key '["team","owner","task","plan"]' gives an array that starts with team, owner and task.
  // A skill with two stored plans appears twice.
  return Object.keys(stored as object).map(key => JSON.parse(key));
}

/** Stores the passwords of run plans for unattended runs, encrypted by the system and separately for each account. */
export function handlePlanSecrets({ ipc, userDataDir, protection, account, log }: Deps) {
  const file = openFile(userDataDir, log);
  let sealed = (file.read(isRecord) ?? {}) as Record<string, string>;

  function keyOf(plan?: { skillId: string; planId: string }) {
    const owner = account();
    // A JSON array keeps the parts apart: 'a', 'bc' and 'ab', 'c' give different keys. The account
    // is asked for on each call, so a change of user takes effect at once.
    return owner && JSON.stringify([owner.enterpriseId, owner.userId, String(plan?.skillId), String(plan?.planId)]);
  }

  ipc.handle(browserBridge.readPlanSecrets, plan => {
    const text = sealed[keyOf(plan) ?? ''];
    try {
      return text ? protection.decryptString(Buffer.from(text, 'base64')) : '';
    } catch {
      log('执行方案的保密内容无法解密，需要重新填写');
      return '';
    }
  });

  ipc.handle(browserBridge.writePlanSecrets, given => {
    const key = keyOf(given);
    if (!key) return { ok: false, error: '请先登录' };
    const text = String(given.text ?? '');
    if (!text && !sealed[key]) return { ok: true };
    // Only storing needs encryption; a password can still be removed without it.
    if (text && !protection.isEncryptionAvailable()) return { ok: false, error: '这台电脑没有可用的系统加密服务' };
    const { [key]: _before, ...others } = sealed;
    const next = text ? { ...others, [key]: protection.encryptString(text).toString('base64') } : others;
    if (!file.write(next)) return { ok: false, error: '无法写入本机文件' };
    // Replaced only after the write succeeded, so a failed one leaves memory and file in
    // agreement.
    sealed = next;
    return { ok: true };
  });
}
