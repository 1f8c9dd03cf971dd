/*
 * Drives the rendered applications section as a user does, with clicks, keys, drags and links, and
 * checks what the page then shows. The tests call the test server through enterpriseApi, and
 * replace single calls where they need a failure, a delay or a state that has to last. A small
 * probe component takes the place of built-in applications, so its input reveals whether a tab was
 * kept or mounted anew. Replacements have to be in place before the step that triggers the call.
 */
import { useState } from 'react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { enterpriseApi } from '../../api';
import type { BuiltInAppProps } from '../../host/applications';
import { connection } from '../../host/connection';
import { failOnce, loseAnswer, mayBeSaved } from '../../testing/network';
import { button, later, page, see, userEvent } from '../../testing/render';
import { renderSignedIn, signInAs } from '../../testing/signedIn';
import ApplicationsSection from './apps.section';
import { builtInAppMounts } from './builtInAppMounts';

// The tests share one page address, so an application left in its query would reach the next test.
afterEach(() => {
  const address = new URL(location.href);
  address.searchParams.delete('app');
  history.replaceState(null, '', address);
});

/**
 * Posts a form to the operator's side of the test server, for instance to approve a publication or
 * to make the next job fail.
 */
const operate = (path: string, fields: Record<string, string> = {}) =>
  fetch(`/operator/${path}`, { method: 'POST', body: new URLSearchParams(fields) });
const tab = (name: string) => page.getByRole('tab', { name, exact: true });
/**
 * Reads the order at the moment of the call, so it has to be polled while tabs are still moving.
 */
const tabNames = () =>
  page
    .getByRole('tab')
    .elements()
    .map(({ textContent }) => textContent);

/**
 * Makes the state of a tab visible in one input: the placeholder is the task that a link asked
 * for, and the typed value is lost as soon as the component is mounted anew. Typing 崩溃 makes the
 * next render throw, which is how a test crashes one application.
 */
function Probe({ appName, requestedTaskId }: BuiltInAppProps) {
  const [text, setText] = useState('');
  if (text === '崩溃') throw new Error('坏了');
  return <input aria-label={`${appName}输入`} placeholder={requestedTaskId} value={text} onChange={event => setText(event.target.value)} />;
}

function mountProbes(...appKeys: string[]) {
  // The map is shared by the whole module, so its entries are copied before they are changed.
  // Clearing it first when the test ends also removes keys that weren't there before. Because of
  // onTestFinished, this has to be called inside a running test.
  const before = [...builtInAppMounts];
  for (const appKey of appKeys) builtInAppMounts.set(appKey, Probe);
  onTestFinished(() => {
    builtInAppMounts.clear();
    for (const [appKey, mount] of before) builtInAppMounts.set(appKey, mount);
  });
}

test('tabs keep what was typed, follow links to a record, and survive the crash of a neighbour', async () => {
  mountProbes('finance', 'supply-chain');
  const { open } = await renderSignedIn(<ApplicationsSection />);
  await button('打开财务管理').click();
  await page.getByLabelText('财务管理输入').fill('写了一半');
  await tab('AI应用').click();
  // The link arrives while the finance tab is in the background. Only the application it names may
  // receive the task, so the finance input must stay without a placeholder.
  open({ section: 'apps', appKey: 'supply-chain', taskId: 'order-7' });
  await expect.element(page.getByLabelText('供应链输入')).toHaveAttribute('placeholder', 'order-7');
  await expect.element(page.getByLabelText('财务管理输入')).not.toHaveAttribute('placeholder');
  await page.getByLabelText('供应链输入').fill('崩溃');
  await expect.element(page.getByText('这个页面出错了')).toBeVisible();
  await button('刷新供应链').click();
  // An empty value shows that the refresh mounted the crashed application anew instead of keeping
  // the text that made it throw.
  await expect.element(page.getByLabelText('供应链输入')).toHaveValue('');
  // The same drag is done twice. The tab takes the place of the one it is dropped on, so the first
  // drag moves 供应链 before 财务管理 and the second moves it back behind.
  for (const order of [
    ['AI应用', '供应链', '财务管理'],
    ['AI应用', '财务管理', '供应链'],
  ]) {
    await userEvent.dragAndDrop(tab('供应链'), tab('财务管理'));
    await expect.poll(tabNames).toEqual(order);
  }
  await tab('财务管理').click();
  // The text has outlasted the link, the neighbour's crash and both drags, so this tab was never
  // mounted anew.
  await expect.element(page.getByLabelText('财务管理输入')).toHaveValue('写了一半');

  // The click above left the focus on 财务管理, and Alt with an arrow moves the focused tab. The first
  // press takes it to the end; the second finds it last already and must change nothing.
  await userEvent.keyboard('{Alt>}{ArrowRight}{ArrowRight}{/Alt}');
  await expect.poll(tabNames).toEqual(['AI应用', '供应链', '财务管理']);
  await userEvent.keyboard('{Delete}');
  await expect.poll(tabNames).toEqual(['AI应用', '供应链']);
  // After a tab is closed the focus goes to its neighbour, so work with the keyboard can go on.
  await expect.element(tab('供应链')).toHaveFocus();
  // 供应链 is the last tab now, so the arrow wraps round to the first one, which shows the home view.
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(button('打开财务管理')).toBeVisible();
});

