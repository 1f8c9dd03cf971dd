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
  /** The user who uses this computer. */
  userId?(): string | undefined;
  log: Log;
}

interface Binding extends BindingOptions {
  api: ReturnType<typeof createBindingApi>;
  wsUrl(deviceToken: string): string;
  /** Incremented by every sign-in, sign-out and unbinding; a step started under an older revision aborts. */
  authRevision: number;
  /** The revision of the sign-in in progress, whose response decides which token to connect with. */
  pendingRevision?: number;
  /** The token of a sign-in that the server neither accepted nor rejected; it is retried. */
  undecided?: string;
  /** The token of the sign-in that bound this computer. */
  signedInWith?: string;
  /** Whether the server has identified this computer since it was bound. */
  isIdentified?: boolean;
  /** The binding that a sign-in has suspended. */
  suspended?: PreviousBinding;
}

interface PreviousBinding {
  owner: string;
  deviceName: string;
}

const superseded: SyncAuthResult = { ok: false, superseded: true };

/** Binds this computer to an account, by sign-in token or by code, and identifies the binding's owner. */
export function createBinding(options: BindingOptions) {
  const binding: Binding = { ...options, api: createBindingApi(options.env), wsUrl: createAddresses(options.env).wsUrl, authRevision: 0 };
  return {
    syncAuth: (userToken: unknown) => syncAuth(binding, userToken),
    startBinding: binding.api.startBinding,
    pollBinding: (bindId: string) => pollBinding(binding, bindId),
    fetchMe: () => fetchMe(binding),
    unbind: (reason: string) => unbind(binding, reason),
    connect: () => connect(binding),
    /** Called every 30 s while disconnected. An undecided sign-in is retried first, since it can yield a new token. */
    retry() {
      if (binding.undecided && binding.pendingRevision === undefined) void syncAuth(binding, binding.undecided);
      else connect(binding);
    },
    /** Called once connected: the existing binding is valid, so the failed sign-in needs no retry. */
    settle() {
      binding.signedInWith ??= binding.undecided;
      binding.undecided = undefined;
    },
  };
}

function disconnect(binding: Binding) {
  binding.authRevision++;
  binding.pendingRevision = undefined;
  binding.undecided = undefined;
  binding.signedInWith = undefined;
  binding.isIdentified = false;
  binding.connection.disconnect();
}

function endAccount({ stopTasks, account }: Binding) {
  stopTasks();
  account.end();
}

function unbind(binding: Binding, reason: string) {
  if (binding.store.getState().deviceToken) binding.log('info', `[bridge] 这台电脑已解除绑定：${reason}`);
  disconnect(binding);
  endAccount(binding);
  binding.suspended = undefined;
  binding.store.clearState();
  binding.pushStatus();
}

function connect(binding: Binding) {
  const { store, connection, wsUrl } = binding;
  const { deviceToken, securityUserId } = store.getState();
  if (!deviceToken || binding.pendingRevision !== undefined) return;
  if (securityUserId) return connection.open(wsUrl(deviceToken));
  void fetchMe(binding).then(() => {
    if (store.getState().securityUserId) connect(binding);
  });
}

async function syncAuth(binding: Binding, userToken: unknown): Promise<SyncAuthResult> {
  const { store, connection, pushStatus, log } = binding;
  const token = typeof userToken === 'string' ? userToken.trim() : '';
  if (!token) {
    unbind(binding, '没有登录的用户');
    return { ok: true, bound: false };
  }
  const isRetry = binding.undecided === token;
  const before = store.getState();
  const signInDigest = createHash('sha256').update(token).digest('hex');
  // Pages sign in again on every load. An identical sign-in keeps its binding even if the request fails.
  const isRenewal = Boolean(before.deviceToken && before.securityUserId) && before.signInDigest === signInDigest;
  disconnect(binding);
  const current = { owner: before.securityUserId ?? '', deviceName: before.deviceName ?? '' };
  if (!isRenewal) {
    binding.suspended ??= current;
    store.suspendBinding();
  }
  pushStatus();
  const revision = binding.authRevision;
  binding.pendingRevision = revision;
  const result = await bindSelf(binding, token, signInDigest, binding.suspended ?? current, revision).catch(
    (error): SyncAuthResult => ({ ok: false, error: messageOf(error).replaceAll(token, '…') }),
  );
  if (revision !== binding.authRevision) return superseded;
  binding.pendingRevision = undefined;
  if (result.ok) {
    binding.signedInWith = token;
    connection.resetDelay();
    connect(binding);
    void fetchMe(binding);
    pushStatus();
    return result;
  }
  // An unreachable server is logged only once.
  if (!isRetry || result.status) log('warn', `[bridge] 设备绑定未完成：${result.error ?? result.status ?? '服务端没有返回设备凭证'}`);
  if (result.status === 401 || result.status === 403) {
    unbind(binding, `服务器拒绝了登录（${result.status}）`);
    return result;
  }
  // The running tasks may belong to a different user.
  if (!isRenewal && binding.suspended?.owner !== binding.userId?.()) endAccount(binding);
  binding.undecided = token;
  connect(binding);
  return result;
}

