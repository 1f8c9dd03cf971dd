import type { BindingRecord, StartedBinding, SyncAuthResult } from '../../common/bridge/index';
import { recordOf } from '../../common/looseValues';
import { createAddresses, type Env } from '../env';
import { buildDeviceName } from './deviceInfo';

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

/** A binding that the server has granted, with the user whom it belongs to. */
interface GrantedBinding {
  deviceToken: string;
  deviceId?: string;
  deviceName?: string;
  owner: string;
}

/** The server's binding API. These requests change no local state. */
export function createBindingApi(env: Env) {
  const { apiBase, httpBase } = createAddresses(env);
  return {
    /** Binds this computer to the user of a sign-in token; returns a failed sign-in result if the server refuses. */
    async bindSelf(token: string, clientId: string): Promise<GrantedBinding | SyncAuthResult> {
      const answer = await request(`${apiBase()}/binding/self`, {
        token,
        body: { clientId, deviceName: buildDeviceName(), platform: process.platform },
      });
      if (!answer.ok) return { ok: false, status: answer.status };
      const { deviceToken, deviceId, device, userId } = await readRecord<SelfBinding>(answer);
      if (!deviceToken) return { ok: false };
      let owner = userId;
      if (!owner) {
        const me = await request(`${httpBase()}/api/enterprise/auth/me`, { token });
        if (!me.ok) return { ok: false, status: me.status };
        owner = (await readRecord<{ user?: { id?: string } }>(me)).user?.id;
      }
      if (!owner) return { ok: false, error: '无法确认安全设置所属用户，请重试绑定' };
      return { deviceToken, deviceId: deviceId || device?.id, deviceName: device?.name, owner };
    },

    /** Identifies the owner of a device token. `identity` is set only for a success status. */
    async identify(deviceToken: string): Promise<{ status: number; identity?: DeviceIdentity }> {
      const answer = await request(`${apiBase()}/me`, { token: deviceToken });
      return { status: answer.status, identity: answer.ok ? await readRecord<DeviceIdentity>(answer) : undefined };
    },

    async startBinding(): Promise<StartedBinding> {
      const answer = await request(`${apiBase()}/binding`, {
        body: { deviceName: buildDeviceName(), platform: process.platform, deviceType: 'desktop' },
      });
      if (!answer.ok) throw new Error(`创建绑定失败：${answer.status}`);
      return (await answer.json()) as StartedBinding;
    },

    async readBinding(bindId: string): Promise<BindingRecord> {
      const answer = await request(`${apiBase()}/binding/${encodeURIComponent(bindId)}`);
      if (!answer.ok) throw new Error(`查询绑定失败：${answer.status}`);
      return (await readRecord<{ binding?: BindingRecord }>(answer)).binding ?? {};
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
  return recordOf<Answer>(await answer.json());
}
