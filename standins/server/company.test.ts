/*
 * Exercises sign-in, sessions, invites, departments and the employee picker through the API of a
 * running server. The tests open a server of their own, so changes in one don't reach another.
 * Expected names, ids and counts come from the seeded company, so changing the seeds means
 * revisiting them. Where a person would use the operator page, the tests fetch it or post its
 * form.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { ChoiceAnswer, EnterpriseSession } from '../../common/api/auth';
import { openServer } from '../../tests/support/server';
import { developmentPassword } from './company';

/**
 * Matches the status and the code but not the message, so wording can change without breaking
 * these tests.
 */
const refusal = (status: number, code: string) => expect.objectContaining({ answer: expect.objectContaining({ status, code }) });

describe('sign-in', () => {
  test('an account of two teams chooses one, works there, moves to the other and signs out', async () => {
    const server = await openServer();
    const { auth } = server.as();
    const password = developmentPassword();
    // Without a team, the login of someone in two teams answers with the choices and not with a
    // session.
    const { enterpriseChoices } = (await auth.login({ account: '13800000001', password })) as ChoiceAnswer;
    expect(enterpriseChoices.map(choice => choice.enterpriseName)).toEqual(['杭州青岚茶业有限公司', '青岚茶文化工作室']);

    const [{ enterpriseId }, second] = enterpriseChoices;
    // The same credentials plus a chosen team complete the sign-in.
    const session = (await auth.login({ account: '13800000001', password, enterpriseId })) as EnterpriseSession;
    const me = server.as(session.token).auth;
    expect(await me.getMe()).toMatchObject({ enterpriseId, user: { displayName: '林晓' }, member: { role: 'owner' } });
    // The role belongs to the membership: the same person owns the first team and is a plain
    // member of the second.
    expect(await me.switchEnterprise(second.enterpriseId)).toMatchObject({ enterpriseId: second.enterpriseId, member: { role: 'member' } });
    await me.logout();
    // The token was valid a moment ago, so the refusal shows that signing out ended the session on
    // the server.
    await expect(me.getMe()).rejects.toEqual(refusal(401, 'UNAUTHORIZED'));
  });

  // A wrong password and an unknown phone expect the same code, so the answer doesn't reveal which
  // phones have an account. The last two cases have correct credentials and fail for other
  // reasons.
  test.each([
    ['a wrong password', { account: '13800000002', password: 'guess' }, refusal(400, 'WRONG_CREDENTIALS')],
    ['an unknown phone', { account: '13900000000', password: developmentPassword() }, refusal(400, 'WRONG_CREDENTIALS')],
    ['a disabled account', { account: '13800000034', password: developmentPassword() }, refusal(403, 'ACCOUNT_DISABLED')],
    [
      'a team that the user is not in',
      { account: '13800000002', password: developmentPassword(), enterpriseId: 'team-studio' },
      refusal(403, 'NOT_A_MEMBER'),
    ],
  ])('%s is refused', async (_case, credentials, expected) => {
    const { auth } = (await openServer()).as();
    await expect(auth.login(credentials)).rejects.toEqual(expected);
  });

  // Two parties take part: the browser that polls for a session, and the operator page that stands
  // in for the phone.
  test('a scanned code signs in the user whom the operator page confirms, once', async () => {
    const server = await openServer();
    const { auth } = server.as();
    const { scanLogin, miniProgramCode } = await auth.createScanLogin();
    expect(miniProgramCode.imageDataUrl).toMatch(/^data:image\/png/);
    // Polling before the confirmation is a normal answer without a session, not an error.
    expect((await auth.pollScanLogin(scanLogin.id)).session).toBeUndefined();

    // The origin is a parameter because the operator's forms must come from the server's own
    // pages.
    const confirm = (origin: string) =>
      fetch(`${server.origin}/operator/accounts/confirm`, {
        method: 'POST',
        headers: { origin },
        body: new URLSearchParams({ id: scanLogin.id, userId: 'user-2' }),
      });
    // The refused attempt must not use up the code, as the next line confirms the same one.
    expect((await confirm('https://elsewhere.example')).status).toBe(403);
    expect((await confirm(server.origin)).url).toContain('/operator');
    expect((await auth.pollScanLogin(scanLogin.id)).session).toMatchObject({ user: { displayName: '周远' } });
    // The session was handed out by the previous poll; the code is gone after that.
    await expect(auth.pollScanLogin(scanLogin.id)).rejects.toEqual(refusal(404, 'NOT_FOUND'));
  });

  test('neither passwords nor tokens are stored in the records', async () => {
    const server = await openServer();
    const session = await server.as().auth.register({ account: '13911112222', password: 'my-own-secret' });
    // Records are written with a delay, so they are forced to disk before the files are read.
    server.kit.records.flush();
    const folder = server.kit.records.folder('records');
    const stored = readdirSync(folder)
      .map(name => readFileSync(join(folder, name), 'utf8'))
      .join();
    // Shows that the new account did reach the files; without this, the two checks below could
    // pass on missing data.
    expect(stored).toContain('13911112222');
    expect(stored).not.toContain('my-own-secret');
    expect(stored).not.toContain(session.token);
  });
});

