/*
 * Tests access rights over HTTP against servers with seeded data. One group sends bare requests to
 * all listed operations and compares the names of those with a certain status, so a newly added
 * operation is covered without a new test. The others change a member's menus or an application's
 * audience and check who is refused, or compare what two members see.
 */
import { expect, test } from 'vitest';
import { brandsTable } from '../../common/api/brands';
import { codeTable } from '../../common/api/code';
import { allOperations } from '../../common/api/operations';
import { supplyFrameTable } from '../../common/api/supplyChain';
import { openServer } from '../../tests/support/server';
import { developmentToken } from './company';

/** Calls the operations without a body and with made-up ids; gives the names of those whose status is picked. */
async function operationsAnswering(isPicked: (status: number) => boolean, token?: string): Promise<string[]> {
  const { origin } = await openServer();
  const picked: string[] = [];
  for (const { name, route } of allOperations()) {
    // A route such as "GET /a/:resource/:id" becomes the method GET and the path /a/items/unknown.
    // The resource must be replaced first, because the general pattern would turn it into
    // "unknown" too.
    const [method, path] = route
      .replace(':resource', 'items')
      .replace(/[:*]\w+/g, 'unknown')
      .split(' ');
    const response = await fetch(origin + path, { method, headers: token ? { authorization: `Bearer ${token}` } : {} });
    // Only the status matters; cancelling the unread body frees the connection during the long
    // loop.
    await response.body?.cancel();
    if (isPicked(response.status)) picked.push(name);
  }
  // Sorted, so the expected names don't depend on the order of the operation tables.
  return picked.sort();
}

test('only signing in and out works without a sign-in', async () => {
  // Every operation that isn't listed here has to answer 401. A new one that answers otherwise
  // makes the test fail until it is added.
  expect(await operationsAnswering(status => status !== 401)).toEqual([
    'auth.createScanLogin',
    'auth.login',
    'auth.logout',
    'auth.pollScanLogin',
    'auth.register',
  ]);
});

test('no operation fails on a request without a body', async () => {
  // The development sign-in outlasts the call that signs out.
  expect(await operationsAnswering(status => status >= 500, developmentToken())).toEqual([]);
});

test('brands are changed only with their menu of the supply chain', async () => {
  const server = await openServer();
  const { saveSupplyChainMemberMenus } = server.signedIn('林晓').client(supplyFrameTable);
  const { createBrand, updateBrand } = server.signedIn('陈思雨').client(brandsTable);
  // Kept as functions so that the same two requests can be sent under both menu settings; only the
  // saved menus differ between refusal and success.
  const changes = [
    () => createBrand({ name: '云栖', logoUrl: '', sortOrder: 0, isActive: true }),
    () => updateBrand('brand-qinglan', { isActive: false }),
  ];

  await saveSupplyChainMemberMenus('user-15', ['items']);
  for (const change of changes) await expect(change()).rejects.toMatchObject({ answer: { status: 403 } });
  await saveSupplyChainMemberMenus('user-15', ['brands']);
  for (const change of changes) await expect(change()).resolves.toHaveProperty('brand');
});

test.each([
  ['approval-management', 'approval/history'],
  ['approval-management', 'hr/leave/balances'],
  ['enterprise-management', 'archive/subjects/subject-shops/profile'],
  ['enterprise-management', 'business-data?subjectId=subject-shops'],
  ['store-management', 'stores'],
])('a member outside the audience of %s cannot read %s', async (appKey, path) => {
  const { origin, people, signedIn } = await openServer();
  const statusFor = async (userId: string) => {
    const headers = { authorization: `Bearer ${people.signIn(userId, people.teams[0].id).token}` };
    return (await fetch(`${origin}/api/enterprise/${path}`, { headers })).status;
  };
  await signedIn('林晓').enterprise.updateCatalogApplication(appKey, {
    categoryKey: 'office',
    sortOrder: 0,
    enabled: true,
    visibilityMode: 'restricted',
    visibleUserIds: ['user-14'],
  });
  // user-14 is on the list and user-15 isn't. user-2 isn't listed either, but still gets in, so
  // the restriction doesn't apply to everyone.
  expect([await statusFor('user-14'), await statusFor('user-15'), await statusFor('user-2')]).toEqual([200, 403, 200]);
});

test("the activity of code projects names only the caller's own", async () => {
  const server = await openServer();
  const projectsOf = async (name: string) => (await server.signedIn(name).client(codeTable).listCodeProjectActivity()).projects;
  expect(await projectsOf('林晓')).toContainEqual(expect.objectContaining({ projectId: 'store-inspection' }));
  expect(await projectsOf('陈思雨')).toEqual([]);
});
