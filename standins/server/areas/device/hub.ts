/*
 * Connects bound devices with the areas that give them work. Devices, tasks and codes live in
 * lists from `records`, while sockets, reported capabilities and recent events are held in memory
 * only. `addDevice` issues a token, `attach` ties a socket to the device, and `send` writes to
 * that socket and records a task if a response is expected. `receive` closes the task on its first
 * result or error and wakes the `ask` that waits for it. Along the way events are logged, and
 * `follow` streams them.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type { WebSocket } from 'ws';
import { type DeviceMessage, readDeviceMessage } from '../../../../common/device/messages';
import type { ServerKit } from '../../kit';
import { perServer } from '../../perServer';

export interface Device {
  id: string;
  /**
   * Empty for a device that was bound by a code. An empty id never matches an earlier device, so
   * each such binding adds a new one.
   */
  clientId: string;
  token: string;
  userId: string;
  teamId: string;
  name: string;
  platform: string;
  boundAt: number;
}

type NewDevice = Omit<Device, 'id' | 'token' | 'boundAt'>;

export interface BindingCode {
  id: string;
  deviceName: string;
  platform: string;
  expiresAt: number;
  /** Set once somebody has confirmed the code. */
  deviceId?: string;
}

/** A request sent to a device. Only its first response is used. */
interface DeviceTask {
  taskId: string;
  deviceId: string;
  type: string;
  startedAt: number;
  endedAt?: number;
  success?: boolean;
  answer?: string;
  /** Set if the task runs a browser skill. */
  skill?: { skillId: string; skillName: string };
}

interface DeviceEvent {
  /**
   * Rises by one with each event and isn't reused when old events are dropped.
   */
  number: number;
  at: number;
  deviceId: string;
  /**
   * `state` marks a change of binding or connection instead of a message. The event for a new code
   * has an empty `deviceId`, as no device exists yet.
   */
  direction: 'to' | 'from' | 'state';
  message: Record<string, unknown>;
}

const isOpen = (code: BindingCode) => !code.deviceId && code.expiresAt > Date.now();
const isSameComputer = (one: BindingCode, other: BindingCode) => one.deviceName === other.deviceName && one.platform === other.platform;

/**
 * For this channel `task` is a JSON string. For example, `{"meta":{"skillId":"s1"}}` gives the id
 * `s1` and the default name, and text that isn't JSON gives undefined, so the task is still
 * recorded and sent.
 */
function skillOf({ channel, task }: Record<string, unknown>): DeviceTask['skill'] {
  if (channel !== 'browser-skill') return undefined;
  try {
    const { skillId = '', name = '浏览器技能' } = JSON.parse(String(task)).meta ?? {};
    return { skillId, skillName: name };
  } catch {
    return undefined; // the device reports the invalid skill itself
  }
}

const codeLifeMs = 5 * 60_000;
const keptTasks = 500;
const keptEvents = 300;
const pingMs = 30_000;

/** The bound devices of a server, for every area that sends them work. */
export const deviceHub = perServer(createDeviceHub);

