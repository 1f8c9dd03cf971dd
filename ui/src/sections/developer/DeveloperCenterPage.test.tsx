/*
 * Drives the developer centre through rendered pages, covering public listing, identity
 * verification and customer usage. Each test signs in, acts through visible labels and roles, and
 * waits for the resulting text before its next step. Changes from the operator's side go through
 * operate, while choose sets the files for the upload click that follows, so it has to come first.
 * failOnce makes one API call fail, which lets the tests check retries and failure messages.
 */
import { expect, test, vi } from 'vitest';
import { authApi, enterpriseApi } from '../../api';
import { choose, picture } from '../../testing/files';
import { failOnce, mayBeSaved } from '../../testing/network';
import { button, page, render, see, userEvent } from '../../testing/render';
import { renderSignedIn, signInAs } from '../../testing/signedIn';
import DeveloperCenterPage from './DeveloperCenterPage';
import DeveloperSection from './developer.section';

/**
 * Posts straight to the operator routes, so a test can change platform state without any screen
 * for it.
 */
const operate = (path: string, fields: Record<string, string>) =>
  fetch(`/operator/marketplace/${path}`, { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(fields) });

/**
 * Draws nothing, because the icon check reads just the file type and the pixel size.
 */
async function square(width: number, height: number) {
  const canvas = new OffscreenCanvas(width, height);
  // Browsers can refuse convertToBlob on a canvas that has no rendering context, so one is
  // requested although it goes unused.
  canvas.getContext('2d');
  return new File([await canvas.convertToBlob()], '头像.png', { type: 'image/png' });
}

test('an application is opened and submitted; a retry makes no second version', async () => {
  await renderSignedIn(<DeveloperSection />);
  await button('开放应用').click();
  await page.getByRole('radio', { name: '选择门店巡检' }).click();
  await button('确认开放').click();
  await expect.element(page.getByText('尚未提交公开上架')).toBeVisible();
  await operate('release', { id: 'saas-store-inspection' });
  await page.getByRole('navigation').getByText('审核中 0').click();
  await expect.element(page.getByText('这个状态下还没有应用')).toBeVisible();
  await page.getByRole('navigation').getByText('全部 2').click();
  await expect.element(page.getByRole('article', { name: '门店巡检' }).getByText('最新版本 v2')).toBeVisible();

  await button('提交公开上架').click();
  await page.getByText('手动填写').click();
  // One pixel too high: the size check has to be exact, not approximate.
  choose(await square(512, 513));
  await button('上传头像').click();
  await expect.element(page.getByText('图片尺寸为 512×513，请上传 512×512 图片')).toBeVisible();
  choose(await square(512, 512));
  await button('上传头像').click();
  await expect.element(page.getByAltText('应用头像')).toBeVisible();
  // Seven pictures for six places: the first six are taken, so the last one shown is number 6.
  choose(...Array.from({ length: 7 }, (_, index) => picture(`${index}.png`)));
  await button('添加图片').click();
  await expect.element(page.getByAltText('介绍图片 6')).toBeInTheDocument();

  const publish = vi.spyOn(enterpriseApi, 'publishSaasApplicationVersion');
  // The new version is published before this call fails, so the second click must submit that
  // version instead of publishing again.
  failOnce(enterpriseApi, 'submitSaasMarketplaceVersion');
  await button('提交审核').click();
  await see(mayBeSaved);
  await button('提交审核').click();
  await expect.element(page.getByText('审核中版本 v2')).toBeVisible();
  expect(publish).toHaveBeenCalledOnce();
});

test('a team without a verification submits its documents', async () => {
  await operate('revoke', { id: 'team-qinglan' });
  await renderSignedIn(<DeveloperSection />);
  await page.getByRole('navigation').getByText('开发者认证').click();
  await page.getByLabelText('真实姓名').fill('林晓');
  // Enter moves the focus on to the next text field, which then receives the digits.
  await userEvent.keyboard('{Enter}330106199001011234');
  for (const side of ['身份证人像面', '身份证国徽面']) {
    choose(picture());
    // The accessible name goes on with the photo hint, so just its start is matched. The anchor
    // also keeps out the button that begins with 重新上传.
    await page.getByRole('button', { name: new RegExp(`^上传${side}`) }).click();
    await expect.element(page.getByAltText(`${side}预览`)).toBeInTheDocument();
  }
  await button('提交认证').click();
  await expect.element(page.getByText('审核期间不能修改')).toBeVisible();
});

test('a developer finds a customer and continues to the application', async () => {
  await page.viewport(1280, 800);
  await signInAs('叶知秋');
  await authApi.switchEnterprise('team-studio');
  render(
    <DeveloperCenterPage
      saasSharingEnabled
      onReturnToApplications={vi.fn()}
      onOpenCodeDevelopment={vi.fn()}
      onRequestAiMarketplace={vi.fn()}
    />,
  );
  await page.getByRole('navigation').getByText('客户使用明细').click();
  await page.getByPlaceholder('搜索客户名称').fill('云栖');
  await button('搜索').click();
  await expect.element(page.getByText('福州半山茶馆有限公司')).not.toBeInTheDocument();
  await expect.element(button('复制错误')).toBeVisible();
  await button('查看应用').click();
  // The customer hidden by the search is listed here, so the search must not narrow the detail
  // view.
  await expect.element(page.getByRole('table', { name: '安装客户' })).toHaveTextContent('福州半山茶馆有限公司');
  await button('返回').click();
  // The customer table is unmounted while the detail is open, so the search word has to outlive
  // it.
  await expect.element(page.getByPlaceholder('搜索客户名称')).toHaveValue('云栖');

  failOnce(enterpriseApi, 'getDeveloperSaasAnalytics');
  await button('查看应用').click();
  await expect.element(page.getByText('应用详情加载失败').first()).toBeVisible();
});
