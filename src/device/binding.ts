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
  /** Stops everything that is running for the outgoing account. */
  stopTasks(): void;
  sendReady(): void;
  pushStatus(): void;
  log: Log;
}

const superseded: SyncAuthResult = { ok: false, superseded: true };

/** Binds this computer to an account, by sign-in token or by code, and identifies the binding's owner. */
export function createBinding({ env, store, connection, account, stopTasks, sendReady, pushStatus, log }: BindingOptions) {
  const api = createBindingApi(env);
  const { wsUrl } = createAddresses(env);
  /** Incremented by every sign-in, sign-out and unbinding; a step started under an older revision aborts. */
  let authRevision = 0;
  /** The revision of the sign-in in progress, whose response decides which token to connect with. */
  let pendingRevision: number | undefined;
  /** The token of a sign-in that the server neither accepted nor rejected; it is retried. */
  let undecided: string | undefined;
  /** The owner and name of a binding that a sign-in has suspended. */
  let suspended: { owner: string; deviceName: string } | undefined;

  function disconnect() {
    authRevision++;
    pendingRevision = undefined;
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
    if (!deviceToken || pendingRevision !== undefined) return;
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
    // Pages sign in again on every load. An identical sign-in keeps its binding even if the request fails.
    const isRenewal = Boolean(before.deviceToken && before.securityUserId) && before.signInDigest === signInDigest;
    disconnect();
    const current = { owner: before.securityUserId ?? '', deviceName: before.deviceName ?? '' };
    if (!isRenewal) {
      suspended ??= current;
      store.suspendBinding();
    }
    pushStatus();
    const revision = authRevision;
    pendingRevision = revision;
    const result = await bindSelf(token, signInDigest, suspended ?? current, revision).catch(
      (error): SyncAuthResult => ({ ok: false, error: messageOf(error).replaceAll(token, '…') }),
    );
    if (revision !== authRevision) return superseded;
    pendingRevision = undefined;
    if (result.ok) {
      connection.resetDelay();
      connect();
      void fetchMe();
      pushStatus();
      return result;
    }
    // An unreachable server is logged only once.
    if (!isRetry || result.status) log('warn', `[bridge] 设备绑定未完成：${result.error ?? result.status ?? '服务端没有返回设备凭证'}`);
    if (result.status === 401 || result.status === 403) {
      unbind();
      return result;
    }
    // The running tasks may belong to a different user.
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

  /** Assigns an older version's settings to the user that the server identifies from their device token. */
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
    // Another page has already applied this confirmation.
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

  /** Asks the server who owns the device token; never rejects. */
  async function fetchMe(): Promise<void> {
    const { deviceToken } = store.getState();
    if (!deviceToken || pendingRevision !== undefined) return;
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
      // offline, or an invalid response: the next refresh retries
    }
  }

  return {
    syncAuth,
    startBinding: api.startBinding,
    pollBinding,
    fetchMe,
    unbind,
    connect,
    /** Called every 30 s while disconnected. An undecided sign-in is retried first, since it can yield a new token. */
    retry() {
      if (undecided && pendingRevision === undefined) void syncAuth(undecided);
      else connect();
    },
    /** Called once connected: the existing binding is valid, so the failed sign-in needs no retry. */
    settle() {
      undecided = undefined;
    },
  };
}
