/*
 * Lists a team's computers, stops their running tasks and unbinds them. The rows come from two
 * places, the device hub and the seeded records, and devicesOf joins them and applies the access
 * rule. Stopping and unbinding look up their computer through find, so they follow the same rule
 * as the list.
 */
import { devicesTable } from '../../../../common/api/settings';
import { company } from '../../company';
import { type Call, Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { deviceHub } from '../device/hub';

/**
 * These rows are cloned before they are stored, so removing or changing a record leaves this list
 * intact.
 */
const seededComputers = [
  { id: 'seeded-computer-1', userId: 'user-2', name: '周远的笔记本', platform: 'darwin' },
  { id: 'seeded-computer-2', userId: 'user-28', name: '财务部前台电脑', platform: 'win32' },
];

/** The team's bound computers. Managers reach all of them, other members only their own. */
export function serveDevices(kit: ServerKit) {
  const people = company(kit);
  const hub = deviceHub(kit);
  // Seeded computers never connect, so they are kept out of the hub, where tasks could be sent to them.
  const seeded = teamRecords(kit, 'seededComputers', '设备', { seed: () => structuredClone(seededComputers) });
  // Takes the last listed task without an end time. An offline computer counts as idle even if
  // such a task remains.
  const runningOn = (id: string) =>
    hub.isOnline(id) ? hub.tasks.findLast(({ deviceId, endedAt }) => deviceId === id && !endedAt) : undefined;

  function devicesOf(call: Pick<Call, 'token'>) {
    const { team, user, isManager } = people.caller(call);
    const bound = hub.devices.filter(({ teamId }) => teamId === team.id);
    return [...bound, ...seeded.all(team)].filter(({ userId }) => isManager || userId === user.id);
  }
  // Another member's computer gives the same "not found" as one that does not exist.
  function find(call: Pick<Call, 'token' | 'params'>) {
    const device = devicesOf(call).find(({ id }) => id === call.params.deviceId);
    if (!device) throw new Refusal(404, '设备不存在或已解绑', 'NOT_FOUND');
    return device;
  }

  kit.serve(devicesTable, {
    listDevices: call => ({
      devices: devicesOf(call).map(({ id, name, platform }) => ({
        id,
        name,
        platform,
        online: hub.isOnline(id),
        running: !!runningOn(id),
      })),
    }),
    stopDeviceTask(call) {
      const { id } = find(call);
      // An undefined result from the hub is treated as offline. With no task running, the message
      // goes out without a task id.
      if (hub.send(id, { type: 'stop', taskId: runningOn(id)?.taskId }) === undefined) throw new Refusal(409, '设备不在线', 'OFFLINE');
      return {};
    },
    unbindDevice(call) {
      const { id } = find(call);
      // A computer is removed where it is kept, and seeded ones are unknown to the hub.
      if (hub.devices.some(device => device.id === id)) hub.revoke(id);
      else seeded.remove(people.caller(call).team, id);
      return {};
    },
  });
}
