/*
 * Drives the asset app in a browser through its visible labels and checks what was stored through
 * `assetApi`. Before each test the user is signed in and the window gets a fixed size; afterwards
 * all spies are undone. Several tests replace one API call so that its answer is late, refused or
 * lost, and then watch how the intake queue behaves. `choose` has to be called before the click
 * that opens the file chooser, since it prepares the answer.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { assetApi, authApi, setAuthToken } from '../../api';
import { readSheet } from '../../kit';
import { holdBack, loseAnswer, mayBeSaved, maybeOnlyOnce, sendAnyway } from '../../testing/network';
import { prepared } from '../../testing/prepared';
import { eventually, later, page, render, see, userEvent } from '../../testing/render';
import { AssetEditDialog } from './AssetEditDialog';
import { AssetImageViewer } from './AssetImages';
import { AssetManagementApp } from './AssetManagementApp';

beforeEach(async () => {
  // The token has to be set before `getMe`, which is the first request to use it.
  setAuthToken('development-sign-in');
  await authApi.getMe();
  await page.viewport(1500, 900);
  // Vitest runs a function returned from `beforeEach` after the test. This undoes the spies even
  // when a test fails halfway.
  return () => vi.restoreAllMocks();
});

const open = () => render(<AssetManagementApp appName="资产管理" />);
/**
 * Looks inside the navigation only, because other parts of the page can have buttons with the same
 * words.
 */
const go = (menu: string) => page.getByRole('navigation', { name: '资产管理导航' }).getByRole('button', { name: menu }).click();
/**
 * A card is one button whose name holds all of its text, so finding it by the asset's name needs
 * `exact` set to false.
 */
const button = (name: string, exact = true) => page.getByRole('button', { name, exact });
const told = (text: string) => expect.element(page.getByText(text)).toBeVisible();

/** Sets the files that the page's next file chooser returns. */
function choose(...files: File[]) {
  // A file dialog can't be operated from a test, so the click on the input is replaced. It takes a
  // `function` and not an arrow, because `this` is the input that was clicked.
  const click = vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    // `files` accepts only a `FileList`, and a `DataTransfer` is the way to make one.
    const chosen = new DataTransfer();
    for (const file of files) chosen.items.add(file);
    this.files = chosen.files;
    // Lasts for one click only. A second file chooser needs another call of `choose`.
    click.mockRestore();
    // Comes after `files` is set, as listeners read the files when the event arrives.
    this.dispatchEvent(new Event('change'));
  });
}
/**
 * The name matters: the first test expects the recognised asset to be called like its file without
 * the ending.
 */
const picture = (name: string) => new File([new Uint8Array([137, 80, 78, 71])], name, { type: 'image/png' });

async function pick(field: string, option: string) {
  await page.getByRole('combobox', { name: field }).click();
  await page.getByRole('option', { name: option, exact: true }).click();
}

// Covers the case where the server has stored the asset but the page can't know. Typing another
// name over it must make a second asset and leave the first alone.
test('an asset is read from its photo, and stays as it is when its response was lost and the next one is typed over it', async () => {
  // Kept before the spy takes its place, so that the replacement can still store the asset.
  const create = assetApi.createAsset;
  // Stores the asset and then fails like a broken connection. This holds for the first call only;
  // the next one goes to the real function.
  const booking = vi.spyOn(assetApi, 'createAsset').mockImplementationOnce(async (...sent) => {
    await create(...sent);
    throw new TypeError('Failed to fetch');
  });
  open();
  const name = page.getByRole('textbox', { name: '资产名称' });
  await expect.element(name).toHaveFocus();
  await page.getByRole('textbox', { name: '资产编码' }).fill('DY-001');
  choose(picture('惠普激光打印机.png'));
  await button('上传照片识别').click();
  await expect.element(name).toHaveValue('惠普激光打印机');
  await expect.element(page.getByRole('combobox', { name: '资产类别' })).toHaveValue('电子设备');
  // The code was typed before the recognition, which must not overwrite it.
  await expect.element(page.getByRole('textbox', { name: '资产编码' })).toHaveValue('DY-001');

  await page.getByRole('textbox', { name: '数量' }).fill('2');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  // Waits for the failure itself. The name alone wouldn't prove anything, since it looks the same
  // before the submit.
  await eventually(() => expect(booking.mock.settledResults[0]?.type).toBe('rejected'));
  await expect.element(button('保存资产')).toBeEnabled();
  await expect.element(name).toHaveValue('惠普激光打印机');
  await name.fill('爱普生打印机');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await sendAnyway();
  await expect.element(name).toHaveValue('');
  await expect.element(name).toHaveFocus();
  const { items } = await assetApi.listAssets({ keyword: '打印机' });
  // The newest comes first. Both have the same code, quantity and photo, because the second was
  // made from the returned form with only its name changed.
  expect(items.map(asset => [asset.name, asset.code, asset.quantity, asset.images.length])).toEqual([
    ['爱普生打印机', 'DY-001', 2, 1],
    ['惠普激光打印机', 'DY-001', 2, 1],
  ]);
});

