/*
 * Tests projects, messages, grants and development sessions by calling a running test server as
 * one or more members and checking its answers. Each test opens its own server and reaches it
 * through a signed-in member's client, or through plain fetch for the routes of devices, previews
 * and the operator page. The steps within a test depend on their order, because later expectations
 * rest on the records that earlier calls left behind.
 */
import { expect, test } from 'vitest';
import { openServer } from '../../../../tests/support/server';
import { device } from '../device';
import { deviceHub } from '../device/hub';
import { code } from './index';
import { preview } from './preview';
import { codeRepositories } from './repositories';

test('a project belongs to its members, a session to its user, and a message is stored once', async () => {
  const { as, people, kit, origin } = await openServer({ areas: [code, device] });
  const [team] = people.teams;
  const members = people.members.filter(({ enterpriseId, status }) => enterpriseId === team.id && status === 'active');
  // Both need the plain team role. A team owner or admin has a role even in projects that don't
  // list them, so such a colleague would see the project before being added.
  const [maker, colleague] = members.filter(({ role }) => role === 'member');
  const api = (userId: string) => as(people.signIn(userId, team.id).token).enterprise;
  const mine = api(maker.userId);
  const theirs = api(colleague.userId);

  const { project } = await mine.createCodeProject({ name: '巡店' });
  expect(project.accessRole).toBe('admin');
  expect((await theirs.listCodeProjects()).projects).toEqual([]);
  await expect(theirs.createCodeSession(project.id)).rejects.toMatchObject({ answer: { status: 403 } });
  await mine.addCodeProjectMember(project.id, { userId: colleague.userId, role: 'collaborator' });
  expect((await theirs.listCodeProjects()).projects).toMatchObject([{ id: project.id, accessRole: 'collaborator' }]);

  const { session } = await mine.createCodeSession(project.id);
  const question = { role: 'user' as const, content: '做一个巡店表', idempotencyKey: 'k' };
  const { message, sessionTitle } = await mine.appendCodeSessionMessage(project.id, session.id, question);
  expect(sessionTitle).toBe('做一个巡店表');
  // The same key stands for the same message, so a repeated request gets the stored message back
  // instead of adding a second one.
  expect((await mine.appendCodeSessionMessage(project.id, session.id, question)).message).toEqual(message);
  expect((await mine.listCodeSessions(project.id)).sessions).toMatchObject([{ title: '做一个巡店表', replyStatus: 'replying' }]);
  const failure = { role: 'assistant' as const, content: '没有做成', status: 'failed' as const };
  await mine.appendCodeSessionMessage(project.id, session.id, failure);
  expect(await mine.getCodeSessionTaskState(project.id, session.id)).toMatchObject({ replyStatus: 'failed', message: failure });
  expect((await mine.listCodeSessionMessages(project.id, session.id, { limit: 1 })).messages).toMatchObject([failure]);
  expect((await theirs.listCodeSessions(project.id)).sessions).toEqual([]);
  expect(await mine.stopCodeSessionTask(project.id, session.id)).toEqual({ available: false, found: false });

  // The device is added on the hub directly. Its token then stands for the maker and this team on
  // the device routes.
  const bound = deviceHub(kit).addDevice({ userId: maker.userId, teamId: team.id, clientId: 'c', name: 'c', platform: '' });
  const context = (id: string) =>
    fetch(`${origin}/api/desktop-agent/code/projects/${id}/openapi-context`, { headers: { authorization: `Bearer ${bound.token}` } });
  expect(await (await context(project.id)).json()).toMatchObject({
    project: { name: '巡店' },
    application: { credential: { configured: false } },
  });
  // Seeded projects list only people whose team role isn't 'member', so the maker has no role here
  // and the device is refused like its user.
  expect((await context('tea-orders')).status).toBe(403);
});

test('a seeded published project has cloud code, also for two first requests at once', async () => {
  const { kit } = await openServer({ areas: [code] });
  const { headOf } = codeRepositories(kit);
  // Promise.all starts both calls for store-inspection before either has finished. Equal commit
  // ids show that the two requests ended up with one history.
  const [first, second, unpublished] = await Promise.all(['store-inspection', 'store-inspection', 'tea-orders'].map(id => headOf(id)));
  expect(first).toMatch(/^[0-9a-f]{40}$/);
  expect([second, unpublished]).toEqual([first, '']);
});

test('a member without the code grant can neither list nor create projects', async () => {
  const { enterprise } = (await openServer()).signedIn('黄丽娟');
  await expect(enterprise.listCodeProjects()).rejects.toThrow('还没有开通');
  await expect(enterprise.createCodeProject({ name: '点单' })).rejects.toThrow('还没有开通');
});

test('a member’s development session of a project lives until it is ended', async () => {
  const { signedIn, origin } = await openServer({ areas: [code, preview] });
  const { enterprise } = signedIn('林晓');
  const token = async (id = 'tea-orders') => (await enterprise.createCodeDevelopmentSession(id)).session.token;
  const post = (path: string, authorization = '') => fetch(origin + path, { method: 'POST', headers: { authorization }, body: '{}' });
  const beat = async (ofToken: string) => (await post('/api/code-runtime/development/heartbeat', `Bearer ${ofToken}`)).status;
  const first = await token();
  // The awaits in the array run in order: a repeated request returns the same token, another
  // project gets a different one, and the first token is still accepted.
  expect([await token(), await token('store-inspection'), await beat(first)]).toEqual([first, expect.not.stringMatching(first), 200]);
  await post('/operator/preview/end-sessions');
  const second = await token();
  expect([second === first, await beat(first), await beat(second)]).toEqual([false, 401, 200]);
});

test('deleting a session between two pages skips no other session', async () => {
  const { enterprise } = (await openServer({ areas: [code] })).signedIn('林晓');
  for (const title of ['一', '二', '三', '四']) await enterprise.createCodeSession('tea-orders', { title });
  const first = await enterprise.listCodeSessions('tea-orders', { limit: 2 });
  // With sessions A, B, C and D and pages of two, this deletes B. A cursor that merely counted two
  // entries would then continue at D and lose C.
  await enterprise.deleteCodeSession('tea-orders', first.sessions[1].id);
  const second = await enterprise.listCodeSessions('tea-orders', { limit: 2, cursor: first.nextCursor });
  // The first page was fetched before the deletion and still holds the deleted session, so both
  // pages together must give all four titles. Sorting leaves the order of the list out of the
  // test.
  expect([...first.sessions, ...second.sessions].map(({ title }) => title).sort()).toEqual(['一', '二', '三', '四'].sort());
  expect(second.hasMore).toBe(false);
});