describe('team', () => {
  test('only managers change the team, and nobody moves a department below itself', async () => {
    const server = await openServer();
    const owner = server.signedIn('林晓').enterprise;
    const member = server.signedIn('陈思雨').enterprise;
    const { departments } = await member.listDepartments();
    // These two are parent and child in the seeds, which the refused move below depends on.
    const parent = departments.find(entry => entry.name === '营销中心')!;
    const child = departments.find(entry => entry.name === '电商运营部')!;
    await expect(member.updateDepartment(child.id, { name: '线上部' })).rejects.toEqual(refusal(403, 'FORBIDDEN'));
    // Accepting this would close a loop: the parent would sit below its own child.
    await expect(owner.updateDepartment(parent.id, { parentId: child.id })).rejects.toEqual(refusal(400, 'INVALID_PARENT'));
    // Names a manager without listing them as a member; the check below expects the server to add
    // them to the members.
    await owner.updateDepartment(child.id, { name: '线上部', managerUserIds: ['user-1'] });
    const changed = (await owner.listDepartments()).departments.find(entry => entry.id === child.id);
    expect(changed).toMatchObject({ name: '线上部', parentId: parent.id, memberUserIds: expect.arrayContaining(['user-1']) });
    await expect(member.updateMember('user-1', { dailyCreditQuota: 1 })).rejects.toEqual(refusal(403, 'FORBIDDEN'));
  });

  // The code travels outside the product, from the operator page to the guest, which is why the
  // page has to show it.
  test('whoever types the code that the operator page shows joins the team', async () => {
    const server = await openServer();
    const { invite } = await server.signedIn('林晓').enterprise.createInvite({ role: 'member', expiresInDays: 7 });
    // Registering gives the guest a team of their own, so accepting the invite adds a second
    // membership.
    const guest = await server.as().auth.register({ account: '13911113333', password: '123456', displayName: '新同事' });
    expect(await (await fetch(`${server.origin}/operator`)).text()).toContain(`<code>${invite.code}</code>`);
    // The product sends what was typed in capitals.
    const { token } = await server.as(guest.token).auth.acceptEnterpriseInvite(invite.code.toUpperCase());
    // Accepting returns a new token for the joined team, and this one is used from here on.
    expect(await server.as(token).auth.getMe()).toMatchObject({ enterpriseId: 'team-qinglan', member: { role: 'member' } });
  });

  test('the employee picker counts, finds, pages and remembers', async () => {
    const { enterprise } = (await openServer()).signedIn('林晓');
    const { counts, departments } = await enterprise.listEmployeePickerDepartments();
    // Nobody has been picked yet, so the recent list starts at zero.
    expect(counts).toEqual({ all: 33, unassigned: 1, resigned: 2, recent: 0 });
    const centre = departments.find(entry => entry.name === '供应链中心')!;
    const found = await enterprise.listEmployeePickerEmployees({ scope: 'department', departmentId: centre.id });
    // The count shown beside a department and the search within it must agree.
    expect(found.total).toBe(centre.employeeCount);
    // A department includes those below it.
    expect(new Set(found.items.map(item => item.departmentName)).size).toBeGreaterThan(1);
    expect((await enterprise.listEmployeePickerEmployees({ scope: 'all', keyword: '采购' })).items).toHaveLength(2);
    // With 33 employees and 30 to a page, the second page holds the remaining 3.
    expect((await enterprise.listEmployeePickerEmployees({ scope: 'all', page: 2, pageSize: 30 })).items).toHaveLength(3);
    await enterprise.saveEmployeePickerRecents(['employee-3', 'employee-9']);
    // The saved order is kept, and the ids come back as full entries.
    expect((await enterprise.listEmployeePickerRecents()).items.map(item => item.realName)).toEqual(['沈若溪', '吴小满']);
    // An id that no longer exists is counted, and doesn't fail the request.
    expect(await enterprise.resolveEmployeePickerItems(['employee-1', 'gone'])).toMatchObject({ unavailableCount: 1 });
  });
});