function createDeviceHub({ records, onClose }: ServerKit) {
  const devices = records.list<Device>('devices');
  const tasks = records.list<DeviceTask>('deviceTasks');
  // Holds at most one open connection per device id. A device counts as online exactly while it
  // has an entry here.
  const sockets = new Map<string, WebSocket>();
  const ready = new Map<string, Extract<DeviceMessage, { type: 'ready' }>>();
  // Carries a response from `receive` to the waiting `ask`, under an event name that contains the
  // task id.
  const answers = new EventEmitter().setMaxListeners(0);
  const { events, addEvent, follow } = createEventLog();

  const pings = setInterval(() => {
    // Written straight to the sockets, so pings don't fill the event log.
    for (const socket of sockets.values()) socket.send('{"type":"ping"}');
  }, pingMs);
  onClose(() => clearInterval(pings));

  function addDevice({ userId, teamId, clientId, name, platform }: NewDevice): Device {
    // Without the check for an empty id, devices bound by code would all be taken for the same
    // client.
    const known = clientId ? devices.find(device => device.clientId === clientId) : undefined;
    // The same user keeps the token, so running tasks continue; another user never gets it.
    if (known?.userId === userId) {
      // The listed object itself is changed, so its id, token and open socket remain valid.
      Object.assign(known, { name, teamId });
      records.save();
      return known;
    }
    // The earlier binding goes first, so a client id that isn't empty belongs to one device at a
    // time.
    if (known) revoke(known.id);
    const token = randomBytes(24).toString('base64url');
    const device = { id: randomUUID(), clientId, token, userId, teamId, name, platform, boundAt: Date.now() };
    devices.push(device);
    records.save();
    addEvent(device.id, 'state', { type: 'bound' });
    return device;
  }

  /** Removes a binding and notifies the device through the WebSocket close code. */
  function revoke(deviceId: string) {
    const index = devices.findIndex(device => device.id === deviceId);
    if (index < 0) return;
    // The device leaves the list before its socket is closed, so its token is refused from here
    // on. The `offline` event follows later, when the socket has really closed.
    devices.splice(index, 1);
    records.save();
    sockets.get(deviceId)?.close(4001, 'revoked');
    addEvent(deviceId, 'state', { type: 'revoked' });
  }

  function attach(device: Device, socket: WebSocket) {
    // The close event of the old socket arrives after the new one is already in the map.
    sockets.get(device.id)?.close(4000, 'replaced');
    sockets.set(device.id, socket);
    addEvent(device.id, 'state', { type: 'online' });
    socket.on('message', data => {
      const message = readDeviceMessage(String(data));
      if (message) receive(device.id, message);
    });
    // Node throws when an `error` event has no listener, so this empty one is needed.
    socket.on('error', () => {}); // a close event follows
    socket.on('close', () => {
      // Without this check, the late close of a replaced socket would remove its successor and
      // show the device as offline.
      if (sockets.get(device.id) !== socket) return;
      sockets.delete(device.id);
      ready.delete(device.id);
      addEvent(device.id, 'state', { type: 'offline' });
    });
    socket.send(JSON.stringify({ type: 'welcome', deviceName: device.name }));
  }

  function receive(deviceId: string, message: DeviceMessage) {
    // Heartbeats are dropped before logging; otherwise they would push useful events out of the
    // limited log.
    if (message.type === 'heartbeat') return;
    if (message.type === 'ready') ready.set(deviceId, message);
    if (message.type === 'result' || message.type === 'error') {
      // The device must match as well as the task id, so a device can't answer a task that was
      // sent to another.
      const task = tasks.find(entry => entry.taskId === message.taskId && entry.deviceId === deviceId);
      // The first response stands: a later one is logged with a mark but changes neither the task
      // nor its end time.
      if (task?.endedAt) return addEvent(deviceId, 'from', { ...message, repeated: true });
      if (task) {
        task.endedAt = Date.now();
        task.success = message.type === 'result';
        task.answer = message.type === 'result' ? message.data : message.message;
        records.save();
        // Emitted after the task is filled in and saved. If the task came from `send` alone,
        // nobody listens and this does nothing.
        answers.emit(`answer:${task.taskId}`, task);
      }
    }
    addEvent(deviceId, 'from', message);
  }

  /** Sends a message, adding a `taskId` if it expects a response. Returns undefined when the device is offline. */
  function send(deviceId: string, message: Record<string, unknown>): string | undefined {
    const socket = sockets.get(deviceId);
    if (!socket) return undefined;
    const expectsAnswer = !unanswered.has(String(message.type));
    // An id given by the caller wins. Otherwise `execute` gets a new UUID, while `ping` gets an
    // empty string and is sent unchanged. Callers must therefore compare the return value with
    // undefined to detect an offline device.
    const taskId = String(message.taskId || (expectsAnswer ? randomUUID() : ''));
    const sent = taskId ? { ...message, taskId } : message;
    // Sending again under a known id adds no second task, so the number of tasks stays right.
    if (expectsAnswer && !tasks.some(task => task.taskId === taskId)) {
      tasks.push({ taskId, deviceId, type: String(message.type), startedAt: Date.now(), skill: skillOf(message) });
      if (tasks.length > keptTasks) tasks.shift();
      records.save();
    }
    socket.send(JSON.stringify(sent));
    addEvent(deviceId, 'to', sent);
    return taskId;
  }

  return {
    devices,
    tasks,
    events,
    addDevice,
    revoke,
    attach,
    send,
    follow,
    ...createBindingCodes(records, addDevice, () => addEvent('', 'state', { type: 'code' })),
    /** Sends a raw frame, which need not be a valid message. */
    sendRaw: (deviceId: string, frame: string) => sockets.get(deviceId)?.send(frame),
    isOnline: (deviceId: string) => sockets.has(deviceId),
    capabilitiesOf: (deviceId: string) => ready.get(deviceId),
    // The check for an empty token makes a call without credentials match no device.
    deviceOf: (token: string) => devices.find(device => token && device.token === token),

    /** Sends a task and waits for its single response. */
    async ask(deviceId: string, message: Record<string, unknown>): Promise<DeviceTask> {
      // The id is chosen before sending, so that the listener is in place before a response can
      // arrive.
      const taskId = String(message.taskId || randomUUID());
      const answered = new Promise<DeviceTask>(done => answers.once(`answer:${taskId}`, done));
      if (!send(deviceId, { ...message, taskId })) {
        // Nothing was sent, so the listener would stay forever. The failed task returned here is
        // not added to `tasks`.
        answers.removeAllListeners(`answer:${taskId}`);
        return { taskId, deviceId, type: String(message.type), startedAt: Date.now(), success: false, answer: '设备不在线' };
      }
      return answered;
    },
  };
}