test('a link shows its record once: not again after a refresh or after reopening the application', async () => {
  mountProbes('task-collaboration');
  const { open } = await renderSignedIn(<ApplicationsSection />);
  const probe = page.getByLabelText('任务协作输入');
  // Sends an identical link each time. The second call must show the task again, so a link counts
  // as new by its arrival and not by its content.
  async function followLink() {
    open({ section: 'apps', appKey: 'task-collaboration', taskId: '7' });
    await expect.element(probe).toHaveAttribute('placeholder', '7');
  }
  await expect.element(button('打开任务协作')).toBeVisible();
  await followLink();
  // The refresh mounts the application anew, and the link it has already shown must not be handed
  // over a second time.
  await button('刷新任务协作').click();
  await expect.element(probe).not.toHaveAttribute('placeholder');

  await followLink();
  await tab('任务协作').click();
  // Delete closes the tab that was just clicked, so the next opening comes from a card and carries
  // no task.
  await userEvent.keyboard('{Delete}');
  await button('打开任务协作').click();
  await expect.element(probe).not.toHaveAttribute('placeholder');
});

test('a member outside the audience sees a notice, both from a card and from a link to a record', async () => {
  // Restricting the audience is done as the owner; the page itself is rendered as a member further
  // down.
  await signInAs('owner');
  const audience = { visibilityMode: 'restricted' as const, visibleDepartmentIds: ['dept-12'], visibleUserIds: ['user-1'] };
  await enterpriseApi.updateCatalogApplication('asset-management', { categoryKey: 'business', sortOrder: 0, enabled: true, ...audience });
  const reportTaskAccessDenied = vi.fn();
  const { open } = await renderSignedIn(<ApplicationsSection />, { as: 'member', reportTaskAccessDenied });
  await button('打开资产管理').click();
  await expect.element(page.getByRole('dialog', { name: '你暂无权限' })).toHaveTextContent('团队已开通「资产管理」');
  await button('知道了').click();
  // With a task in the link the refusal goes to the shell through the callback, whereas the card
  // above led to a dialog on the page.
  open({ section: 'apps', appKey: 'asset-management', taskId: '1' });
  await expect.poll(() => reportTaskAccessDenied).toHaveBeenCalledOnce();
  // A refused link must not leave a tab behind.
  expect(tabNames()).toEqual(['AI应用']);
  await expect.element(button('发现应用')).not.toBeInTheDocument();
});

