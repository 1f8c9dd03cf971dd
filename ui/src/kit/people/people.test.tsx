/*
 * Checks the people pickers in a rendered page, and the tree and member functions by direct calls.
 * The rendered tests pass small in-memory data through props, loaders or a source, act on elements
 * by role and accessible name, and compare what is shown or what the callbacks received. `source`
 * builds new mocks on every call, so a failure set up once in one test cannot reach another.
 */
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { page, render, see, until, userEvent } from '../../testing/render';
import { DepartmentPickerDialog } from './DepartmentPickerDialog';
import { DepartmentTreeSelect } from './DepartmentTreeSelect';
import { buildDepartmentTree, departmentPath, flattenDepartmentTree, type HrDepartment } from './departmentTree';
import { EmployeePickerDialog } from './EmployeePickerDialog';
import { MemberAccountPicker } from './MemberAccountPicker';
import { MemberDepartmentPicker } from './MemberDepartmentPicker';
import { filterActiveMembers, memberSecondaryText, normalizeTeamMember, pickMembersInOrder, uniqueIds } from './members';
import type { EmployeePickerItem, EmployeeSource } from './useEmployeeList';

/**
 * One branch of three levels and a second root without children, so that paths, expansion and
 * subtrees can be told apart from a flat list.
 */
const departments: HrDepartment[] = [
  { id: 'd1', name: '研发中心' },
  { id: 'd2', name: '前端组', parentId: 'd1' },
  { id: 'd3', name: '体验小组', parentId: 'd2' },
  { id: 'd4', name: '行政部' },
];

// When two name each other, neither is a root at first; the later pass over the whole list starts
// at 甲, places 乙 below it and stops there because 甲 is already placed. In the last case 乙 comes
// first although it is listed second, since its unlisted parent makes it a root before that later
// pass reaches 甲.
test.each<[string, HrDepartment[], string[]]>([
  ['children follow their parents', departments, ['研发中心', '研发中心 / 前端组', '研发中心 / 前端组 / 体验小组', '行政部']],
  [
    'two that name each other',
    [
      { id: 'a', name: '甲', parentId: 'b' },
      { id: 'b', name: '乙', parentId: 'a' },
    ],
    ['甲', '甲 / 乙'],
  ],
  [
    'one that names itself, one whose parent is missing',
    [
      { id: 'a', name: '甲', parentId: 'a' },
      { id: 'b', name: '乙', parentId: 'x' },
    ],
    ['乙', '甲'],
  ],
])('every department appears once: %s', (_case, list, paths) => {
  expect(flattenDepartmentTree(buildDepartmentTree(list)).map(node => node.path)).toEqual(paths);
  // The walk upwards has to end at a loop too, with the department itself still last in its path.
  for (const { id } of list) expect(departmentPath(list, id).at(-1)?.id).toBe(id);
});

test('members are found by any of their texts and kept in the order of the ids', () => {
  const members = [
    normalizeTeamMember({ userId: 'u1', displayName: '王小明', departmentNames: ['前端组'] }),
    normalizeTeamMember({ userId: 'u2', displayName: 'Li Na', loginPhone: '138' }),
    normalizeTeamMember({ userId: 'u3', displayName: '陈思远', status: 'disabled' }),
  ];
  // The first two members have no status and become active by default, while the disabled third is
  // left out even by an empty query.
  expect(filterActiveMembers(members, '').map(member => member.userId)).toEqual(['u1', 'u2']);
  // The second query matches only after its leading space is trimmed and both sides are in lower
  // case.
  expect([filterActiveMembers(members, '前端')[0].userId, filterActiveMembers(members, ' li n')[0].userId]).toEqual(['u1', 'u2']);
  expect(uniqueIds([' u2', 'u2', '', null, 'u1'])).toEqual(['u2', 'u1']);
  // The unknown id x leaves no hole in the result.
  expect(pickMembersInOrder(members, ['u2', 'x', 'u1']).map(member => member.userId)).toEqual(['u2', 'u1']);
  expect([memberSecondaryText(members[1], 'account'), memberSecondaryText({ userId: 'x' }, 'department')]).toEqual([
    '138 · u2',
    '未设置部门',
  ]);
});