async function bindSelf(
  binding: Binding,
  token: string,
  signInDigest: string,
  previous: PreviousBinding,
  revision: number,
): Promise<SyncAuthResult> {
  const { env, store, api } = binding;
  await migrateLegacySecurity(binding, revision);
  if (revision !== binding.authRevision) return superseded;
  const granted = await api.bindSelf(token, store.getClientId());
  if (revision !== binding.authRevision) return superseded;
  if ('ok' in granted) return granted;
  const { deviceId, deviceToken, deviceName, owner } = granted;
  if (owner !== previous.owner) {
    endAccount(binding);
    store.clearState();
  }
  store.activateSecurityUser(owner);
  binding.suspended = undefined;
  store.saveState({ deviceId, deviceToken, deviceName: deviceName || previous.deviceName || env.DEVICE_LABEL, signInDigest });
  return { ok: true, bound: true, deviceId };
}

/** Assigns an older version's settings to the user that the server identifies from their device token. */
async function migrateLegacySecurity(binding: Binding, revision: number) {
  const { store, api } = binding;
  const legacyToken = store.getState().legacySecurity?.deviceToken;
  if (!legacyToken) return;
  try {
    const userId = (await api.identify(legacyToken)).identity?.userId;
    if (userId && revision === binding.authRevision) store.migrateLegacySecurity(userId, legacyToken);
  } catch {
    // kept for a later sign-in
  }
}

async function pollBinding(binding: Binding, bindId: string): Promise<BindingRecord> {
  const { env, store, connection, api } = binding;
  const revision = binding.authRevision;
  const record = await api.readBinding(bindId);
  if (revision !== binding.authRevision || record.status !== 'confirmed' || !record.deviceToken) return record;
  // Another page has already applied this confirmation.
  if (record.deviceToken === store.getState().deviceToken) return record;
  unbind(binding, '扫码绑定到账号');
  const bound = binding.authRevision;
  store.saveState({
    deviceId: record.deviceId,
    deviceToken: record.deviceToken,
    deviceName: record.deviceName || env.DEVICE_LABEL,
  });
  connection.resetDelay();
  await fetchMe(binding);
  if (bound === binding.authRevision && store.getState().securityUserId) connect(binding);
  return record;
}

/** The server no longer knows this computer. If its user is still signed in, the next retry binds it again, but only once in a row. */
function bindAgain(binding: Binding) {
  const token = binding.isIdentified ? binding.signedInWith : undefined;
  unbind(binding, '服务器上已没有这台电脑（404）');
  binding.undecided = token;
}

/** Asks the server who owns the device token; never rejects. */
async function fetchMe(binding: Binding): Promise<void> {
  const { store, api, pushStatus, sendReady } = binding;
  const { deviceToken } = store.getState();
  if (!deviceToken || binding.pendingRevision !== undefined) return;
  const revision = binding.authRevision;
  const isStale = () => revision !== binding.authRevision || store.getState().deviceToken !== deviceToken;
  try {
    const { status, identity: me } = await api.identify(deviceToken);
    if (isStale()) return;
    if (status === 404) return bindAgain(binding);
    if (!me) return;
    binding.isIdentified = true;
    if (me.userId) {
      const { securityUserId } = store.getState();
      if (securityUserId && securityUserId !== me.userId) endAccount(binding);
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
