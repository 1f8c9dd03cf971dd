/*
 * Drives the store page in a rendered browser page, once with the default sign-in and once as a
 * member. The first test keeps one edit dialog open through refused files, an accepted one and a
 * blank name, so each outcome builds on the state before it. The second looks at a store that the
 * member may read but not edit.
 */
import { expect, test } from 'vitest';
import { storesApi } from '../../api/stores';
import { choose, picture } from '../../testing/files';
import { button, page, see } from '../../testing/render';
import { renderSignedIn } from '../../testing/signedIn';
import { StoreManagementApp } from './StoreManagementApp';

const app = <StoreManagementApp appName="门店管理" />;
const twoMb = 2 * 1024 * 1024;

test('a store accepts only an image of a valid type and size, and its name is trimmed', async () => {
  await renderSignedIn(app);
  await page.getByText('青岚西湖店').click();
  await button('编辑店铺').click();
  // The sizes sit on both sides of the limit: 2,097,153 bytes are refused, while the picture
  // padded to exactly 2,097,152 bytes is accepted.
  const files = [
    [new File(['x'], 'a.gif', { type: 'image/gif' }), '店铺头像仅支持 JPG、PNG 或 WebP 图片'],
    [new File([new Uint8Array(twoMb + 1)], 'b.png', { type: 'image/png' }), '店铺头像不能超过 2MB'],
    [new File([picture(), new Uint8Array(twoMb - picture().size)], 'c.png', { type: 'image/png' }), '店铺头像上传成功'],
  ] as const;
  for (const [file, outcome] of files) {
    choose(file);
    await button('上传头像').click();
    await see(outcome);
  }
  await page.getByRole('textbox', { name: '店铺名称' }).fill('  ');
  await button('保存').click();
  await see('请填写店铺名称');
  await page.getByRole('textbox', { name: '店铺名称' }).fill(' 湖滨店 ');
  await button('保存').click();
  await expect
    .element(page.getByRole('dialog', { name: '店铺详情' }).getByRole('img', { name: '湖滨店店铺头像', exact: true }))
    .toBeVisible();
});

test("a member sees the balance check in the store's currency and changes nothing", async () => {
  await renderSignedIn(app, { as: 'member' });
  await page.getByText('青岚海外店').click();
  await expect.element(page.getByRole('group', { name: '店铺保证金' })).toHaveTextContent('充足余额US$1,500.00最低要求US$1,000.00');
  await expect.element(page.getByRole('group', { name: '推广账户' })).toHaveTextContent('未知');
  await expect.element(button('编辑店铺')).not.toBeInTheDocument();
  // The direct call shows that the refusal comes from the API too and does not rest on the absent
  // button alone.
  await expect(storesApi.updateStore('store-1', { storeName: '改名', avatarUrl: '', storeStatus: 'open' })).rejects.toMatchObject({
    status: 403,
  });
});