test('select-all covers a department with everything below it and leaves locked members alone', async () => {
  // 丙 names the department d3 itself, whereas 甲 and 乙 are named by d1's member list below, so both
  // sources of membership are in use. 丁 is in no department.
  const members = ['甲', '乙', '丙', '丁'].map((name, index) => ({ id: `u${index + 1}`, name, departmentIds: index === 2 ? ['d3'] : [] }));
  const onConfirm = vi.fn();
  render(
    <MemberDepartmentPicker
      open
      mode="member"
      title="选择成员"
      members={members}
      departments={[{ ...departments[0], memberUserIds: ['u1', 'u2'] }, ...departments.slice(1)]}
      selectedIds={['u4', 'u2']}
      lockedIds={['u2']}
      allowSelectAll
      onClose={() => {}}
      onConfirm={onConfirm}
    />,
  );
  // The 3 is u1 and u2 directly in d1 plus u3 in d3, two levels further down.
  await page.getByRole('button', { name: '研发中心 3' }).click();
  await page.getByRole('checkbox', { name: '全选该部门及子部门' }).click();
  // `force` skips the wait for an enabled element, so the click really is tried on the locked
  // member.
  await page.getByRole('option', { name: /乙/ }).click({ force: true });
  // The 4 is made up of the two chosen at the start plus u1 and u3.
  await page.getByRole('button', { name: '确定（4）' }).click();
  // Earlier choices keep their places and new ones follow. The outer array is the list of calls
  // and the next is the arguments of the one call.
  expect(onConfirm.mock.calls).toEqual([[['u4', 'u2', 'u1', 'u3']]]);
});

test('accounts chosen earlier stay when the server no longer lists them, and a failed save keeps the choice', async () => {
  const onConfirm = vi.fn(async () => Promise.reject(new Error('没有权限')));
  // The loader below does not return this account, so it can survive only by being carried over
  // from `value`.
  const value = [{ userId: 'old', displayName: '旧账号' }];
  const loader = async () => [{ userId: 'u1', displayName: '王小明' }];
  render(<MemberAccountPicker open value={value} memberLoader={loader} onClose={() => {}} onConfirm={onConfirm} />);
  const card = page.getByRole('checkbox', { name: '选择王小明' });
  await expect.element(card).toBeVisible();
  await page.getByRole('searchbox').click();
  // Tab leaves the search field for the list, and the space after it presses the focused card.
  await userEvent.keyboard('{Tab} ');
  await page.getByRole('button', { name: '确认选择' }).click();
  await see('没有权限');
  // The card's name changes once it is chosen, so finding it under this name already shows that
  // the failed save kept the choice.
  await expect.element(page.getByRole('checkbox', { name: '取消选择王小明' })).toBeChecked();
  // The mock is declared without parameters, so its calls need a cast before an argument can be
  // read.
  expect((onConfirm.mock.calls as unknown[][])[0][0]).toMatchObject([{ userId: 'old' }, { userId: 'u1' }]);
});

test('End and Home lead to the last and the first of thousands, though only some are rendered', async () => {
  const members = Array.from({ length: 5000 }, (_, index) => ({ userId: `u${index + 1}`, displayName: `员工${index + 1}` }));
  render(<MemberAccountPicker open memberLoader={async () => members} onClose={() => {}} onConfirm={async () => {}} />);
  await expect.element(page.getByRole('checkbox', { name: '选择员工1', exact: true })).toBeVisible();
  await userEvent.keyboard('{Tab}');
  // The steps build on each other: an arrow after a jump has to continue from the row that the
  // jump focused, not from where the focus was before.
  for (const [keys, name] of [
    ['{End}', '员工5000'],
    ['{ArrowUp}', '员工4999'],
    ['{Home}', '员工1'],
    ['{ArrowDown}', '员工2'],
  ]) {
    await userEvent.keyboard(keys);
    // The focus arrives only after scrolling and rendering, so the check is retried until it
    // holds. Without `exact`, the name of 员工1 would also match 员工10 and others.
    await expect.element(page.getByRole('checkbox', { name: `选择${name}`, exact: true })).toHaveFocus();
  }
});

test('the arrow keys pass members that are added already, and choose none of them', async () => {
  const members = ['甲', '乙', '丙'].map((name, index) => ({ id: `u${index + 1}`, name }));
  const props = { open: true, mode: 'member' as const, title: '选择成员', members, departments: [], selectedIds: [], onClose: () => {} };
  const onConfirm = vi.fn();
  render(<MemberDepartmentPicker {...props} lockedIds={['u1', 'u2']} onConfirm={onConfirm} />);
  await page.getByRole('searchbox').click();
  // Each of the three spaces presses one member in turn. The first two are locked and must ignore
  // it while still taking the focus, which leaves u3 as the single choice.
  await userEvent.keyboard('{Tab} {ArrowDown} {ArrowDown} ');
  await page.getByRole('button', { name: '确定（1）' }).click();
  expect(onConfirm.mock.calls).toEqual([[['u3']]]);
});

