/*
 * Registers the HTTP and WebSocket routes through which computers are bound and then work, and
 * those of the operator's page. Both sides meet in the shared hub: a computer gets its token by
 * signing in or by a confirmed code, and uses it for the socket, uploads and model calls. The
 * operator's routes confirm codes, send messages through the hub and stream its events back.
 */
import { toDataURL } from 'qrcode';
import { company } from '../../company';
import { type Area, type Call, Refusal, Reply } from '../../kit';
import { storeFile } from '../../storage';
import { type BindingCode, type Device, deviceHub } from './hub';
import { completeChat } from './model';
import { devicePanel } from './panel';

const base = '/api/desktop-agent';

/** Bound computers: binding, identity, uploads, their WebSocket, the model proxies, and the operator panel that sends them tasks. */
export const device: Area = kit => {
  const hub = deviceHub(kit);
  const people = company(kit);

  /** The device whose token the call carries. */
  function deviceOf({ token }: Pick<Call, 'token'>): Device {
    const found = hub.deviceOf(token);
    if (!found) throw new Refusal(401, '设备凭证无效', 'DEVICE_UNAUTHORIZED');
    return found;
  }

  kit.on(`POST ${base}/binding/self`, call => {
    const { user, team } = people.caller(call);
    const { clientId = '', deviceName: name = '电脑', platform = '' } = call.body ?? {};
    const bound = hub.addDevice({ userId: user.id, teamId: team.id, clientId, name, platform });
    return { deviceToken: bound.token, deviceId: bound.id, userId: user.id, device: { id: bound.id, name: bound.name } };
  });

  // For a computer on which nobody has signed in: it shows the code and then reads `binding/:id`
  // until the status is no longer `pending`.
  kit.on(`POST ${base}/binding`, async ({ body }) => {
    const code = hub.addCode({ deviceName: body?.deviceName ?? '电脑', platform: body?.platform ?? '' });
    // The code stands after the `#`, a part of the address that browsers don't send to the server.
    const imageDataUrl = await toDataURL(`${kit.origin()}/operator#${code.id}`, { margin: 1, width: 320 });
    return { binding: toBinding(code), miniProgramCode: { imageDataUrl } };
  });

  kit.on(`GET ${base}/binding/:id`, ({ params }) => {
    const code = hub.findCode(params.id);
    if (!code) throw new Refusal(404, '绑定码不存在', 'NOT_FOUND');
    return { binding: toBinding(code) };
  });

  function toBinding(code: BindingCode) {
    const { id, expiresAt } = code;
    const bound = hub.devices.find(entry => entry.id === code.deviceId);
    // A code whose device has since been revoked has a `deviceId` but no device, so it reads
    // `expired` even within its five minutes. The token is included only while the device exists.
    const status = bound ? 'confirmed' : code.deviceId || expiresAt < Date.now() ? 'expired' : 'pending';
    return {
      id,
      expiresAt: new Date(expiresAt).toISOString(),
      status,
      ...(bound && { deviceToken: bound.token, deviceId: bound.id, deviceName: bound.name }),
    };
  }

  kit.on(`GET ${base}/me`, ({ token }) => {
    const bound = hub.deviceOf(token);
    // An unknown token gives 404 here, whereas the calls that go through `deviceOf` answer 401.
    if (!bound) throw new Refusal(404, '设备不存在', 'NOT_FOUND');
    const user = people.accountOf(bound.userId);
    return {
      userId: bound.userId,
      device: { name: bound.name },
      userDisplayName: user?.displayName ?? '',
      userAvatarUrl: user?.avatarUrl ?? '',
      enterpriseName: people.teamOf(bound.teamId)?.name ?? '',
    };
  });

  // Browsers can't add an authorization header to a WebSocket, so the token is taken from the
  // query. An unknown token throws before the socket is attached.
  kit.socket(`${base}/ws`, (socket, { query }) => hub.attach(deviceOf({ token: query.get('token') ?? '' }), socket));

  kit.on(`POST ${base}/upload`, async call => {
    deviceOf(call);
    const file = call.form?.get('file');
    // The field may be missing or plain text, and neither has bytes to store.
    if (!(file instanceof Blob)) throw new Refusal(400, '缺少文件');
    return toAnswer(storeFile(kit, (file as File).name, Buffer.from(await file.arrayBuffer()), file.type));
  });

  // Three proxies, each with and without a context, make six routes with one handler, which
  // ignores the context.
  for (const proxy of ['llm-proxy', 'code-llm-proxy', 'code-media-llm-proxy'])
    for (const context of ['', '/contexts/:context'])
      kit.on(`POST ${base}/${proxy}${context}/v1/chat/completions`, call => {
        deviceOf(call);
        return completeChat(call.body ?? {}, call.signal);
      });

  kit.operator.section('电脑助手', () => devicePanel());
  // Tokens are taken out of the devices before they are shown. `answered` counts ended tasks,
  // including those that failed.
  kit.on('GET /operator/device/state', () => ({
    accounts: people.accounts.map(({ id, displayName }) => ({ id, displayName })),
    codes: hub.openCodes(),
    devices: hub.devices.map(({ token: _token, ...shown }) => ({
      ...shown,
      online: hub.isOnline(shown.id),
      ready: hub.capabilitiesOf(shown.id),
      answered: hub.tasks.filter(task => task.deviceId === shown.id && task.endedAt).length,
    })),
  }));
  kit.on('GET /operator/device/events', ({ signal }) => {
    async function* lines() {
      // A line that starts with a colon is a comment in an event stream. It sends the first bytes
      // at once, even if there are no events yet.
      yield ': here\n\n';
      for await (const event of hub.follow(signal)) yield `data: ${JSON.stringify(event)}\n\n`;
    }
    return new Reply(lines(), { headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-store' } });
  });
  kit.on('POST /operator/device/confirm', ({ body }) => {
    // Searching only the open codes refuses expired and confirmed ones, and also a code that a
    // newer one of the same computer has replaced.
    const code = hub.openCodes().find(entry => entry.id === body?.code);
    if (!code) throw new Refusal(404, '绑定码不存在或已过期', 'NOT_FOUND');
    // The account's first membership decides which team the device belongs to.
    const [member] = people.membershipsOf(String(body.userId));
    if (!member) throw new Refusal(400, '请选择在职的账号');
    return { deviceId: hub.confirmCode(code, member.userId, member.enterpriseId).id };
  });
  kit.on('POST /operator/device/revoke', ({ body }) => hub.revoke(String(body?.deviceId)));
  kit.on('POST /operator/device/send', ({ body }) => {
    const taskId = hub.send(String(body?.deviceId), body?.message ?? {});
    // An empty string is a valid outcome for messages that expect no response, so only undefined
    // means offline.
    if (taskId === undefined) throw new Refusal(409, '设备不在线', 'OFFLINE');
    return { taskId };
  });
  // Here the file is the raw body, with its name and type in the query, instead of a form as in
  // the device's upload.
  kit.on('POST /operator/device/file', ({ raw, query }) => toAnswer(storeFile(kit, query.get('name') ?? '', raw, query.get('type') ?? '')));
};

const toAnswer = ({ url, name }: ReturnType<typeof storeFile>) => ({ url, fileName: name });