// The counterpart to the test above: nothing is changed before the second attempt, so there must
// be one asset and not two.
test('an asset that is sent again unchanged after a lost response exists once', async () => {
  loseAnswer(assetApi, 'createAsset');
  open();
  await page.getByRole('textbox', { name: '资产名称' }).fill('门店热线');
  await pick('资产类别', '电子设备');
  await button('保存资产').click();
  await told(mayBeSaved);
  await button('保存资产').click();
  await sendAnyway();
  await see(maybeOnlyOnce);
  await expect.element(page.getByRole('textbox', { name: '资产名称' })).toHaveValue('');
  // The keyword is the full name, so a duplicate would show up as a second item.
  expect((await assetApi.listAssets({ keyword: '门店热线' })).items).toHaveLength(1);
});

test('the search results are exported to a spreadsheet with the Beijing date', async () => {
  open();
  await go('资产台账');
  // The spaces around the word are meant: the field must show it trimmed after the search.
  await page.getByRole('searchbox', { name: '搜索资产' }).fill('  制冰机 ');
  await button('搜索').click();
  await expect.element(page.getByRole('searchbox', { name: '搜索资产' })).toHaveValue('制冰机');
  // Waits until the list has been narrowed, so that the export is started with the new filters.
  await eventually(() => expect(button('查看详情').elements()).toHaveLength(1));
  let saved: { name: string; content: Blob } | undefined;
  // The real function, which the spy still calls so that the page gets a working address.
  const keep = URL.createObjectURL;
  let content = new Blob();
  vi.spyOn(URL, 'createObjectURL').mockImplementation(blob => {
    content = blob as Blob;
    return keep(blob);
  });
  // Catches the download at the click on the link and keeps the browser from saving a file. The
  // content must have been turned into an address before, since `saved` takes the last one seen.
  const link = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    saved = { name: this.download, content };
  });
  // In Beijing the next day has begun.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T17:00:00Z') });
  await button('导出 Excel').click();
  await eventually(() => expect(saved?.name).toBe('资产台账-2026-03-02.xlsx'));
  vi.useRealTimers();
  link.mockRestore();
  const rows = await readSheet(new File([saved!.content], saved!.name));
  // The first row holds the headings and is left out. What remains must be the one asset that was
  // searched for.
  expect(rows.slice(1).map(row => row[0])).toEqual(['商用制冰机']);
});

// Follows three units through a transfer, a hand-over in between by someone else, a return and its
// approval.
test('units are assigned, handed back and approved', async () => {
  const made = await prepared(assetApi).createAsset({
    name: '盘点扫码枪',
    assetType: 'fixed',
    assetCategory: '电子设备',
    quantity: 3,
    images: [],
  });
  open();
  await go('资产台账');
  await button('盘点扫码枪', false).click();
  await page.getByRole('checkbox', { name: '全选当前页的空闲资产' }).click();
  await button('转让已选资产').click();
  await told('转让 3 件空闲资产');
  // Assigns the third unit through the API while the dialog is open, so the selection of three on
  // the page is out of date.
  const taken = (await assetApi.listAssetUnits(made.id)).items[2];
  const [colleague] = await assetApi.listAssetAssignableMembers();
  await prepared(assetApi).assignAssetUnits([taken.id], colleague.userId);
  await page.getByRole('radio', { name: '选择顾清扬' }).click();
  await button('确认选择').click();
  // The first confirmation must not transfer anything that is taken. The dialog stays open with
  // the two units that are left, and the user confirms once more.
  await told('转让 2 件空闲资产');
  await button('确认选择').click();
  await eventually(() => expect(page.getByRole('cell', { name: '使用中 · 顾清扬' }).elements()).toHaveLength(2));
  await expect.element(button('转让').first()).toBeDisabled();

  const [unit] = (await assetApi.listAssetUnits(made.id)).items;
  // The return is sent as a request of its own, since it doesn't start on the pages tested here.
  // It then waits for approval among the requests.
  const handBack = new URLSearchParams({ id: unit.id, remark: '盘点结束' });
  await fetch('/operator/assets/return', { method: 'POST', body: handBack });
  await go('资产申请');
  await page.getByRole('searchbox', { name: '搜索资产申请' }).fill('扫码枪');
  await button('搜索').click();
  await eventually(() => expect(button('通过').elements()).toHaveLength(1));
  await button('通过').click();
  await expect.element(page.getByRole('cell', { name: '已通过' })).toBeVisible();
  // Of three units one was handed back and two are still in use, so one is idle. The total doesn't
  // change.
  expect(await assetApi.getAsset(made.id)).toMatchObject({ quantity: 3, idleQuantity: 1 });
});

