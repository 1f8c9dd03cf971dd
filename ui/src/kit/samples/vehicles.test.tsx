import { expect, test, vi } from 'vitest';
import { page, render, until } from '../../testing/render';
import { vehicleApi } from './api';
import { VehiclesPage } from './vehicles/VehiclesPage';

test('a vehicle is registered, refused, corrected, found and deleted', { timeout: 60_000 }, async () => {
  const create = vi.spyOn(vehicleApi, 'create');
  await page.viewport(1280, 800);
  render(<VehiclesPage />);
  await page.getByRole('button', { name: '新增车辆' }).click();
  const dialog = page.getByRole('dialog');
  const save = dialog.getByRole('button', { name: '保存' });
  await save.click();
  await expect.element(page.getByText('请填写车牌号')).toBeVisible();
  expect(create).not.toHaveBeenCalled();

  const plate = dialog.getByRole('textbox', { name: '车牌号' });
  await plate.fill('沪A·7PS0');
  await save.click();
  await expect.element(page.getByText('车牌号“沪A·7PS0”已存在')).toBeVisible();
  await expect.element(plate).toHaveValue('沪A·7PS0');
  await plate.fill('沪C·NEW1');
  await save.dblClick();
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(page.getByRole('cell', { name: '沪C·NEW1' })).toBeVisible();
  expect(create).toHaveBeenCalledTimes(2);

  await page.getByRole('searchbox').fill('NEW');
  await page
    .getByRole('searchbox')
    .element()
    .dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await until(() => page.getByRole('button', { name: '删除' }).elements().length === 1);
  await page.getByRole('button', { name: '删除' }).click();
  await expect.element(page.getByText('确定删除“沪C·NEW1”吗？')).toBeVisible();
  await page.getByRole('button', { name: '确定' }).click();
  await expect.element(page.getByText('没有符合条件的车辆')).toBeVisible();
  await page.getByRole('button', { name: '清空搜索' }).click();
  await expect.element(page.getByText('沪A·7PS0')).toBeVisible();
});
