/*
 * Drives the vehicle page in a browser, first through the life of one vehicle and then through
 * edits that collide with a colleague's. Direct API calls play the colleague, so their place
 * between the steps of the form decides what the form finds when it reads the record again. What
 * was stored is checked through the API as well, since the page alone could show a value that
 * never arrived.
 */
import { expect, test, vi } from 'vitest';
import { loseAnswer, mayBeSaved } from '../../testing/network';
import { page, render, see, until } from '../../testing/render';
import { vehicleApi } from './api';
import { VehiclesPage } from './vehicles/VehiclesPage';

test('a vehicle is registered, refused, corrected, found and deleted', async () => {
  const create = vi.spyOn(vehicleApi, 'create');
  await page.viewport(1280, 800);
  render(<VehiclesPage />);
  await page.getByRole('button', { name: '新增车辆' }).click();
  const dialog = page.getByRole('dialog');
  const save = dialog.getByRole('button', { name: '保存' });
  // An empty plate must be stopped by the form itself, so no request may have gone out.
  await save.click();
  await expect.element(page.getByText('请填写车牌号')).toBeVisible();
  expect(create).not.toHaveBeenCalled();

  const plate = dialog.getByRole('textbox', { name: '车牌号' });
  // This plate is already taken. The refusal comes only with the answer to the request, and the
  // dialog must then stay open with the input kept.
  await plate.fill('沪A·7PS0');
  await save.click();
  await see('车牌号“沪A·7PS0”已存在');
  await expect.element(plate).toHaveValue('沪A·7PS0');
  await plate.fill('沪C·NEW1');
  // A double click must create one vehicle: together with the refused attempt, that makes the two
  // calls counted below.
  await save.dblClick();
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(page.getByRole('cell', { name: '沪C·NEW1' })).toBeVisible();
  expect(create).toHaveBeenCalledTimes(2);

  await page.getByRole('searchbox').fill('NEW');
  // Filling the field does not search yet; Enter does. The event is dispatched on the element
  // itself and has to bubble to reach React's listener at the root.
  await page
    .getByRole('searchbox')
    .element()
    .dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  // Until the filtered list arrives, the first delete button may belong to another vehicle. A
  // single one means that the next click hits the new vehicle.
  await until(() => page.getByRole('button', { name: '删除' }).elements().length === 1);
  await page.getByRole('button', { name: '删除' }).click();
  await expect.element(page.getByText('确定删除“沪C·NEW1”吗？')).toBeVisible();
  await page.getByRole('button', { name: '确定' }).click();
  await expect.element(page.getByText('没有符合条件的车辆')).toBeVisible();
  await page.getByRole('button', { name: '清空搜索' }).click();
  await expect.element(page.getByText('沪A·7PS0')).toBeVisible();
});

test('two people edit one vehicle: different fields are both kept, and for the same field the later one chooses', async () => {
  const [vehicle] = (await vehicleApi.list({ keyword: '', page: 1, pageSize: 1 })).vehicles;
  // Reads the stored record first and lays the change over it, so fields that the change does not
  // name keep their stored values.
  const colleagueSaves = async (change: Partial<typeof vehicle>) =>
    vehicleApi.update(vehicle.id, { ...(await vehicleApi.get(vehicle.id)), ...change });
  const read = vi.spyOn(vehicleApi, 'get');
  await page.viewport(1280, 800);
  render(<VehiclesPage />);
  const dialog = page.getByRole('dialog', { name: '编辑车辆' });
  const plate = dialog.getByRole('textbox', { name: '车牌号' });
  const save = dialog.getByRole('button', { name: '保存' });
  /** Opens the form, in which the stored number replaces that of the list. */
  const edit = async (stored: string) => {
    // The colleague's saves also call the spied `get`. Without clearing, one of those reads would
    // end the wait below before the form has made its own.
    read.mockClear();
    await page.getByRole('button', { name: '编辑' }).first().click();
    await until(() => read.mock.settledResults.length > 0);
    await expect.element(plate).toHaveValue(stored);
  };

  await colleagueSaves({ plate: '沪A·STALE' });
  await edit('沪A·STALE');
  await plate.fill('沪A·MINE');
  // The colleague changes the date and the user the plate. No field was changed by both, so saving
  // asks nothing and keeps both.
  await colleagueSaves({ bought: '2024-02-03' });
  await save.click();
  await expect.element(dialog).not.toBeInTheDocument();
  expect(await vehicleApi.get(vehicle.id)).toMatchObject({ plate: '沪A·MINE', bought: '2024-02-03' });

  await edit('沪A·MINE');
  await plate.fill('沪A·MINE2');
  // Now both have changed the plate since the opening, so saving must ask. The colleague's date is
  // not in dispute and has to survive the choice.
  await colleagueSaves({ plate: '沪A·THEIRS', bought: '2024-05-06' });
  await save.click();
  const question = page.getByRole('dialog', { name: '其他人刚刚也做了修改' });
  await expect.element(question).toHaveTextContent('车牌号');
  await question.getByRole('button', { name: '返回修改' }).click();
  await expect.element(plate).toHaveValue('沪A·MINE2');
  // Going back to the form stores nothing: the colleague's plate still stands, and the next save
  // asks again.
  expect(await vehicleApi.get(vehicle.id)).toMatchObject({ plate: '沪A·THEIRS' });
  await save.click();
  await question.getByRole('radio', { name: '对方的：沪A·THEIRS' }).click();
  await question.getByRole('button', { name: '保存' }).click();
  await expect.element(dialog).not.toBeInTheDocument();
  expect(await vehicleApi.get(vehicle.id)).toMatchObject({ plate: '沪A·THEIRS', bought: '2024-05-06' });

  await edit('沪A·THEIRS');
  await plate.fill('沪A·LOST');
  // Without an answer, the form cannot know whether the update arrived. It stays open and says so,
  // and the next save must go through without treating the user's own first attempt as someone
  // else's change.
  loseAnswer(vehicleApi, 'update');
  await save.click();
  await see(mayBeSaved);
  await plate.fill('沪A·AGAIN');
  await save.click();
  await expect.element(dialog).not.toBeInTheDocument();
  expect(await vehicleApi.get(vehicle.id)).toMatchObject({ plate: '沪A·AGAIN' });
});
