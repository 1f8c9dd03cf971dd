/*
 * Renders the frame, the member panel, the error boundary and the providers in a real page and
 * checks what a user sees. Small helpers build modules and access answers, and most tests change a
 * local variable between two steps to imitate a server or a page whose state changes. Text is
 * awaited before anything is read directly from the document, because access and lists arrive
 * asynchronously.
 */
import { useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { EnterpriseSession } from '../../api';
import { later, page, render } from '../../testing/render';
import { type Page, useLedger } from '../data';
import { SettingsIcon } from '../icons';
import { type AppAccess, AppFrame, type AppFrameProps, useAppAccess } from './AppFrame';
import { KitProviders } from './KitProviders';
import { MemberMenuPanel, type MenuMember } from './MemberMenuPanel';
import { PageErrorBoundary } from './PageErrorBoundary';

// Puts back `console.error` and `window.fetch`, which some tests replace.
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * Prints the menu keys that a page receives from the frame, so a test can compare them with the
 * granted ones.
 */
const Rights = () => {
  const { menuKeys } = useAppAccess();
  return <>权限：{menuKeys.join(' ')}</>;
};
const module = (key: string, label: string, page = () => <Rights />) => ({ key, label, icon: SettingsIcon, page });
const modules = [module('cars', '车辆'), module('rules', '规则', () => <p>规则页</p>), module('settings', '设置', () => <p>设置页</p>)];
/**
 * The labels of the navigation in document order, such as `车辆 设置`. It reads once without waiting.
 */
const navigation = () => [...document.querySelectorAll('[data-workspace-subnav] button')].map(item => item.textContent).join(' ');
/**
 * Gaps in `access` are filled with an allowed member who manages nothing and has no keys. `props`
 * comes last, so it can also replace the access function itself.
 */
const frame = (access: Partial<AppAccess> | Error, props: Partial<AppFrameProps> = {}) => (
  <AppFrame
    name="车辆管理"
    modules={modules}
    access={async () => {
      if (access instanceof Error) throw access;
      return { allowed: true, manageable: false, menuKeys: [], ...access };
    }}
    {...props}
  />
);

// Each row has a name, the access answer, extra props, the expected navigation and a text of the
// expected page. In the third row the key `cars` is granted, but without admission only the
// settings of a manager remain.
test.each([
  ['granted keys', { menuKeys: ['rules'] }, {}, '规则', '规则页'],
  ['the settings of managers', { manageable: true, menuKeys: ['cars'] }, {}, '车辆 设置', '权限：cars'],
  ['no keys without admission', { allowed: false, manageable: true, menuKeys: ['cars'] }, {}, '设置', '设置页'],
  ['what the application opens', {}, { opens: () => true }, '车辆 规则 设置', '权限：'],
  ['an open page for a closed choice', { menuKeys: ['cars', 'rules'] }, { selected: 'settings' }, '车辆 规则', '权限：cars rules'],
  ['the chosen page', { menuKeys: ['cars', 'rules'] }, { selected: 'rules' }, '车辆 规则', '规则页'],
])('the frame shows %s', async (_what, access, props, items, content) => {
  render(frame(access, props));
  // Waiting for the page first ensures that the access answer is in before the navigation is read.
  await expect.element(page.getByText(content)).toBeVisible();
  expect(navigation()).toBe(items);
});

// The frame is opened twice: without a fresh period that takes two calls, with 60,000 ms the
// second opening uses the first answer.
test.each([
  ['at each opening', undefined, 2],
  ['once while they stay fresh', 60_000, 1],
])('the rights are asked for %s', async (_when, accessFreshMs, times) => {
  const access = vi.fn(async () => ({ allowed: true, manageable: false, menuKeys: ['rules'] }));
  const application = frame({}, { access, accessFreshMs });
  const { rerender } = render(application);
  await expect.element(page.getByText('规则页')).toBeVisible();
  // Showing something else unmounts the frame, so the next rerender counts as a new opening.
  rerender(<p>别的页面</p>);
  await expect.element(page.getByText('别的页面')).toBeVisible();
  rerender(application);
  await expect.element(page.getByText('规则页')).toBeVisible();
  expect(access).toHaveBeenCalledTimes(times);
});

test('a member without any module gets a notice, and a failed load can be retried', async () => {
  const shown = render(frame({}));
  await expect.element(page.getByText('当前暂无车辆管理权限')).toBeVisible();
  shown.unmount();
  // Read at each call of `access`, so the same mounted frame fails first and succeeds after the
  // button is pressed.
  let down = true;
  render(
    <AppFrame
      name="车辆管理"
      modules={modules}
      access={async () => {
        if (down) throw new Error('服务器正在维护');
        return { allowed: true, manageable: false, menuKeys: ['rules'] };
      }}
    />,
  );
  await expect.element(page.getByText('服务器正在维护')).toBeVisible();
  down = false;
  await page.getByRole('button', { name: '重新加载' }).click();
  await expect.element(page.getByText('规则页')).toBeVisible();
});

test('a remembered module reopens at the next visit, and a failing page does not affect the others', async () => {
  // React logs errors that a boundary catches; the spy keeps these expected ones out of the
  // output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const broken = module('broken', '坏的', () => {
    throw new Error('故意');
  });
  // Both renders share `rememberAs`, which ties the second visit to the first.
  const props = { modules: [...modules, broken], rememberAs: 'test-module' };
  const access = { menuKeys: ['cars', 'rules', 'broken'] };
  const first = render(frame(access, props));
  await page.getByRole('button', { name: '坏的' }).click();
  await expect.element(page.getByText('这个页面出错了')).toBeVisible();
  // The navigation must still work while the page beside it shows its error.
  await page.getByRole('button', { name: '规则' }).click();
  await expect.element(page.getByText('规则页')).toBeVisible();
  first.unmount();
  render(frame(access, props));
  // `cars` comes first in the list and is granted too, so seeing the rules page proves that the
  // choice was remembered.
  await expect.element(page.getByText('规则页')).toBeVisible();
});

