/*
 * Drives the whole ambassador page as a signed-in user and replaces just the API calls that a test
 * needs to fail, to answer differently or to be counted. The steps go through the visible texts
 * and buttons, and the checks look at the calls made, the rows drawn or the image produced.
 */
import { expect, test, vi } from 'vitest';
import { enterpriseApi } from '../../api';
import { ambassadorApi } from '../../api/ambassador';
import { failOnce } from '../../testing/network';
import { button, page, see } from '../../testing/render';
import { renderSignedIn } from '../../testing/signedIn';
import { AmbassadorPage } from './AmbassadorPage';
import { composePosterImage, defaultPosters } from './poster';

test('a code that failed is made again, and the poster is downloaded with it', async () => {
  failOnce(ambassadorApi, 'getPromotionCode');
  // A download ends in a click on an anchor. The stub keeps the browser from saving a file and
  // records that anchor as the context of the call.
  const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  await renderSignedIn(<AmbassadorPage />);
  await see('生成失败');
  await button('重新生成').click();
  await button('下载海报').click();
  // The poster is composed asynchronously, so the click comes some time after the button was
  // pressed.
  await expect.poll(() => click.mock.contexts.length).toBe(1);
  const link = click.mock.contexts[0] as HTMLAnchorElement;
  const image = Object.assign(new Image(), { src: link.href });
  await image.decode();
  expect([link.download, link.isConnected, image.width, image.height]).toEqual(['邀请客户海报.png', false, 941, 1672]);
  // This address holds no image data, so composing must reject instead of delivering a poster
  // without a code.
  await expect(composePosterImage(defaultPosters.general, 'data:,', '海报.png', 0)).rejects.toThrow('海报素材加载失败');
});

test('a failed page of agents is retried only on a click; an agent is then disabled with a remark', async () => {
  await renderSignedIn(<AmbassadorPage />);
  // Set before the agents are opened, so that their first page is the request that fails.
  const list = failOnce(ambassadorApi, 'listMembers');
  await button('我的代理').click();
  await button('加载失败，点击重试').click();
  await button('管理孙海燕').click();
  // One call failed and one came from the click; a third would mean that the list had retried by
  // itself.
  expect(list).toHaveBeenCalledTimes(2);
  await page.getByRole('textbox', { name: '备注' }).fill('暂停合作');
  await page.getByRole('switch', { name: '允许推广' }).click();
  await button('保存').click();
  await expect.element(page.getByRole('row', { name: '孙海燕' })).toHaveTextContent(/备注：暂停合作.*已停用1735¥19,900.00/);
});

test('the next page of members is loaded only when the end of the list is scrolled into view', async () => {
  const member = (id: number) => ({ id: String(id), name: `成员${id}`, status: 'active', createdAt: '2025-03-05T01:00:00Z' });
  const list = vi.spyOn(ambassadorApi, 'listMembers').mockImplementation(async query => {
    // Page 1 starts at 0 and page 2 at 30, so the last rows are 成员29 and 成员59. Only the first page
    // announces another.
    const first = ((query?.page ?? 1) - 1) * 30;
    return { items: Array.from({ length: 30 }, (_, index) => member(first + index)), hasMore: first === 0 };
  });
  await renderSignedIn(<AmbassadorPage />);
  await button('我的成员').click();
  await expect.element(button('管理成员29')).toBeInTheDocument();
  const sentinel = document.querySelector('[data-infinite-scroll-sentinel]')!;
  // If the sentinel began inside the window, the second page could load without any scrolling and
  // the test would prove nothing.
  expect([sentinel.getBoundingClientRect().top > window.innerHeight, list.mock.calls.length]).toEqual([true, 1]);
  sentinel.scrollIntoView();
  await expect.element(button('管理成员59')).toBeInTheDocument();
});

test('a stopped ambassador gets no code', async () => {
  const ambassador = { status: 'disabled', canInviteCustomers: true, canInviteAgents: false };
  vi.spyOn(enterpriseApi, 'getAmbassadorMe').mockResolvedValue({ ambassador });
  await renderSignedIn(<AmbassadorPage />);
  await see('身份已停用');
  // Without a code the button is still drawn, but it can't be used.
  await expect.element(button('生成邀请码')).toBeDisabled();
});