test('an asset and a unit are edited from the detail view, and the ledger is updated', async () => {
  const made = await prepared(assetApi).createAsset({
    name: '会议平板',
    assetType: 'fixed',
    assetCategory: '电子设备',
    quantity: 3,
    images: [],
  });
  open();
  await go('资产台账');
  await page.getByRole('searchbox', { name: '搜索资产' }).fill('会议平板');
  await button('搜索').click();
  await eventually(() => expect(button('查看详情').elements()).toHaveLength(1));
  await button('会议平板', false).click();
  // The ledger is still on the page next to the details, so both have to be kept up to date.
  await expect.element(page.getByRole('region', { name: '资产台账' })).toBeVisible();

  // The asset has an edit button and so has each unit. More than one means that the units are
  // loaded; the first then belongs to the asset and the last to a unit.
  await eventually(() => expect(button('编辑').elements().length).toBeGreaterThan(1));
  await button('编辑').last().click();
  // A negative value is refused in the open form, and the same form is then saved with a valid
  // one.
  await page.getByRole('textbox', { name: '资产价值' }).fill('-1');
  await button('保存').click();
  await expect.element(page.getByText('资产价值必须是大于或等于 0 的数字')).toBeVisible();
  await page.getByRole('textbox', { name: '资产价值' }).fill('5999');
  await button('保存').click();
  await expect.element(page.getByRole('cell', { name: '¥5,999.00' })).toBeVisible();
  // Deleting one of three units lowers the quantity of the asset to 2, which the edit form below
  // must start with.
  await button('删除').last().click();
  await button('确认删除').click();
  await told('资产单件已删除，资产数量已更新为 2 件');

  await button('编辑').first().click();
  const quantity = page.getByRole('textbox', { name: '数量' });
  await expect.element(quantity).toHaveValue('2');
  await quantity.fill('4');
  // The text file stands between two pictures to show that it is refused alone: the message
  // appears, and both pictures are kept in their order.
  choose(picture('一.png'), new File(['x'], '二.txt', { type: 'text/plain' }), picture('三.png'));
  await button('添加照片').click();
  await told('仅支持图片上传');
  await eventually(() => expect(button('删除照片').elements()).toHaveLength(2));
  await button('保存').click();
  await told('共 4 件');
  expect((await assetApi.getAsset(made.id)).images.map(image => image.fileName)).toEqual(['一.png', '三.png']);

  await button('返回台账').click();
  // Coming back from the details gives a ledger without the earlier search.
  await expect.element(page.getByRole('searchbox', { name: '搜索资产' })).toHaveValue('');
});

test('the selection of units is cleared when the page or filter changes', async () => {
  open();
  await go('资产台账');
  await button('MacBook Pro 14 英寸', false).click();
  const all = page.getByRole('checkbox', { name: '全选当前页的空闲资产' });
  await all.click();
  await told('已选择 4 件空闲资产');
  // Hides the file helper of the same name within this test; here it picks a status in the filter.
  const choose = async (status: string) => {
    await page.getByRole('combobox', { name: '筛选资产单件状态' }).click();
    await page.getByRole('option', { name: status }).click();
  };
  await choose('使用中');
  // Among units in use there is none to select, so the checkbox is disabled.
  await expect.element(all).toBeDisabled();
  await choose('全部状态');
  await expect.element(all).toBeEnabled();
  // Going back to all units must not bring the four selected ones back, as they might be
  // transferred unnoticed.
  await expect.element(all).not.toBeChecked();
});

test('a new asset can also be made in the dialog', async () => {
  const saved = vi.fn();
  // Drawn by itself, without the app, so the saved asset is seen through the callback.
  render(<AssetEditDialog onClose={() => {}} onSaved={saved} />);
  await page.getByRole('textbox', { name: '资产名称' }).fill('备用手机号');
  // Saving too early shows that the category is required.
  await button('保存').click();
  await told('请选择资产类别');
  // The type is chosen before the category, because changing it empties the category.
  await pick('资产类型', '虚拟资产');
  await told('虚拟资产暂不支持 AI 识别，请手动填写资产信息。');
  await pick('资产类别', '手机号');
  await button('保存').click();
  // The quantity was never typed; a new draft starts with 1.
  await eventually(() => expect(saved).toHaveBeenCalledWith(expect.objectContaining({ assetType: 'virtual', quantity: 1 })));
});