test('the error view is cleared by a retry and by a new reset key; an old client is asked to update', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // `Failing` reads this at each render, so an assignment takes effect only at the next one.
  let error: Error | undefined = new Error('第一次');
  const update = vi.fn();
  const Failing = () => {
    if (error) throw error;
    return <p>好了</p>;
  };
  const Page = () => {
    // Serves as the reset key: a press changes it from `0` to `1` and renders the children again.
    const [count, setCount] = useState(0);
    return (
      <>
        <button type="button" onClick={() => setCount(count + 1)}>
          重新挂载
        </button>
        <PageErrorBoundary resetKey={String(count)} onRequestUpdate={update}>
          <Failing />
        </PageErrorBoundary>
      </>
    );
  };
  render(<Page />);
  await expect.element(page.getByText(/第一次/)).toBeVisible();
  error = undefined;
  await page.getByRole('button', { name: '重试' }).click();
  await expect.element(page.getByText('好了')).toBeVisible();
  // The page is healthy at this point. The press below renders it again, and the status leads to
  // the update prompt instead of the view with the trace.
  error = Object.assign(new Error('需要新版本'), { status: 426 });
  await page.getByRole('button', { name: '重新挂载' }).click();
  await page.getByRole('button', { name: '去更新' }).click();
  expect(update).toHaveBeenCalledOnce();
});

test('code that could not be fetched is loaded by reloading the page, once the server is reachable', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const address = 'http://127.0.0.1:9/gone.js';
  // A real failed import supplies the browser's own message, which is what the boundary
  // recognizes; an invented text could drift away from it.
  const failure = await import(/* @vite-ignore */ address).catch(error => error);
  const Failing = () => {
    throw failure;
  };
  render(
    <PageErrorBoundary>
      <Failing />
    </PageErrorBoundary>,
  );
  // A rejected request takes the branch without a reload. A successful one would reload the page
  // that runs the test.
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'));
  await page.getByRole('button', { name: '重新加载' }).click();
  await expect.element(page.getByText('还是连接不上服务器，请检查网络后再试。')).toBeVisible();
});

