/*
 * Follows imported staff through a first sync, a refused one, a departure and the removal of the
 * connection, and checks that plain members are kept out. The operator's part is played by posting
 * the form of the operator page directly.
 */
import { expect, test } from 'vitest';
import { wecomTable } from '../../../../common/api/wecom';
import { openServer } from '../../../../tests/support/server';
import { developmentPassword } from '../../company';

const binding = { organizationName: '青岚渠道', corpId: 'ww01', corpSecret: 'very-secret' };

test('a sync adds the staff once, disables those who have left, and keeps them in the team after unbinding', async () => {
  const server = await openServer();
  const { enterprise, client } = server.signedIn('林晓');
  const wecom = client(wecomTable);
  const operate = (id: string, how: string) =>
    fetch(`${server.origin}/operator/wecom`, { method: 'POST', body: new URLSearchParams({ id, how }) });
  const synced = async () => (await enterprise.listMembers()).members.filter(member => member.source === 'wecom');

  const { connection } = await wecom.saveConnection(binding);
  // Covers both the answer to saving and the later listing.
  expect(JSON.stringify([connection, await wecom.getConnection()])).not.toContain(binding.corpSecret);
  expect((await wecom.sync()).result).toEqual({ succeeded: 1, failed: 0, departments: 3, members: 5 });
  await expect(server.as().auth.login({ account: '', password: developmentPassword() })).rejects.toThrow();

  await operate(connection.id, 'leave');
  // Both changes wait for the same sync. It is refused, so the departure takes effect with the one
  // after it.
  await operate(connection.id, 'fail');
  expect((await wecom.sync(connection.id)).result).toMatchObject({ succeeded: 0, failed: 1 });
  expect((await wecom.getConnection()).connections).toMatchObject([{ status: 'error' }]);
  await wecom.sync();
  // Staff leave from the end of the list, so the last imported member is the one who has gone.
  const leaver = (await synced()).at(-1)!;
  expect(leaver).toMatchObject({ status: 'disabled', disabledReason: 'source_missing' });

  // The manager's decision has to survive the next sync, although the person is still missing from
  // the organisation.
  await enterprise.updateMember(leaver.userId, { status: 'active' });
  await wecom.sync();
  await wecom.deleteConnection(connection.id);
  // A leftover reason would show up here in place of the status, so this also proves that enabling
  // clears it.
  expect((await synced()).map(member => member.disabledReason ?? member.status)).toEqual(Array(5).fill('active'));
});

test('a plain member can neither see nor change connections', async () => {
  const wecom = (await openServer()).signedIn('陈思雨').client(wecomTable);
  // Wrapped in functions so that the requests are sent one at a time, each checked before the
  // next.
  for (const ask of [
    () => wecom.getConnection(),
    () => wecom.saveConnection(binding),
    () => wecom.sync(),
    () => wecom.deleteConnection('x'),
  ])
    await expect(ask()).rejects.toThrow('管理员');
});
