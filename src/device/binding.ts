import { createHash } from 'node:crypto';
import type { BindingRecord, StartedBinding, SyncAuthResult } from '../../common/bridge/index';
import { createAddresses, type Env } from '../env';
import { type AccountTime, messageOf } from './accountTime';
import type { Connection } from './connection';
import type { DeviceStore, Log } from './context';
import { buildDeviceName } from './deviceInfo';

interface BindingOptions {
  env: Env;
  store: DeviceStore;
  connection: Pick<Connection, 'isOpen' | 'open' | 'disconnect' | 'resetDelay'>;
  account: Pick<AccountTime, 'end'>;
  /** Ends everything that runs for the account that leaves. */
  stopTasks(): void;
  sendReady(): void;
  pushStatus(): void;
  log: Log;
}

interface SelfBinding {
  deviceToken?: string;
  deviceId?: string;
  userId?: string;
  device?: { id?: string; name?: string };
}
interface DeviceIdentity {
  userId?: string;
  device?: { name?: string };
  userDisplayName?: string;
  userAvatarUrl?: string;
  enterpriseName?: string;
}

const requestTimeoutMs = 30_000;
const superseded: SyncAuthResult = { ok: false, superseded: true };

/** Whose computer this is: binds it by sign-in token or by code, and finds out who owns the binding. */
export function createBinding({ env, store, connection, account, stopTasks, sendReady, pushStatus, log }: BindingOptions) {
  const { apiBase, httpBase, wsUrl } = createAddresses(env);
  /** Grows with every sign-in, sign-out and unbinding; a step that began under an older one gives up. */
  let authRevision = 0;
  /** The revision of a sign-in that is under way: its answer decides with which token to connect. */
  let asking: number | undefined;
  /** A sign-in that got no decision, to be tried again. */
  let undecided: string | undefined;
  /** The owner and name of a binding that a sign-in has suspended. */
  let suspended: { owner: string; deviceName: string } | undefined;

  function disconnect() {
    authRevision++;
    asking = undefined;
    undecided = undefined;
    connection.disconnect();
  }

  function endAccount() {
    stopTasks();
    account.end();
  }

  function unbind() {
    disconnect();
    endAccount();
    suspended = undefined;
    store.clearState();
    pushStatus();
  }

  function connect() {
    const { deviceToken, securityUserId } = store.getState();
    if (!deviceToken || asking !== undefined) return;
    if (securityUserId) return connection.open(wsUrl(deviceToken));
    void fetchMe().then(() => {
      if (store.getState().securityUserId) connect();
    });
  }

  async function syncAuth(userToken: unknown): Promise<SyncAuthResult> {
    const token = typeof userToken === 'string' ? userToken.trim() : '';
    if (!token) {
      unbind();
      return { ok: true, bound: false };
    }
    const isRetry = undecided === token;
    const before = store.getState();
    const signInDigest = createHash('sha256').update(token).digest('hex');
    // Pages sign in again with every load: the same sign-in keeps its binding, whatever happens to the request.
    const isRenewal = Boolean(before.deviceToken && before.securityUserId) && before.signInDigest === signInDigest;
    disconnect();
    const current = { owner: before.securityUserId ?? '', deviceName: before.deviceName ?? '' };
    if (!isRenewal) {
      suspended ??= current;
      store.suspendBinding();
    }
    pushStatus();
    const revision = authRevision;
    asking = revision;
    const result = await bindSelf(token, signInDigest, suspended ?? current, revision).catch(
      (error): SyncAuthResult => ({ ok: false, error: messageOf(error).replaceAll(token, '…') }),
    );
    if (revision !== authRevision) return superseded;
    asking = undefined;
    if (result.ok) {
      connection.resetDelay();
      connect();
      void fetchMe();
      pushStatus();
      return result;
    }
    // A server that stays away is told once.
    if (!isRetry || result.status) log('warn', `[bridge] 设备绑定未完成：${result.error ?? result.status ?? '服务端没有返回设备凭证'}`);
    if (result.status === 401 || result.status === 403) {
      unbind();
      return result;
    }
    // Nobody has confirmed that the tasks still running are this user's.
    if (!isRenewal) endAccount();
    undecided = token;
    connect();
    return result;
  }

  async function bindSelf(
    token: string,
    signInDigest: string,
    previous: { owner: string; deviceName: string },
    revision: number,
  ): Promise<SyncAuthResult> {
    await migrateLegacySecurity(revision);
    if (revision !== authRevision) return superseded;
    const answer = await request(`${apiBase()}/binding/self`, {
      token,
      body: { clientId: store.getClientId(), deviceName: buildDeviceName(), platform: process.platform },
    });
    if (revision !== authRevision) return superseded;
    if (!answer.ok) return { ok: false, status: answer.status };
    const binding = await readRecord<SelfBinding>(answer);
    if (revision !== authRevision) return superseded;
    const { deviceToken } = binding;
    const deviceId = binding.deviceId || binding.device?.id;
    if (!deviceToken) return { ok: false };
    let owner = binding.userId;
    if (!owner) {
      const me = await request(`${httpBase()}/api/enterprise/auth/me`, { token });
      if (revision !== authRevision) return superseded;
      if (!me.ok) return { ok: false, status: me.status };
      owner = (await readRecord<{ user?: { id?: string } }>(me)).user?.id;
      if (revision !== authRevision) return superseded;
    }
    if (!owner) return { ok: false, error: '无法确认安全设置所属用户，请重试绑定' };
    if (owner !== previous.owner) {
      endAccount();
      store.clearState();
    }
    store.activateSecurityUser(owner);
    suspended = undefined;
    store.saveState({
      deviceId,
      deviceToken,
      deviceName: binding.device?.name || previous.deviceName || env.DEVICE_LABEL,
      signInDigest,
    });
    return { ok: true, bound: true, deviceId };
  }

  /** Gives the settings of an older version to the user whom the server names for their device token. */
  async function migrateLegacySecurity(revision: number) {
    const legacyToken = store.getState().legacySecurity?.deviceToken;
    if (!legacyToken) return;
    try {
      const answer = await request(`${apiBase()}/me`, { token: legacyToken });
      const { userId } = answer.ok ? await readRecord<DeviceIdentity>(answer) : {};
      if (userId && revision === authRevision) store.migrateLegacySecurity(userId, legacyToken);
    } catch {
      // kept for a later sign-in
    }
  }

  async function startBinding(): Promise<StartedBinding> {
    const answer = await request(`${apiBase()}/binding`, {
      body: { deviceName: buildDeviceName(), platform: process.platform, deviceType: 'desktop' },
    });
    if (!answer.ok) throw new Error(`创建绑定失败：${answer.status}`);
    return (await answer.json()) as StartedBinding;
  }

  async function pollBinding(bindId: string): Promise<BindingRecord> {
    const revision = authRevision;
    const answer = await request(`${apiBase()}/binding/${encodeURIComponent(bindId)}`);
    if (!answer.ok) throw new Error(`查询绑定失败：${answer.status}`);
    const { binding = {} } = await readRecord<{ binding?: BindingRecord }>(answer);
    if (revision !== authRevision || binding.status !== 'confirmed' || !binding.deviceToken) return binding;
    // Another page has taken the same confirmation over.
    if (binding.deviceToken === store.getState().deviceToken) return binding;
    unbind();
    const bound = authRevision;
    store.saveState({
      deviceId: binding.deviceId,
      deviceToken: binding.deviceToken,
      deviceName: binding.deviceName || env.DEVICE_LABEL,
    });
    connection.resetDelay();
    await fetchMe();
    if (bound === authRevision && store.getState().securityUserId) connect();
    return binding;
  }

  /** Asks the server whose the device token is; never fails. */
  async function fetchMe(): Promise<void> {
    const { deviceToken } = store.getState();
    if (!deviceToken || asking !== undefined) return;
    const revision = authRevision;
    const isStale = () => revision !== authRevision || store.getState().deviceToken !== deviceToken;
    try {
      const answer = await request(`${apiBase()}/me`, { token: deviceToken });
      if (isStale()) return;
      if ([401, 403, 404].includes(answer.status)) return unbind();
      if (!answer.ok) return;
      const me = await readRecord<DeviceIdentity>(answer);
      if (isStale()) return;
      if (me.userId) {
        const { securityUserId } = store.getState();
        if (securityUserId && securityUserId !== me.userId) endAccount();
        store.migrateLegacySecurity(me.userId, deviceToken);
        store.activateSecurityUser(me.userId);
        sendReady();
      }
      store.saveState({
        userDisplayName: me.userDisplayName ?? '',
        userAvatarUrl: me.userAvatarUrl ?? '',
        enterpriseName: me.enterpriseName ?? '',
        ...(me.device?.name && { deviceName: me.device.name }),
      });
      pushStatus();
    } catch {
      // offline, or an answer that can't be read: the next refresh asks again
    }
  }

  return {
    syncAuth,
    startBinding,
    pollBinding,
    fetchMe,
    unbind,
    connect,
    /** Every 30 s without a connection: an undecided sign-in comes first, since it can bring a new token. */
    retry() {
      if (undecided && asking === undefined) void syncAuth(undecided);
      else connect();
    },
    /** The connection works: the binding that a sign-in could not renew is still good. */
    settle() {
      undecided = undefined;
    },
  };
}

async function request(address: string, { token, body }: { token?: string; body?: unknown } = {}): Promise<Response> {
  return fetch(address, {
    method: body ? 'POST' : 'GET',
    headers: { ...(body ? { 'Content-Type': 'application/json' } : {}), ...(token && { Authorization: `Bearer ${token}` }) },
    body: body ? JSON.stringify(body) : undefined,
    signal: AbortSignal.timeout(requestTimeoutMs),
  });
}

async function readRecord<Answer extends object>(answer: Response): Promise<Partial<Answer>> {
  const value: unknown = await answer.json();
  return typeof value === 'object' && value !== null ? (value as Answer) : {};
}