test('a single application fills the page; with one or two there are launcher cards or a breadcrumb', async () => {
  mountProbes('finance');
  // The address asks for another application than the direct key. The direct key has to win, and
  // no tabs are drawn.
  const direct = await renderSignedIn(<ApplicationsSection />, {
    directApplicationKey: 'finance',
    at: { section: 'apps', appKey: 'supply-chain' },
  });
  await expect.element(page.getByLabelText('财务管理输入')).toBeVisible();
  expect(tabNames()).toEqual([]);
  // The page is removed before the next rendering, because queries would otherwise find the
  // elements of both.
  direct.unmount();

  const all = await enterpriseApi.listApplications();
  // Narrows the list but keeps the other fields as the server sent them.
  const only = (...keys: string[]) => ({ ...all, applications: all.applications.filter(({ appKey }) => keys.includes(appKey)) });
  const list = vi.spyOn(enterpriseApi, 'listApplications').mockResolvedValue(only('finance'));
  const one = await renderSignedIn(<ApplicationsSection />);
  await expect.element(page.getByRole('tablist', { name: 'AI 应用切换' })).toBeVisible();
  // The only application opens without a click, below its launcher card.
  await expect.element(page.getByLabelText('财务管理输入')).toBeVisible();
  one.unmount();

  list.mockResolvedValue(only('finance', 'supply-chain'));
  await renderSignedIn(<ApplicationsSection />);
  await button('打开财务管理').click();
  // With two applications there is a home view to come back to, so the opened one gets a
  // breadcrumb instead of cards.
  await expect.element(page.getByRole('navigation', { name: '应用位置' })).toHaveTextContent('AI应用/财务管理');
});

test('the dialog of a failed deployment can be closed from a menu entry and from the only application', async () => {
  await signInAs('owner');
  const all = await enterpriseApi.listApplications();
  const installed = all.applications.find(({ source }) => source === 'saas')!;
  // The failed state holds for the whole test, so the dialog appears in both renderings.
  vi.spyOn(enterpriseApi, 'getSaasDeploymentState').mockResolvedValue({ deployment: { status: 'failed', deploymentUrl: '' } });
  const direct = await renderSignedIn(<ApplicationsSection />, { directApplicationKey: installed.appKey });
  await button('返回AI应用').click();
  await expect.element(button('打开财务管理')).toBeVisible();
  direct.unmount();

  // Now there is no other application to go to, and the way back must still close the dialog.
  vi.spyOn(enterpriseApi, 'listApplications').mockResolvedValue({ ...all, applications: [installed] });
  await renderSignedIn(<ApplicationsSection />);
  await button('返回AI应用').click();
  await expect.element(page.getByText('应用部署失败，请联系应用提供商。')).not.toBeInTheDocument();
});

test('a further page that failed to load is retried only on request', async () => {
  await signInAs('owner');
  const all = await enterpriseApi.listApplications();
  // The answers come in this order: a first page of three applications that promises more, a
  // failure for the next page, and the full list from then on.
  const list = vi
    .spyOn(enterpriseApi, 'listApplications')
    .mockResolvedValueOnce({ applications: all.applications.slice(0, 3), pagination: { ...all.pagination, hasMore: true } })
    .mockRejectedValueOnce(new TypeError('Failed to fetch'))
    .mockResolvedValue(all);
  await renderSignedIn(<ApplicationsSection />);
  await see('加载更多应用失败');
  // One call was for the first page and one for the page that failed. A third would mean that the
  // page retried by itself.
  expect(list).toHaveBeenCalledTimes(2);
  await button('加载失败，点击重试').click();
  await expect.element(button('打开法务合规')).toBeVisible();
});