test('Ctrl+Enter saves nothing while the page is hidden', async () => {
  // The refusal has a text of its own, which shows at the end that the request was really made.
  const create = vi.spyOn(assetApi, 'createAsset').mockRejectedValue(new Error('不应保存'));
  const { box } = open();
  await page.getByRole('textbox', { name: '资产名称' }).fill('隐藏的资产');
  await pick('资产类别', '电子设备');
  // Makes sure that the asset could be saved, so that only the hiding can be what stops the
  // shortcut.
  await expect.element(button('保存资产')).toBeEnabled();
  box.style.display = 'none';
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  expect(create).not.toHaveBeenCalled();
  box.style.display = '';
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  // The same keys work once the page is visible again. Without this check, a shortcut that never
  // works would pass the test.
  await told('不应保存');
});

test('what is typed while an asset is saved names the next one, also after a failure', async () => {
  const failing = holdBack(assetApi, 'createAsset');
  open();
  const name = page.getByRole('textbox', { name: '资产名称' });
  await name.fill('打印机');
  await pick('资产类别', '电子设备');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await told('保存中…');
  // Typed without choosing a field, so the letters land in the next form only if its name has the
  // focus.
  await userEvent.keyboard('投影');
  failing.reject(new Error('服务器正在维护'));
  await told('服务器正在维护');
  // The failed asset is shown again with its own name. What was typed meanwhile waits in the
  // second form and appears after the retry.
  await expect.element(name).toHaveValue('打印机');
  await button('保存资产').click();
  await told('资产已创建');
  await expect.element(name).toHaveValue('投影');

  await pick('资产类别', '电子设备');
  await name.fill('投影仪');
  const saving = holdBack(assetApi, 'createAsset');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await told('保存中…');
  // Typed in two parts with the end of the save between them. If the name were selected again at
  // that moment, the last character would replace the first two; the full word proves that it
  // isn't.
  await userEvent.keyboard('显示');
  saving.resolve();
  await expect.element(button('保存资产', true)).toBeVisible();
  await userEvent.keyboard('器');
  await expect.element(name).toHaveValue('显示器');
});

// Runs the same steps for three endings of the first request, with a second asset waiting behind
// it and a third being typed. The names share their beginning, so one keyword finds them all.
test.each([
  ['saved', '沙发'],
  ['refused', '茶几'],
  ['lost', '书柜'],
])('the next assets can be entered while one is being %s, and none of them mix', async (outcome, first) => {
  const [second, third] = [`${first}灯`, `${first}垫`];
  const create = assetApi.createAsset;
  const saving = later();
  // When the answer is lost, the asset is stored before the waiting, and the rejection then skips
  // the second `create`. When it is refused, the rejection comes before anything is stored. When
  // it is saved, storing simply happens late.
  vi.spyOn(assetApi, 'createAsset').mockImplementationOnce(async (...sent) => {
    if (outcome === 'lost') await create(...sent);
    await saving.promise;
    return create(...sent);
  });
  open();
  const name = page.getByRole('textbox', { name: '资产名称' });
  const send = () => userEvent.keyboard('{Control>}{Enter}{/Control}');
  await name.fill(first);
  await page.getByRole('textbox', { name: '资产编码' }).fill('SF-1');
  await pick('资产类别', '门店设备');
  // The second click finds the next form, which is empty and can't be saved, so the asset is sent
  // once.
  await button('保存资产').dblClick();
  await told('保存中…');
  await userEvent.keyboard(second);
  await page.getByRole('textbox', { name: '数量' }).fill('3');
  await pick('资产类别', '电子设备');
  // Sent by keyboard, because the button is disabled while another asset is being saved. The
  // request waits behind the first.
  await send();
  await userEvent.keyboard(third);
  await expect.element(name).toHaveValue(third);
  if (outcome === 'saved') saving.resolve();
  else {
    saving.reject(outcome === 'lost' ? new TypeError('Failed to fetch') : new Error('服务器正在维护'));
    // With the first asset the second one has come back too, without having been sent. Each is
    // submitted again, in the old order.
    await expect.element(name).toHaveValue(first);
    await send();
    if (outcome === 'lost') await sendAnyway();
    await expect.element(name).toHaveValue(second);
    await send();
  }
  await expect.element(name).toHaveValue(third);
  await eventually(async () => {
    const { items } = await assetApi.listAssets({ keyword: first });
    // Newest first, so the first asset was stored before the second. Each keeps its own code,
    // quantity and category, and the third is missing because it was never submitted.
    expect(items.map(asset => [asset.name, asset.code, asset.quantity, asset.assetCategory])).toEqual([
      [second, '', 3, '电子设备'],
      [first, 'SF-1', 1, '门店设备'],
    ]);
  });
});