const employee = (id: number, employmentStatus: EmployeePickerItem['employmentStatus'] = 'active'): EmployeePickerItem => ({
  id: `e${id}`,
  realName: `员工${id}`,
  aliasName: '',
  employeeNo: `QL${id}`,
  positionName: '',
  departmentName: '',
  jobLevel: '',
  avatarUrl: '',
  employmentStatus,
});
/**
 * Odd ids such as e1 and e3 are active and even ones are resigned, 35 of each.
 */
const staff = Array.from({ length: 70 }, (_, index) => employee(index + 1, index % 2 ? 'resigned' : 'active'));
/**
 * Saving the recent employees fails in every test that uses this source, while the mocks can be
 * given further failures for a single call.
 */
const source = (): EmployeeSource =>
  ({
    listEmployeePickerDepartments: async () => ({ departments: [], counts: { all: 70, unassigned: 0, resigned: 35, recent: 0 } }),
    listEmployeePickerEmployees: vi.fn(async ({ page = 1, pageSize = 50 }) => ({
      items: staff.slice((page - 1) * pageSize, page * pageSize),
      total: staff.length,
      page,
    })),
    listEmployeePickerRecents: async () => ({ items: [] }),
    saveEmployeePickerRecents: vi.fn(async () => Promise.reject(new Error('超时'))),
    clearEmployeePickerRecents: async () => ({}),
    resolveEmployeePickerItems: vi.fn(async (ids: string[]) => ({
      items: staff.filter(({ id }) => ids.includes(id)),
      unavailableCount: 1,
    })),
  }) as unknown as EmployeeSource;

test('with a status filter the last page still ends the list', async () => {
  const from = source();
  const onConfirm = vi.fn();
  render(
    <EmployeePickerDialog
      open
      source={from}
      idList={[' e1', 'e1', '', 'e2', 'gone']}
      excludeEmployeeIds={['e3']}
      allowedEmploymentStatuses={['active']}
      onClose={() => {}}
      onConfirm={onConfirm}
    />,
  );
  // The two are gone, which the source counts as unavailable, and e2, which is found but resigned
  // and so not allowed here.
  await see('有 2 个默认员工在当前团队中不可用，已自动忽略。');
  const cards = () => page.getByRole('checkbox', { name: /选择员工/ }).elements().length;
  // The first page holds e1 to e50, of which 25 are active. The second adds e51 to e70 with 10
  // more, making 35.
  await until(() => cards() === 25);
  expect(page.getByText('离职员工').elements()).toEqual([]);
  await page.getByRole('button', { name: '加载更多' }).click();
  await until(() => cards() === 35);
  // The total of 70 includes resigned employees, so the end has to be known although only 35 cards
  // are shown.
  expect(page.getByRole('button', { name: '加载更多' }).elements()).toEqual([]);

  // The excluded employee has a card, but even a forced click must not choose it.
  await page.getByRole('checkbox', { name: '选择员工3', exact: true }).click({ force: true });
  await page.getByRole('checkbox', { name: '选择员工5', exact: true }).click();
  await page.getByRole('button', { name: '确定' }).click();
  // The choice has already been handed over when saving the recent ones fails, so the message
  // reports both.
  await see('员工已选择，但最近选择记录保存失败：超时');
  expect(onConfirm.mock.calls[0][0]).toEqual(['e1', 'e5']);
  // The ids are trimmed and freed of blanks and duplicates before the source is asked.
  expect(from.resolveEmployeePickerItems).toHaveBeenCalledWith(['e1', 'e2', 'gone']);
});

