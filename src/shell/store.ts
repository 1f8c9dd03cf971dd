import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { SavedSecurity } from '../../common/bridge/index';
import { isRecord } from '../../common/looseValues';
import { openStateFile } from '../stateFile';

export interface LocalState {
  /** The installation's identity. */
  clientId: string;
  deviceId?: string;
  /** Its presence means that this computer is bound. */
  deviceToken?: string;
  deviceName?: string;
  userDisplayName?: string;
  userAvatarUrl?: string;
  enterpriseName?: string;
  securityUserId?: string;
  security?: SavedSecurity;
  securityProfiles?: Record<string, SavedSecurity>;
  /** Settings from an older file, held back until the server identifies their owner. */
  legacySecurity?: { deviceToken: string; security: SavedSecurity };
  zaruSessions?: Record<string, unknown>;
  browserBookmarks?: unknown[];
  browserBookmarkFolders?: unknown[];
  browserZoomFactor?: number;
  [field: string]: unknown;
}

/** The operating system's encryption for short strings: Electron's `safeStorage`. */
export interface Protection {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(bytes: Buffer): string;
}

interface Options {
  userDataDir: string;
  protection: Protection;
  /** Called when the file can't be read or written, with a sentence for the user. Changes are still kept in memory. */
  onFailure(sentence: string, details?: string): void;
}

const survivesUnbinding = [
  'clientId',
  'browserBookmarks',
  'browserBookmarkFolders',
  'browserZoomFactor',
  'securityProfiles',
  'legacySecurity',
] as const;
const sealed = 'protected:';

/** The application's local state: one small file, read once and rewritten after every change. */
export function createStore({ userDataDir, protection, onFailure }: Options) {
  const file = openStateFile({ path: join(userDataDir, 'desktop-agent-state.json'), content: '这台电脑的绑定、权限设置和书签', onFailure });
  let isStored = true;
  let state = openTokens((file.read(isRecord) ?? {}) as Partial<LocalState>);

  // Tokens are unencrypted only in memory. If encryption is unavailable, they are not written to the file.
  function seal(token?: string) {
    if (!token) return token;
    try {
      return protection.isEncryptionAvailable() ? sealed + protection.encryptString(token).toString('base64') : undefined;
    } catch {
      return undefined; // encryption failed, so the token is not written
    }
  }
  function open(token?: string) {
    if (!token?.startsWith(sealed)) return token; // unencrypted in files from older versions
    try {
      return protection.decryptString(Buffer.from(token.slice(sealed.length), 'base64'));
    } catch {
      onFailure('设备凭证无法解密，需要重新绑定');
      return undefined;
    }
  }
  function openTokens(stored: Partial<LocalState>): Partial<LocalState> {
    const { deviceToken, legacySecurity } = stored;
    return {
      ...stored,
      deviceToken: open(deviceToken),
      legacySecurity: legacySecurity && { ...legacySecurity, deviceToken: open(legacySecurity.deviceToken) ?? '' },
    };
  }

  function replace(next: Partial<LocalState>) {
    state = structuredClone(next);
    const { deviceToken, legacySecurity } = state;
    isStored = file.write({
      ...state,
      deviceToken: seal(deviceToken),
      legacySecurity: legacySecurity && { ...legacySecurity, deviceToken: seal(legacySecurity.deviceToken) ?? '' },
    });
  }
  const getState = () => structuredClone(state) as LocalState;
  const profileOf = (userId: string) =>
    state.securityProfiles && Object.hasOwn(state.securityProfiles, userId) ? state.securityProfiles[userId] : undefined;

  if (state.security && !state.securityUserId) {
    const { security, ...rest } = state;
    replace({ ...rest, legacySecurity: { deviceToken: state.deviceToken ?? '', security } });
  }
  if (!state.clientId) replace({ ...state, clientId: randomBytes(16).toString('hex') });

  return {
    /** Returns a copy; the other operations also copy what they return and store. */
    getState,

    /** A field that is given as undefined is removed. */
    saveState(patch: Partial<LocalState>) {
      let change = patch;
      if ('security' in patch) {
        const userId = state.securityUserId;
        if (!userId) throw new Error('请先登录并完成设备绑定，再保存操作权限');
        const { [userId]: _replaced, ...others } = state.securityProfiles ?? {};
        change = { ...patch, securityProfiles: patch.security ? { ...others, [userId]: patch.security } : others };
      }
      replace({ ...state, ...change });
      return getState();
    },

    /** Forgets the binding and its user; the users' settings, the browser's data and the installation's identity stay. */
    clearState() {
      replace(Object.fromEntries(survivesUnbinding.flatMap(name => (state[name] === undefined ? [] : [[name, state[name]]]))));
    },

    /** False while the file lacks the newest changes: they are then lost when the application ends. */
    isStored: () => isStored,

    getClientId: () => state.clientId as string,

    /** Activates a user's own settings. The id must come from the server. */
    activateSecurityUser(userId: string) {
      if (typeof userId !== 'string' || !userId.trim()) throw new Error('缺少安全设置所属用户');
      replace({ ...state, securityUserId: userId, security: profileOf(userId) });
    },

    /** Assigns legacy settings to their owner, identified by the device token they were used with. */
    migrateLegacySecurity(userId: string, verifiedDeviceToken: string) {
      const { legacySecurity, ...rest } = state;
      if (!legacySecurity || !userId || !verifiedDeviceToken || legacySecurity.deviceToken !== verifiedDeviceToken) return;
      replace({ ...rest, securityProfiles: { ...state.securityProfiles, [userId]: profileOf(userId) ?? legacySecurity.security } });
    },

    /** Deactivates the user's settings and treats the computer as unbound until its owner is identified again. */
    suspendBinding() {
      const { security: _security, securityUserId: _userId, deviceToken: _token, ...rest } = state;
      replace(rest);
    },
  };
}
export type Store = ReturnType<typeof createStore>;