// Differs from typing during a save: here the begun name comes up after another form was shown, so
// it is selected and the next keys replace it. That is why 塑封 is gone and only 订书机 remains.
test('a name that was begun behind an asset that failed is replaced by typing on', async () => {
  const failing = holdBack(assetApi, 'createAsset');
  open();
  const name = page.getByRole('textbox', { name: '资产名称' });
  await name.fill('碎纸机');
  await pick('资产类别', '电子设备');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await told('保存中…');
  await userEvent.keyboard('塑封');
  failing.reject(new Error('服务器正在维护'));
  await told('服务器正在维护');
  await expect.element(name).toHaveValue('碎纸机');
  await name.fill('塑封机');
  await button('保存资产').click();
  await expect.element(name).toHaveValue('塑封');
  await userEvent.keyboard('订书机');
  await expect.element(name).toHaveValue('订书机');
});

// The last value is the number of menu buttons expected. Even with a menu key, a member who isn't
// allowed in gets none.
test.each([
  ['a member with one menu sees that page', { allowed: true, manageable: false, menuKeys: ['ledger'] }, '集中管理固定资产与虚拟资产', 1],
  ['a member without access sees no page', { allowed: false, manageable: false, menuKeys: ['ledger'] }, '当前暂无资产管理权限', 0],
  ['a failed reading shows its reason', new Error('服务器正在维护'), '服务器正在维护', 0],
])('%s', async (_what, access, text, modules) => {
  const read = vi.spyOn(assetApi, 'getAssetAccess');
  // A row with an error makes the reading fail; the others are used as its answer.
  if (access instanceof Error) read.mockRejectedValue(access);
  else read.mockResolvedValue(access);
  open();
  await expect.element(page.getByText(text, { exact: false })).toBeVisible();
  // Counted after the text is visible, because before that the access may not have been read yet.
  expect(page.getByRole('navigation', { name: '资产管理导航' }).getByRole('button').elements()).toHaveLength(modules);
});

test('categories and members are managed in the settings', async () => {
  open();
  await go('应用设置');
  await button('添加使用成员').first().click();
  await button('选择成员').click();
  await page.getByRole('radio', { name: '选择顾清扬' }).click();
  await button('确认选择').click();
  await button('确定').click();
  await told('仅我的资产');

  await page.getByRole('tab', { name: '固定资产类别' }).click();
  await button('添加类别').first().click();
  // A name of spaces alone counts as empty and is refused.
  await page.getByRole('textbox', { name: '类别名称' }).fill('  ');
  await button('保存').click();
  await told('请输入类别名称');
  await page.getByRole('textbox', { name: '类别名称' }).fill('茶具');
  await button('保存').click();
  // The first button belongs to the row of the category, the second confirms in the dialog.
  await button('删除：茶具').click();
  await button('删除').click();
  await told('资产类别已删除');
  expect((await assetApi.listAssetCategories('fixed')).map(category => category.name)).not.toContain('茶具');
});

test('the image viewer wraps around and shows only its own images', async () => {
  const images = ['一', '二', '三'].map(fileName => ({
    fileUrl: `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>`,
    fileName,
  }));
  // An index past the end opens the last picture: 9 is limited to 2, shown as 3/3.
  const { rerender } = render(<AssetImageViewer images={images} initialIndex={9} onClose={() => {}} />);
  await told('图片预览 · 3/3');
  await button('下一张').click();
  await told('图片预览 · 1/3');
  // Four steps back from the first of three pictures lead to 3, 2, 1 and 3 again.
  for (let step = 0; step < 4; step++) await button('上一张').click();
  await told('图片预览 · 3/3');
  // A single picture has neither a counter in its title nor arrows. The changed index also makes
  // the viewer start anew.
  rerender(<AssetImageViewer images={images.slice(0, 1)} initialIndex={0} title="凭证" onClose={() => {}} />);
  await expect.element(page.getByRole('heading', { name: '凭证', exact: true })).toBeVisible();
  expect(button('下一张').elements()).toHaveLength(0);
});