/** The codes with which a signed-in user binds a computer. */
function createBindingCodes(records: ServerKit['records'], addDevice: (device: NewDevice) => Device, onAdded: () => void) {
  const codes = records.list<BindingCode>('deviceCodes');
  return {
    addCode({ deviceName, platform }: Pick<BindingCode, 'deviceName' | 'platform'>): BindingCode {
      const letters = '23456789ABCDEFGHJKLMNPQRSTUVWXYZ';
      const id = [...randomBytes(10)].map(byte => letters[byte % letters.length]).join('');
      const code = { id, deviceName, platform, expiresAt: Date.now() + codeLifeMs };
      // Expired codes are kept for one more lifetime so that a waiting computer can still learn
      // that its code has expired. A code made at 12:00 expires at 12:05 and is dropped by the
      // first new code from 12:10 on. The list is refilled in place because it is the one that
      // `records` handed out.
      codes.splice(0, codes.length, ...codes.filter(entry => entry.expiresAt > Date.now() - codeLifeMs), code);
      records.save();
      onAdded();
      return code;
    },
    findCode: (id: string) => codes.find(code => code.id === id),
    /** The unconfirmed codes. A computer requests a code on every page load, so only its newest one is listed. */
    openCodes: () => codes.filter(isOpen).filter((code, index, open) => !open.slice(index + 1).some(later => isSameComputer(later, code))),
    confirmCode(code: BindingCode, userId: string, teamId: string) {
      const device = addDevice({ userId, teamId, clientId: '', name: code.deviceName, platform: code.platform });
      // The computer may still be asking about an earlier code, so its other open codes are
      // confirmed too. `code` itself is marked by the same loop, and only while it is open, so
      // pass one from `openCodes`.
      for (const other of codes) if (isOpen(other) && isSameComputer(other, code)) other.deviceId = device.id;
      records.save();
      return device;
    },
  };
}

/** The latest messages and state changes of all devices. */
function createEventLog() {
  const events: DeviceEvent[] = [];
  // Each follower listens to the same event, and 0 turns off Node's warning about more than ten
  // listeners.
  const news = new EventEmitter().setMaxListeners(0);
  let lastNumber = 0;

  function addEvent(deviceId: string, direction: DeviceEvent['direction'], message: Record<string, unknown>) {
    const event = { number: ++lastNumber, at: Date.now(), deviceId, direction, message };
    events.push(event);
    if (events.length > keptEvents) events.shift();
    news.emit('event', event);
  }

  return {
    events,
    addEvent,
    /** Yields the recent events, then each new one until the signal is aborted. */
    async *follow(signal: AbortSignal): AsyncGenerator<DeviceEvent> {
      // Nothing is awaited between this copy and the start of listening, so no event is lost or
      // yielded twice.
      const queue = [...events];
      let wake = () => {};
      const add = (event: DeviceEvent) => {
        queue.push(event);
        wake();
      };
      news.on('event', add);
      signal.addEventListener('abort', () => wake());
      try {
        while (!signal.aborted) {
          while (queue.length) yield queue.shift()!;
          // The signal may have been aborted while an event was being yielded. The abort event
          // fires only once, so waiting now would never end.
          if (!signal.aborted)
            await new Promise<void>(done => {
              wake = done;
            });
        }
      } finally {
        // Also runs when the reader leaves its loop early, so the log doesn't keep listeners of
        // closed pages.
        news.off('event', add);
      }
    },
  };
}

/**
 * These types create no task and get no id of their own. Any other type, even a missing one,
 * counts as a task. `stop` carries the id of the task that it stops.
 */
const unanswered = new Set([
  'welcome',
  'capabilities_request',
  'ping',
  'unauthorized',
  'stop',
  'teach_prompt',
  'run_skill_prompt',
  'code_project_deleted',
]);
