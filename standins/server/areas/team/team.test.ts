/*
 * Checks who may do what in a team by sending requests through the API clients to a server that
 * each test opens for itself. The permission tests pass a table of named requests to `forbidden`
 * and compare the names it returns, so one expected list states both what is denied and what is
 * allowed. The remaining tests look at newcomers and at the computers of colleagues. All rely on
 * seeded accounts: `user-1` is the owner, `user-2` an administrator and `user-15` a plain member.
 */
import { expect, test } from 'vitest';
import { devicesTable } from '../../../../common/api/settings';
import { usageTable } from '../../../../common/api/wallet';
import { wecomTable } from '../../../../common/api/wecom';
import { openServer } from '../../../../tests/support/server';
import { personalSeed } from '../../companySeed';

/**
 * Derived from the helper's `as`, so that the type follows any change to the set of clients.
 */
type Clients = ReturnType<Awaited<ReturnType<typeof openServer>>['as']>;
type Requests = Record<string, (clients: Clients) => Promise<unknown>>;

/** The names of the requests that the server refuses with 403. Any other failure fails the test. */
async function forbidden(clients: Clients, requests: Requests): Promise<string[]> {
  const names: string[] = [];
  // Sent one after another, so the names come back in table order. The tests compare them with
  // `Object.keys`, where the order counts.
  for (const [name, send] of Object.entries(requests))
    await send(clients).catch(error => (error.answer?.status === 403 ? names.push(name) : Promise.reject(error)));
  return names;
}

/**
 * These need a manager of a real team, so a personal account is refused all of them.
 */
const teamPages: Requests = {
  profile: ({ enterprise }) => enterprise.updateProfile({ name: '新名字' }),
  invite: ({ enterprise }) => enterprise.createInvite({ role: 'member', expiresInDays: 7 }),
  department: ({ enterprise }) => enterprise.createDepartment({ name: '新部门', parentId: null, memberUserIds: [], managerUserIds: [] }),
  wecom: ({ client }) => client(wecomTable).getConnection(),
};
/**
 * A plain member is refused these, but a personal account gets through.
 */
const administratorPages: Requests = {
  ledger: ({ client }) => client(usageTable).listUserLedger({ page: 1, pageSize: 10, month: '2025-03' }),
  menu: ({ enterprise }) => enterprise.updateDesktopNav([], [], []),
  catalog: ({ enterprise }) => enterprise.getApplicationCatalog(),
  grants: ({ enterprise }) => enterprise.listMemberCodeAccess(),
  domains: ({ enterprise }) => enterprise.createCodeAllowedDomain({ hostname: 'api.tea.example' }),
};

test('administrators, members and personal accounts are denied the operations that their pages hide', async () => {
  const server = await openServer();
  const requests = { ...teamPages, ...administratorPages };
  const personal = server.as(server.people.signIn(personalSeed.userId, personalSeed.teamId).token);
  // An empty list proves that every request succeeded, since a failure other than 403 would have
  // rejected.
  expect(await forbidden(server.signedIn('周远'), requests)).toEqual([]);
  expect(await forbidden(server.signedIn('陈思雨'), requests)).toEqual(Object.keys(requests));
  // Equality also shows that the personal account passes everything in `administratorPages`.
  expect(await forbidden(personal, requests)).toEqual(Object.keys(teamPages));
});

test('an administrator manages other members, but neither the owner nor their own rights', async () => {
  const server = await openServer();
  const refused = await forbidden(server.signedIn('周远'), {
    memberRole: ({ enterprise }) => enterprise.updateMember('user-15', { role: 'admin' }),
    ownNickname: ({ enterprise }) => enterprise.updateMember('user-2', { displayName: '远哥' }),
    // Null is a value and not an omission, so `checkPermissions` sees a change to the caller's own
    // quota.
    ownQuota: ({ enterprise }) => enterprise.updateMember('user-2', { dailyCreditQuota: null }),
    ownerNickname: ({ enterprise }) => enterprise.updateMember('user-1', { displayName: '老板' }),
    ownerStatus: ({ enterprise }) => enterprise.updateMember('user-1', { status: 'disabled' }),
  });
  expect(refused).toEqual(['ownQuota', 'ownerNickname', 'ownerStatus']);
  // The owner can't appoint another owner either. The role is refused with 400, which `forbidden`
  // would pass on as an error, so the message is tested directly.
  await expect(server.signedIn('林晓').enterprise.updateMember('user-15', { role: 'owner' })).rejects.toThrow('角色或状态不正确');
});

test('a withdrawn grant closes AI programming', async () => {
  const server = await openServer();
  const [owner, member] = ['林晓', '陈思雨'].map(name => server.signedIn(name));
  // Created while the grant still stands, so that `open` asks for an existing project.
  const { project } = await member.enterprise.createCodeProject({ name: '排班' });
  const requests: Requests = {
    list: ({ enterprise }) => enterprise.listCodeProjects(),
    shared: ({ enterprise }) => enterprise.listCollaborativeCodeProjects({}),
    create: ({ enterprise }) => enterprise.createCodeProject({ name: '值班' }),
    open: ({ enterprise }) => enterprise.getCodeProjectCollaboration(project.id),
    apiApplications: ({ enterprise }) => enterprise.listApiApplications({}),
  };
  // This first round shows that all the requests work with the grant, so the refusals in the
  // second round come from its withdrawal.
  expect(await forbidden(member, requests)).toEqual([]);
  await owner.enterprise.updateMemberCodeAccess('user-15', 'disabled', true);
  expect(await forbidden(member, requests)).toEqual(Object.keys(requests));
});

test('somebody who joins the team starts without AI programming', async () => {
  const { people, signedIn } = await openServer();
  const { account } = people.addAccount({ phone: '13900000001', displayName: '新同事' });
  // Joins through the store without any grant being set, so the mode read next is the one a
  // newcomer starts with.
  people.join(account, people.teams[0].id, 'member');
  expect((await signedIn('新同事').enterprise.getCodeAccess()).access.effectiveMode).toBe('disabled');
});

test('a member neither sees nor unbinds the computer of a colleague', async () => {
  const server = await openServer();
  const [owner, member] = ['林晓', '陈思雨'].map(name => server.signedIn(name).client(devicesTable));
  // The other computers are kept to show at the end that unbinding removed the first one alone.
  const [computer, ...others] = (await owner.listDevices()).devices;
  expect(await member.listDevices()).toEqual({ devices: [] });
  await expect(member.unbindDevice(computer.id)).rejects.toThrow('设备不存在');
  await owner.unbindDevice(computer.id);
  expect(await owner.listDevices()).toEqual({ devices: others });
});