test('in a browser an application opens once it is public, and never over a foreign http address', async () => {
  await renderSignedIn(<ApplicationsSection />, { at: { section: 'apps', appKey: 'code-app:store-inspection' } });
  // Until public access is granted, the browser shows only a pointer to the desktop client.
  await expect.element(page.getByText('请在栖梧AI桌面端打开')).toBeVisible();
  await enterpriseApi.submitCodeAppPublicAccess('store-inspection');
  // Submitting alone isn't enough: the operator has to approve before the refresh can bring up the
  // frame.
  await operate('code-public-access', { id: 'store-inspection', status: 'approved' });
  await button('刷新门店巡检').click();
  // Plain http is accepted here because the host is localhost; the same scheme on another host is
  // refused below.
  await expect.element(page.getByTitle('门店巡检', { exact: true })).toHaveAttribute('src', expect.stringMatching(/^http:\/\/localhost:/));
  const create = vi.spyOn(enterpriseApi, 'createCodeRuntimeSession').mockResolvedValue({ url: 'http://apps.example/' });
  await button('刷新门店巡检').click();
  await expect.element(page.getByText('应用托管地址无效，请联系平台管理员完成正式发布。')).toBeVisible();
  // A failed single sign-on doesn't stop the application: it opens in its frame, and the message
  // is shown with the request id in brackets.
  create.mockResolvedValue({ url: 'https://localhost:1/app', ssoFallback: { message: '联合登录失败', requestId: 'r1' } });
  await button('刷新门店巡检').click();
  await see('联合登录失败（r1）');
  expect(document.querySelector('[data-code-application-frame]')).toMatchObject({
    src: 'https://localhost:1/app',
    referrerPolicy: 'no-referrer',
  });
});

test('an application is added from the marketplace, and removed after its deployment has failed', async () => {
  await renderSignedIn(<ApplicationsSection />);
  await button('发现应用').click();
  await button('门店零售').click();
  // This application must have left the list once the category is chosen, which shows that the
  // filter works.
  await expect.element(button('查看评价洞察详情')).not.toBeInTheDocument();
  await button('查看会员俱乐部详情').click();
  await button('添加').click();
  await expect.element(page.getByRole('region', { name: '外部数据传输' })).toHaveTextContent('数据库：PostgreSQL');
  // The installation succeeds and only the reload of the list after it fails, so the dialog must
  // still report success.
  failOnce(enterpriseApi, 'listApplications');
  await button('确认并添加').click();
  await expect.element(page.getByRole('dialog', { name: '添加成功' })).toHaveTextContent('无需重复添加');
  await button('前往 AI 应用').click();

  // The first start fails and later ones go through. The returned spy counts them at the end.
  const start = failOnce(enterpriseApi, 'startSaasDeployment');
  await button('打开会员俱乐部').click();
  await expect.element(page.getByRole('dialog', { name: '暂时无法开始部署' })).toHaveTextContent('应用部署启动失败');
  // The retry does start, but the deployment is then reported as failed, which brings up the offer
  // to remove the application.
  vi.spyOn(enterpriseApi, 'getSaasDeploymentState').mockResolvedValue({ deployment: { status: 'failed', deploymentUrl: '' } });
  await button('重试部署').click();
  await button('移除应用').click();
  await button('确认移除').click();
  await see('应用已移除；如需再次使用，请重新添加应用');
  await expect.element(button('打开财务管理')).toBeVisible();
  await expect.element(button('打开会员俱乐部')).not.toBeInTheDocument();
  // One start came from opening the card and one from the retry; removing the application must not
  // cause another.
  expect(start).toHaveBeenCalledTimes(2);
});

test('the marketplace never calls a lost response a failure, and shows what was added', async () => {
  await renderSignedIn(<ApplicationsSection />);
  await button('发现应用').click();
  await button('查看茶席设计助手详情').click();
  // Even for a request that fails outright, the page may only say that the change might have been
  // saved.
  failOnce(enterpriseApi, 'upgradeSaasApplication');
  await button('升级').click();
  await button('确认升级').click();
  await see(mayBeSaved);
  await button('取消').click();

  await button('应用广场').click();
  await button('查看访客登记详情').click();
  // Here the server does install the application and only its answer is lost, so the details must
  // show it as added after the dialog is cancelled.
  loseAnswer(enterpriseApi, 'installSaasMarketplaceApplication');
  await button('添加').click();
  await button('确认并添加').click();
  await button('取消').click();
  await expect.element(button('已添加')).toBeDisabled();
});

