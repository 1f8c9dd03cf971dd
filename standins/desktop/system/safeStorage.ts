/*
 * Encrypts strings with AES-256-GCM under a key file in the user data folder, which is created at
 * the first use. The result is the 12-byte nonce, the 16-byte tag and then the encrypted text, and
 * decrypting cuts at the same offsets. Without that key file, earlier results can't be decrypted.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SafeStorage } from 'electron';
import { app } from '../app/app';

/** Stands in for the operating system's key: a file that only its owner can read. */
function key(): Buffer {
  const path = join(app.getPath('userData'), 'safe-storage.key');
  try {
    return readFileSync(path);
  } catch {
    const made = randomBytes(32);
    try {
      // The flag `wx` fails if the file exists, so a second instance can't overwrite a key that
      // may already be in use.
      writeFileSync(path, made, { mode: 0o600, flag: 'wx' });
      return made;
    } catch {
      return readFileSync(path); // another instance created the key first
    }
  }
}

export const safeStorage = {
  isEncryptionAvailable: () => true,
  encryptString(text) {
    // GCM needs a new nonce for each message under the same key.
    const start = randomBytes(12);
    const cipher = createCipheriv('aes-256-gcm', key(), start);
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([start, cipher.getAuthTag(), body]);
  },
  decryptString(encrypted) {
    const cipher = createDecipheriv('aes-256-gcm', key(), encrypted.subarray(0, 12));
    // The tag must be set before `final`, which throws if the data or the key doesn't match it.
    cipher.setAuthTag(encrypted.subarray(12, 28));
    return Buffer.concat([cipher.update(encrypted.subarray(28)), cipher.final()]).toString('utf8');
  },
} satisfies Partial<SafeStorage>;
