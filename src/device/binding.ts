import { createHash } from 'node:crypto';
import type { BindingRecord, SyncAuthResult } from '../../common/bridge/index';
import { createAddresses, type Env } from '../env';
import { type AccountTime, messageOf } from './accountTime';
import { createBindingApi } from './bindingApi';
import type { Connection } from './connection';
import type { DeviceStore, Log } from './context';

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

const superseded: SyncAuthResult = { ok: false, superseded: true };

/** Whose computer this is: binds it by sign-in token or by code, and finds out who owns the binding. */
export function createBinding({ env, store, connection, account, stopTasks, sendReady, pushStatus, log }: BindingOptions) {
  const api = createBindingApi(env);
  const { wsUrl } = createAddresses(env);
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
    const granted = await api.bindSelf(token, store.getClientId());
    if (revision !== authRevision) return superseded;
    if ('ok' in granted) return granted;
    const { deviceId, deviceToken, deviceName, owner } = granted;
    if (owner !== previous.owner) {
      endAccount();
      store.clearState();
    }
    store.activateSecurityUser(owner);
    suspended = undefined;
    store.saveState({ deviceId, deviceToken, deviceName: deviceName || previous.deviceName || env.DEVICE_LABEL, signInDigest });
    return { ok: true, bound: true, deviceId };
  }

  /** Gives the settings of an older version to the user whom the server names for their device token. */
  async function migrateLegacySecurity(revision: number) {
    const legacyToken = store.getState().legacySecurity?.deviceToken;
    if (!legacyToken) return;
    try {
      const userId = (await api.identify(legacyToken)).identity?.userId;
      if (userId && revision === authRevision) store.migrateLegacySecurity(userId, legacyToken);
    } catch {
      // kept for a later sign-in
    }
  }

  async function pollBinding(bindId: string): Promise<BindingRecord> {
    const revision = authRevision;
    const binding = await api.readBinding(bindId);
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
      const { status, identity: me } = await api.identify(deviceToken);
      if (isStale()) return;
      if ([401, 403, 404].includes(status)) return unbind();
      if (!me) return;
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
    startBinding: api.startBinding,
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
