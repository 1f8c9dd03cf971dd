/*
 * Walks the recorder through one click in a table of equal buttons, from the menu to the review
 * and the picking of an auxiliary element, and saves a screenshot of each stage. It asserts
 * nothing, so it fails only if a step throws or times out.
 */
import { test } from '../../tests/support/page';
import { record } from '../../tests/support/recordingPage';

/**
 * n starts at 0: the first row is PO-2026-001 with 3 * 1280 = 3840.00.
 */
const rows = ['上海明德贸易有限公司', '北京云启科技', '杭州拓远物流', '深圳海蓝电子', '成都锦程食品']
  .map(
    (name, n) =>
      `<tr><td>PO-2026-00${n + 1}</td><td>${name}</td><td>${(n + 3) * 1280}.00</td><td><button class=edit>编辑</button></td></tr>`,
  )
  .join('');
const html = `<body style="font-family:'Noto Sans CJK SC';margin:32px;background:#f5f6f8"><h2>采购订单</h2><table style="width:900px;background:#fff;border-collapse:collapse" cellpadding=14><thead><tr><th>单号<th>供应商<th>金额<th>操作</tr></thead><tbody>${rows}</tbody></table></body>`;
test('look', async ({ page }) => {
  const { menu, pressInReview } = await record(page, html, { annotates: true });
  // nth(2) is the third row, the one with 拓远 that is hovered during picking below.
  await page.locator('.edit').nth(2).click();
  await menu.hover();
  await page.screenshot({ path: '/tmp/recorder/menu.png' });
  await menu.getByText('全部节点').click();
  await page.screenshot({ path: '/tmp/recorder/all.png' });
  // Closes the list again, which brings back the quick buttons that the open list hides.
  await menu.getByText('全部节点').click();
  await menu.getByRole('button', { name: '点击', exact: true }).click();
  await page.screenshot({ path: '/tmp/recorder/review.png' });
  await pressInReview('手动选择辅助元素');
  await page.locator('td', { hasText: '拓远' }).hover();
  await page.screenshot({ path: '/tmp/recorder/pick.png' });
  // A column heading relates to all five buttons alike, so it can't single one out.
  await page.locator('th', { hasText: '操作' }).click();
  await page.screenshot({ path: '/tmp/recorder/failed.png' });
});
