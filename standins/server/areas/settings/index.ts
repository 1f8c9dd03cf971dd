import { devicesTable } from '../../../../common/api/settings';
import { teamTable } from '../../../../common/api/team';
import { usageTable } from '../../../../common/api/wallet';
import { company } from '../../company';
import { credits } from '../../credits';
import { type Area, type Call, Refusal, type ServerKit } from '../../kit';
import { pageOf } from '../../paging';
import { deviceHub } from '../device/hub';

const beijingDayOf = (instant: string) => new Date(Date.parse(instant) + 8 * 3_600_000).toISOString().slice(0, 10);

/** What only the settings ask: the team's computers, its credit ledger, and the nightly archiving of knowledge. */
export const settings: Area = kit => {
  const people = company(kit);
  const archiveOf = (call: Pick<Call, 'token'>) =>
    kit.records.list(`knowledgeArchive/${people.manager(call).team.id}`, () => [{ enabled: false }])[0];

  kit.serve(teamTable, {
    getAiKnowledgeArchive: call => ({ ...archiveOf(call), eligibility: { eligible: true } }),
    updateAiKnowledgeArchive(call) {
      const archive = Object.assign(archiveOf(call), { enabled: call.body?.enabled === true });
      kit.records.save();
      return archive;
    },
  });

  kit.serve(usageTable, {
    listUserLedger(call) {
      const all = credits(kit).ledger.all(people.manager(call).team);
      const entries = all.filter(({ createdAt }) => beijingDayOf(createdAt).startsWith(call.filters.month ?? ''));
      const days = new Map<string, { day: string; added: number; deducted: number }>();
      for (const { createdAt, amount } of entries) {
        const day = beijingDayOf(createdAt);
        const sums = days.get(day) ?? { day, added: 0, deducted: 0 };
        sums[amount < 0 ? 'deducted' : 'added'] += Math.abs(amount);
        days.set(day, sums);
      }
      const { items, page, pagination } = pageOf(entries, call);
      return { entries: items, daySummary: [...days.values()], page, hasMore: pagination.hasMore };
    },
  });

  serveDevices(kit);
};

function serveDevices(kit: ServerKit) {
  const people = company(kit);
  const hub = deviceHub(kit);
  const runningOn = (id: string) =>
    hub.isOnline(id) ? hub.tasks.findLast(({ deviceId, endedAt }) => deviceId === id && !endedAt) : undefined;

  function devicesOf(call: Pick<Call, 'token'>) {
    const { team, user, isManager } = people.caller(call);
    return hub.devices.filter(({ teamId, userId }) => teamId === team.id && (isManager || userId === user.id));
  }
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
      if (hub.send(id, { type: 'stop', taskId: runningOn(id)?.taskId }) === undefined) throw new Refusal(409, '设备不在线', 'OFFLINE');
      return {};
    },
    unbindDevice(call) {
      hub.revoke(find(call).id);
      return {};
    },
  });
}