test('a preset deep in the tree is shown with its path expanded; the keyboard chooses, a second press clears', async () => {
  const load = async () => departments;
  render(
    <DepartmentPickerDialog open idList={['d3']} disabledIdList={['d4']} departmentLoader={load} onClose={() => {}} onConfirm={() => {}} />,
  );
  // This row can be found only if both departments above it were expanded without a click.
  const deep = page.getByRole('checkbox', { name: '选择部门 体验小组' });
  await expect.element(deep).toBeChecked();
  // A forced click on the disabled department must leave the preset as it was.
  await page.getByRole('checkbox', { name: '选择部门 行政部' }).click({ force: true });
  await expect.element(deep).toBeChecked();
  (deep.element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(deep).not.toBeChecked();
  // Clearing the last choice leaves nothing to confirm.
  await expect.element(page.getByRole('button', { name: '确认' })).toBeDisabled();
});

test('a department select shows the path of its choice and passes that path on', async () => {
  const onChange = vi.fn();
  render(
    <DepartmentTreeSelect
      multiple
      label="部门"
      value={['d2', 'gone']}
      onChange={onChange}
      departmentLoader={async () => ({ departments })}
    />,
  );
  const field = page.getByRole('combobox', { name: '部门' });
  // The count includes the id that no department has; once the tree is open, the field shows the
  // path of the one that is known.
  await expect.element(field).toHaveValue('已选择 2 个部门');
  const text = field.element() as HTMLInputElement;
  await field.click();
  await expect.element(page.getByRole('button', { name: '收起研发中心' })).toBeVisible();
  expect(text.value).toBe('研发中心 / 前端组');
  await page.getByRole('checkbox', { name: '选择前端组' }).click();
  // Deselecting d2 must not silently drop the unknown id as well.
  expect(onChange.mock.calls[0][0]).toEqual(['gone']);
  await page.getByRole('checkbox', { name: '选择行政部' }).click();
  // The test never passes a new `value`, so this second change starts again from d2 and gone. The
  // ids keep gone, whereas the departments beside them can hold only those found.
  expect(onChange.mock.calls[1].slice(0, 2)).toEqual([
    ['d2', 'gone', 'd4'],
    [departments[1], departments[3]],
  ]);
  // There is one path for each department found, from the top down: two steps for d2 and one for
  // d4.
  expect(onChange.mock.calls[1][2]).toEqual([[departments[0], departments[1]], [departments[3]]]);
});

/**
 * This is the kind of error `fetch` gives when no response arrives, and its English text must not
 * reach the user.
 */
const lost = () => Promise.reject(new TypeError('Failed to fetch'));
const noChoice = { open: true, onClose: () => {}, onConfirm: () => Promise.resolve() };

test.each<[string, () => ReactNode, string]>([
  [
    'accounts',
    () => {
      // Only the first call fails; later ones fall back to the list, so loading again can succeed.
      const memberLoader = vi.fn(async () => [{ userId: 'u1', displayName: '王小明' }]).mockImplementationOnce(lost);
      return <MemberAccountPicker {...noChoice} memberLoader={memberLoader} />;
    },
    '王小明',
  ],
  [
    'employees',
    () => {
      const from = source();
      vi.mocked(from.listEmployeePickerEmployees).mockImplementationOnce(lost);
      return <EmployeePickerDialog {...noChoice} source={from} />;
    },
    '员工1',
  ],
  [
    'departments',
    () => <DepartmentPickerDialog {...noChoice} departmentLoader={vi.fn(async () => departments).mockImplementationOnce(lost)} />,
    '研发中心',
  ],
])('a list of %s that could not be loaded is not shown as empty, and can be loaded again', async (_what, picker, name) => {
  render(picker());
  // The button stands for the failed state, which an empty list would not offer.
  await page.getByRole('button', { name: '重新加载' }).click();
  await expect.element(page.getByText(name, { exact: true })).toBeVisible();
  await expect.element(page.getByText('Failed to fetch')).not.toBeInTheDocument();
});

test('loading a list of employees again also brings back those who were chosen before', async () => {
  // Both the list and the earlier choice fail once, so a single press has to repeat both requests
  // for the card to appear checked.
  const from = source();
  vi.mocked(from.listEmployeePickerEmployees).mockImplementationOnce(lost);
  vi.mocked(from.resolveEmployeePickerItems).mockImplementationOnce(lost);
  render(<EmployeePickerDialog {...noChoice} source={from} idList={['e1']} />);
  await page.getByRole('button', { name: '重新加载' }).click();
  await expect.element(page.getByRole('checkbox', { name: '取消选择员工1', exact: true })).toBeChecked();
});

test('employees who were chosen before stay although they could not be loaded at first', async () => {
  const from = source();
  const onConfirm = vi.fn();
  vi.mocked(from.resolveEmployeePickerItems).mockImplementationOnce(lost);
  render(<EmployeePickerDialog {...noChoice} onConfirm={onConfirm} source={from} idList={['e1', 'e2']} />);
  await page.getByRole('checkbox', { name: '选择员工5', exact: true }).click();
  await page.getByRole('button', { name: '确定' }).click();
  await until(() => onConfirm.mock.calls.length > 0);
  // Ids that could not be resolved are still confirmed, ahead of the new one.
  expect(onConfirm.mock.calls[0][0]).toEqual(['e1', 'e2', 'e5']);
});