test('an upgrade is reported when the new version runs; one that fails leaves the old version and its offer', async () => {
  await renderSignedIn(<ApplicationsSection />);
  await button('打开茶席设计助手').click();
  await button('有新版本，可升级至 v1.1.0').click();
  // The dialog stays open after this failure, so the confirmations below are clicked without
  // opening it again.
  failOnce(enterpriseApi, 'upgradeSaasApplication');
  await button('确认升级').click();
  await see(mayBeSaved);

  // An upgrade takes seconds, which a busy machine needs for the clicks, so the page learns of its end only when told.
  const { listApplications } = enterpriseApi;
  let watched = later();
  vi.spyOn(enterpriseApi, 'listApplications').mockImplementation(async query => {
    // Only queries for a single application wait for the test's signal; loading the whole list
    // goes straight through.
    if (query?.appKey) await watched.promise;
    // This is the function taken before the spy was set. Calling it through enterpriseApi would
    // enter this mock again.
    return listApplications(query);
  });
  await operate('jobs/fail-next');
  await button('确认升级').click();
  await expect.element(page.getByRole('dialog', { name: '应用正在升级中' })).toBeVisible();
  watched.resolve();
  await see('应用升级失败');
  // A settled promise can't hold anything back, so the second upgrade needs a new one before it
  // starts.
  watched = later();
  await button('确认升级').click();
  await page.getByRole('dialog', { name: '应用正在升级中' }).getByRole('button', { name: '关闭' }).click();
  // The badge keeps its accessible name while its text changes, so the same query finds it during
  // the upgrade.
  await expect.element(button('有新版本，可升级至 v1.1.0')).toHaveTextContent('升级中');
  watched.resolve();
  await see('已升级至 v1.1.0');
  await expect.element(button('有新版本，可升级至 v1.1.0')).not.toBeInTheDocument();
});

/** The server reports an upgrade as running until the returned function is called. */
async function showRunningUpgrade() {
  await signInAs('owner');
  const all = await enterpriseApi.listApplications();
  const applications = all.applications.map(one => ({ ...one, upgradeInProgress: one.name === '茶席设计助手' }));
  const requestedApplication = applications.find(({ upgradeInProgress }) => upgradeInProgress);
  // One answer serves both kinds of query: the list, and the single application in
  // requestedApplication.
  const list = vi.spyOn(enterpriseApi, 'listApplications').mockResolvedValue({ ...all, applications, requestedApplication });
  // Once the mock is gone, the next query reaches the server, where no upgrade is running.
  return () => list.mockRestore();
}

test('the notice of a running upgrade closes when the upgrade has ended', async () => {
  const end = await showRunningUpgrade();
  await renderSignedIn(<ApplicationsSection />);
  await button('打开茶席设计助手').click();
  const notice = page.getByRole('dialog', { name: '应用正在升级中' });
  await expect.element(notice).toBeVisible();
  // Nobody clicks the notice away, so it can only close because the page keeps asking for the
  // state.
  end();
  await expect.element(notice).not.toBeInTheDocument();
});

test('an open marketplace follows a running upgrade to its end', async () => {
  const end = await showRunningUpgrade();
  const listings = await enterpriseApi.listSaasMarketplaceApplications();
  for (const { installation } of listings.applications) if (installation) installation.updateAvailable = true; // as while it ran
  // These listings offer the update until the test ends, so loading them again can't be what turns
  // the button to 已添加.
  vi.spyOn(enterpriseApi, 'listSaasMarketplaceApplications').mockResolvedValue(listings);
  await renderSignedIn(<ApplicationsSection />);
  await button('发现应用').click();
  await button('查看茶席设计助手详情').click();
  await expect.element(button('升级中…')).toBeDisabled();
  end();
  await expect.element(button('已添加')).toBeDisabled();
});

test('applications that couldn’t be loaded appear once the server is reachable again', async () => {
  failOnce(enterpriseApi, 'listApplications');
  await renderSignedIn(<ApplicationsSection />);
  await expect.element(page.getByText('当前没有可使用的 AI 应用')).toBeVisible();
  // A failed request followed by a successful one plays the loss and return of the connection. The
  // rejection is caught because it is passed on to the caller and would fail the test.
  await connection.watch(Promise.reject(new TypeError('Failed to fetch'))).catch(() => {});
  await connection.watch(Promise.resolve());
  await expect.element(button('打开财务管理')).toBeVisible();
});
