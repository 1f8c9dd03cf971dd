/*
 * Walks through the picker as a user would and checks that choices made in different places are
 * confirmed together.
 */
import { expect, test, vi } from 'vitest';
import { page } from '../../testing/render';
import { renderSignedIn } from '../../testing/signedIn';
import { KnowledgeMediaPicker } from './KnowledgeMediaPicker';

test('choices stay over folders, searches and tabs, up to the limit', async () => {
  const onConfirm = vi.fn();
  await renderSignedIn(
    <KnowledgeMediaPicker selectedUrls={['https://a.cn/kept.png']} maxSelections={3} onConfirm={onConfirm} onClose={() => {}} />,
  );
  await page.getByRole('textbox', { name: '搜索图片' }).fill('狮峰');
  await page.getByRole('button', { name: '搜索' }).click();
  await page.getByRole('checkbox', { name: /狮峰山茶园/ }).click();
  // The search outlives a change of tab, so it is emptied first to let the next tab show its
  // folders.
  await page.getByRole('textbox', { name: '搜索图片' }).fill('');
  await page.getByRole('tab', { name: '公开品牌库' }).click();
  await page.getByRole('checkbox', { name: /龙井产区风光/ }).click();
  await page.getByRole('tab', { name: '团队资料库' }).click();
  // The preset and the two choices before fill all three places, so this click adds nothing.
  await page.getByRole('checkbox', { name: /西湖店门头/ }).click();
  await page.getByRole('button', { name: '确定选择' }).click();
  // The names are compared in the order of choosing, with the preset first.
  const names = onConfirm.mock.calls[0][0].map((url: string) => decodeURIComponent(url.split('/').at(-1)!));
  expect(names).toEqual(['kept.png', '狮峰山茶园.jpg', '龙井产区风光.jpg']);
});