test('members are removed after a confirmation, and nothing is saved without a menu', async () => {
  const member = { id: 'm1', userId: 'u1', displayName: '陈一鸣' };
  // `load` returns the current value, so replacing the array imitates a change on the server.
  let members: MenuMember[] = [{ ...member, menuKeys: ['cars'] }];
  const save = vi.fn(async () => {});
  render(
    <MemberMenuPanel
      name="members"
      load={async () => ({ members, menus: ['cars', 'rules', 'costs'].map(key => ({ key, label: key })) })}
      save={save}
      remove={async member => {
        // Assigns a new array, which the list gets at its next load.
        members = members.filter(entry => entry !== member && entry.id !== member.id);
      }}
      texts={{ removeQuestion: '确定移除“{name}”的车辆权限吗？' }}
    />,
  );
  await page.getByRole('button', { name: '设置权限：陈一鸣' }).click();
  await page.getByRole('button', { name: '清空' }).click();
  // The first attempt has no ticked menu, so the form must stop it before `save` is called.
  await page.getByRole('button', { name: '确定' }).click();
  await expect.element(page.getByText('请至少勾选一个菜单权限')).toBeVisible();
  expect(save).not.toHaveBeenCalled();
  await page.getByRole('checkbox', { name: 'cars' }).click();
  await page.getByRole('checkbox', { name: 'rules' }).click();
  members = [{ ...member, menuKeys: ['cars', 'costs'] }]; // somebody else has added a right
  await page.getByRole('button', { name: '确定' }).click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  // The member began with `cars`, the form now has `cars` and `rules`, and the stored version has
  // `cars` and `costs`. Both additions must survive, which makes three keys; their order is left
  // open.
  expect(save).toHaveBeenCalledWith({ userId: 'u1', displayName: '陈一鸣', menuKeys: expect.toSatisfy(keys => keys.length === 3) });
  await page.getByRole('button', { name: '移除：陈一鸣' }).click();
  await expect.element(page.getByText('确定移除“陈一鸣”的车辆权限吗？')).toBeVisible();
  // Limited to the dialog because the row has a button whose name contains the same word.
  await page.getByRole('dialog').getByRole('button', { name: '移除' }).click();
  await expect.element(page.getByText('还没有添加使用成员')).toBeVisible();
});

test('another team starts without the data of the one before', async () => {
  // Only the fields that matter here are filled in. The user stays the same, so the owners differ
  // by the team alone: `u1 甲队` and `u1 乙队`.
  const session = (enterpriseId: string) => ({ user: { id: 'u1' }, enterpriseId }) as EnterpriseSession;
  // The test resolves each answer by hand, which leaves time to look at the page while the second
  // team's answer is still pending.
  const answers = new Map([
    ['甲队', later<Page<string>>()],
    ['乙队', later<Page<string>>()],
  ]);
  // The ledger has the name `cars` for both teams, so the name can't keep their rows apart.
  const Cars = ({ team }: { team: string }) => {
    const { rows } = useLedger('cars', () => answers.get(team)!.promise, {});
    return <p>车辆：{rows.join(' ') || '无'}</p>;
  };
  const show = (team: string) => (
    <KitProviders session={session(team)}>
      <Cars team={team} />
    </KitProviders>
  );
  const shown = render(show('甲队'));
  answers.get('甲队')!.resolve({ items: ['沪A1'] });
  await expect.element(page.getByText('车辆：沪A1')).toBeVisible();
  // Rerenders the same tree, so the query client survives the change of team and still exists when
  // the second team asks.
  shown.rerender(show('乙队'));
  // The first team's row must be gone before the second answer arrives, not merely be replaced by
  // it.
  await expect.element(page.getByText('车辆：无')).toBeVisible();
  answers.get('乙队')!.resolve({ items: ['京N2'] });
  await expect.element(page.getByText('车辆：京N2')).toBeVisible();
});
