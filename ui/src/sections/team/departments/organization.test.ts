/*
 * Checks the organisation tree and the rewriting of member lists on small hand-made data, without
 * rendering or requests. The shared `departments` form the chain sales, shops, lake, with law as a
 * second root; tests that need another shape build their own.
 */
import { expect, test } from 'vitest';
import type { Department } from '../../../api';
import { buildOrganization, possibleParents, rewrittenDepartments, usersOf } from './organization';

const department = (id: string, parentId: string | null, memberUserIds: string[], managerUserIds: string[] = []): Department => ({
  id,
  name: id,
  parentId,
  memberUserIds,
  managerUserIds,
});
const departments = [
  department('sales', null, ['a']),
  department('shops', 'sales', ['a', 'b']),
  department('lake', 'shops', ['c']),
  department('law', null, []),
];

test('a department counts everybody below it once, and cannot be moved below its own descendants', () => {
  const organization = buildOrganization([], departments);
  // `a` is listed in both sales and shops but counted once, and `c` comes from two levels further
  // down.
  expect(usersOf(organization, 'sales')).toEqual(new Set(['a', 'b', 'c']));
  expect(possibleParents(organization, 'shops').map(({ id }) => id)).toEqual(['sales', 'law']);
});

test('a loop of parents is still drawn and counted', () => {
  // x and y name each other as parent, so neither is a natural root. The lookup must still end and
  // find the users of both.
  expect(usersOf(buildOrganization([], [department('x', 'y', ['a']), department('y', 'x', ['b'])]), 'x')).toEqual(new Set(['a', 'b']));
});

test('a WeCom department holds the mapped members of its own connection', () => {
  const unit = (connectionId: string, id: number, parent?: number) => ({
    id: '',
    connectionId,
    wecomDepartmentId: id,
    parentWecomDepartmentId: parent,
    name: '',
    sortOrder: 0,
  });
  const member = (connectionId: string, systemUserId: string) => ({
    connectionId,
    systemUserId,
    departmentIds: [2],
    enabled: true,
    status: 'active',
  });
  // All three members claim department 2, which exists in both connections. The one without a
  // `systemUserId` is left out and `b` belongs to c2, so node 1 of c1 gets only `a`, through its
  // child 2.
  const wecom = {
    departments: [unit('c1', 1), unit('c1', 2, 1), unit('c2', 2)],
    members: [member('c1', 'a'), member('c1', ''), member('c2', 'b')],
  };
  expect(usersOf(buildOrganization([], [], wecom), 'wecom:c1:1')).toEqual(new Set(['a']));
});

test('only what the user changed is rewritten, and a manager stays', () => {
  const current = [
    department('left', null, ['me', 'newcomer']),
    department('led', null, ['me'], ['me']),
    department('joinedMeanwhile', null, ['me']),
    department('chosen', null, ['other']),
  ];
  // `led` is no longer wanted but `me` manages it, and `joinedMeanwhile` is in neither list, so
  // both are left alone. `newcomer` survives because the new list is built from `current`.
  const rewritten = rewrittenDepartments(current, 'me', ['left', 'led'], ['chosen']);
  expect(rewritten.map(({ id, memberUserIds }) => [id, memberUserIds])).toEqual([
    ['left', ['newcomer']],
    ['chosen', ['other', 'me']],
  ]);
});
