/*
 * Checks the rules behind the settings pages by calling them directly, without rendering a page.
 * Most of the tests pass a form or a list through one or two functions and compare the outcome;
 * the tables run one body over several rows. The tests share no changing state, so their order
 * does not matter.
 */
import { expect, test, vi } from 'vitest';
import { type ApplicationCategory, type CatalogApplication, membersWithAccess } from '../../../../common/api/apps';
import type { MemberCodeAccess } from '../../../../common/api/team';
import { customProblems, placeApplication, toCustomForm, toSettings, toSettingsForm } from './applications/catalogRules';
import { type ApiApplicationForm, problemsOf, toChanges } from './code/apiApplicationForm';
import { type CodeGrantRequest, grantCodeAccessBatch } from './code/grantCodeAccessBatch';
import { newItem, toItem } from './menu/menuItemForm';

/**
 * The name equals the key, and the rename test below depends on that. The cast stands in for the
 * fields that these tests leave out.
 */
const application = (appKey: string, fields = {}) => ({ appKey, name: appKey, description: '', ...fields }) as CatalogApplication;

test('a batch keeps at most five requests open and separates the items that were not saved', async () => {
  const members = Array.from({ length: 12 }, (_, index) => ({ userId: String(index) }) as MemberCodeAccess);
  const requests = members.map(({ userId }): CodeGrantRequest => ({ userId, mode: 'standard', canPublish: false }));
  // `open` counts the requests under way and `most` keeps the highest count reached.
  let [open, most] = [0, 0];
  async function grant({ userId }: CodeGrantRequest) {
    most = Math.max(most, ++open);
    // Keeps the request open for a moment so that others can overlap with it. Without the pause
    // each call would end before the next began, and `most` would stay at 1.
    await Promise.resolve();
    open -= 1;
    if (userId === '3' || userId === '7') throw new Error('被拒绝');
    // An AbortError is expected among the cancelled items, not among the failed ones.
    if (userId === '9') throw new DOMException('', 'AbortError');
    return { access: { effectiveMode: 'standard' as const } };
  }
  const report = vi.fn();
  const { saved, failed, cancelled, pending } = await grantCodeAccessBatch(members, requests, grant, report);
  // Of 12 requests, two are refused and one is aborted, which leaves 9 saved. `report` is called
  // twice, as often as there are refusals.
  expect([most, saved.length, failed.length, cancelled.length, report.mock.calls.length]).toEqual([5, 9, 2, 1, 2]);
  // Refused and cancelled items are both still pending, in the order in which they were requested.
  expect(pending.map(({ userId }) => userId)).toEqual(['3', '7', '9']);
});

test.each([
  ['', '/tools', null],
  ['0', '/tools', 0],
  ['1.5', '/tools', 'dailyCreditBudget'],
  ['-1', '/tools', 'dailyCreditBudget'],
  ['5', ' /tools', 'aiAssistantToolPath'],
  ['5', '/a/../b', 'aiAssistantToolPath'],
])('budget "%s" with the tool at "%s" gives %s', (dailyCreditBudget, aiAssistantToolPath, outcome) => {
  // The tool is switched on so that its path is checked as well. The rows show that a leading
  // space is refused and not trimmed, and so is a path that contains `..`.
  const form = { name: '', description: '', dailyCreditBudget, aiAssistantToolPath, aiAssistantToolEnabled: true } as ApiApplicationForm;
  // Gives the field of the first problem or, if there is none, the converted budget. An empty
  // budget becomes null and '0' becomes 0, so the two must not be confused.
  expect(problemsOf(form).find(problem => problem !== false)?.[0] ?? toChanges(form).dailyCreditBudget).toBe(outcome);
});

test('an audience reaches all departments below a chosen one, also when their parents form a loop', () => {
  // The parents form a loop: b lies below a, c below b, and a below c. Starting from a, the search
  // has to reach b and c and still come to an end.
  const departments = [{ id: 'a', parentId: 'c' }, { id: 'b', parentId: 'a' }, { id: 'c', parentId: 'b' }, { id: 'd' }].map(one => ({
    ...one,
    name: '',
  }));
  const members = ['c', 'd', 'e'].map(id => ({ userId: id, displayName: '', avatarUrl: '', departmentIds: [id], departmentNames: [] }));
  const admitted = membersWithAccess(
    { departments, members },
    { visibilityMode: 'restricted', visibleDepartmentIds: ['a'], visibleUserIds: ['c', 'e'] },
  );
  // 'c' qualifies through its department and by its own id but is listed once. 'e' qualifies by
  // its id alone, although its department is not in the list, and 'd' does not qualify at all.
  expect(admitted.map(({ userId }) => userId)).toEqual(['c', 'e']);
});

test('a moved application renumbers its new category', () => {
  // The old numbers 1 and 7 are uneven on purpose for the comparison: afterwards the whole
  // category counts in steps of 10 from the bottom, so the top one of three gets 30.
  const category = { categoryKey: 'to', applications: [application('low', { sortOrder: 1 }), application('high', { sortOrder: 7 })] };
  const placed = placeApplication(application('moved'), category as ApplicationCategory, 'high');
  expect(placed).toMatchObject([
    { appKey: 'moved', categoryKey: 'to', sortOrder: 30 },
    { appKey: 'high', sortOrder: 20 },
    { appKey: 'low', sortOrder: 10 },
  ]);
});

test.each([
  ['code', ' 新名字 ', '新名字'],
  ['code', 'app ', undefined],
  ['saas', '新名字', undefined],
])('a %s application renamed to "%s" sends %s', (source, name, sent) => {
  const stored = application('app', { source });
  // Undefined means that the name is not sent as a change. 'app ' equals the stored name once
  // trimmed, and the 'saas' row keeps its name whatever was typed.
  expect(toSettings(stored, { ...toSettingsForm(stored), name })).toMatchObject({ displayName: sent, displayIconUrl: undefined });
});

test.each([
  [{ entryPage: 'HTTPS://a.example', ssoProvider: 'dudarez' }, undefined],
  [{ entryPage: 'ftp://a.example' }, '请填写应用名称、分类和有效的访问地址'],
  [{ visibilityMode: 'restricted' }, '部分成员可见时，请至少选择一个部门或成员'],
  [{ ssoProvider: 'qiwu', ssoClientId: 'app_1' }, '使用栖梧 OpenAPI 联合登录时，请填写该应用的 App ID'],
])('a web application with %o: %s', (fields, text) => {
  // Each row changes a form that is otherwise valid, so the message can be traced to the fields in
  // that row. The first row shows that the scheme may be in capitals.
  const form = toCustomForm(application('web', { categoryKey: 'own', entryPage: 'https://a.example', ...fields }));
  // Compares the message of the first problem; undefined means that no check failed.
  expect(customProblems(form).find(problem => problem !== false)?.[1]).toBe(text);
});

test('a menu item loses a sign-on that is no longer offered', () => {
  const item = { ...newItem, url: ' https://a.example ', ssoProvider: 'qiwu' as const, ssoClientId: ' qiwu_app_1 ' };
  expect(toItem(item, ['qiwu'])).toMatchObject({ url: 'https://a.example', ssoClientId: 'qiwu_app_1' });
  // The App ID goes together with its provider, so no id is left behind without one.
  expect(toItem(item, ['dudarez'])).toMatchObject({ ssoProvider: '', ssoClientId: '' });
});
