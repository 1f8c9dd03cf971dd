/*
 * Serves the knowledge archive switch and the credit ledger, and adds the device operations by
 * calling serveDevices. Both the switch and the ledger belong to the caller's team and go through
 * the manager check, even for reading.
 */
import { teamTable } from '../../../../common/api/team';
import { usageTable } from '../../../../common/api/wallet';
import { beijingDay } from '../../beijingDay';
import { company } from '../../company';
import { credits } from '../../credits';
import type { Area, Call } from '../../kit';
import { pageOf } from '../../paging';
import { serveDevices } from './devices';

/** The operations that only the settings pages use: the team's computers, its credit ledger and the knowledge archive switch. */
export const settings: Area = kit => {
  const people = company(kit);
  // Each team has a list with a single row, which starts switched off.
  const archiveOf = (call: Pick<Call, 'token'>) =>
    kit.records.list(`knowledgeArchive/${people.manager(call).team.id}`, () => [{ enabled: false }])[0];

  kit.serve(teamTable, {
    getAiKnowledgeArchive: call => ({ ...archiveOf(call), eligibility: { eligible: true } }),
    updateAiKnowledgeArchive(call) {
      // Changes the stored row in place, so it has to be saved afterwards. Only a real true
      // switches the archive on.
      const archive = Object.assign(archiveOf(call), { enabled: call.body?.enabled === true });
      kit.records.save();
      return archive;
    },
  });

  kit.serve(usageTable, {
    listUserLedger(call) {
      const all = credits(kit).ledger.all(people.manager(call).team);
      // The month is matched as the start of the Beijing day, and without a month every entry
      // passes.
      const entries = all
        .filter(({ createdAt }) => beijingDay(createdAt).startsWith(call.filters.month ?? ''))
        .sort((one, other) => other.createdAt.localeCompare(one.createdAt));
      // Sums are built from all matching entries before paging, so they cover the days in full.
      // Days keep the order of the entries, newest first.
      const days = new Map<string, { day: string; added: number; deducted: number }>();
      for (const { createdAt, amount } of entries) {
        const day = beijingDay(createdAt);
        const sums = days.get(day) ?? { day, added: 0, deducted: 0 };
        // The sign chooses the column and the size is added, so 100, -30 and -20 on one day give
        // 100 added and 50 deducted.
        sums[amount < 0 ? 'deducted' : 'added'] += Math.abs(amount);
        days.set(day, sums);
      }
      const { items, page, pagination } = pageOf(entries, call);
      return { entries: items, daySummary: [...days.values()], page, hasMore: pagination.hasMore };
    },
  });

  serveDevices(kit);
};
