import { join } from 'node:path';
import axe from 'axe-core';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { developmentPassword } from '../standins/server/company';
import { launchApp } from './support/app';
import { openServer } from './support/server';
import { tourOf } from './support/tour';

/** With `QIWU_TOUR_PICTURES=<folder>` a screenshot of each page is saved there; `QIWU_TOUR_WIDTH` sets the window width. */
const { QIWU_TOUR_PICTURES: pictures, QIWU_TOUR_WIDTH: width = '1280' } = process.env;
const failureMarks = '[data-global-empty-state][role=alert], [data-page-failure], [data-global-toast=error]';

/** The problems of the page in its current state. The theme's colours are fixed, so contrast is not checked. */
async function findingsOn(page: Page): Promise<string[]> {
  const failures = await page.locator(failureMarks).filter({ visible: true }).allInnerTexts();
  const others = await page.evaluate(async () => {
    const check = (window as unknown as { axe: typeof axe }).axe;
    const rules = { 'color-contrast': { enabled: false } };
    const { violations } = await check.run('main', { rules, resultTypes: ['violations'], iframes: false, preload: false });
    const main = document.querySelector('main')!;
    return [
      ...(Math.max(document.documentElement.scrollWidth, main.offsetLeft + main.scrollWidth) > innerWidth + 1
        ? ['wider than the window']
        : []),
      ...violations
        .filter(({ impact }) => impact === 'serious' || impact === 'critical')
        .flatMap(({ id, nodes }) => nodes.slice(0, 3).map(({ html }) => `${id}: ${html.slice(0, 260)}`)),
    ];
  });
  return [...failures, ...others];
}

test.each([
  [
    'the owner',
    '林晓',
    ['AI应用 › 打开人事管理 › 考勤管理 › 考勤月报', 'AI浏览器 › 自动化技能 ›', 'AI应用 › 发现应用', '设置 ›', '开发者中心'],
  ],
  ['a plain member', '陈思雨', ['梧宝', 'AI应用 › 打开任务协作 › 新品上市']],
])('every page opens for %s', { timeout: 600_000 }, async (_role, name, landmarks) => {
  const server = await openServer({ ui: join(import.meta.dirname, '../build/ui') });
  await using app = await launchApp({ env: { QIWU_API_DEV: server.origin, QIWU_APP_DEV_URL: `${server.origin}/` } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('栖梧');
  await page.setViewportSize({ width: Number(width), height: Math.round(Number(width) * 0.625) });
  const tour = tourOf(page);
  const errors: string[] = [];
  const visited: string[] = [];
  page.on('pageerror', error => errors.push(`after ${visited.at(-1)}: ${error.stack}`));
  page.on('response', answer => answer.status() >= 500 && errors.push(`after ${visited.at(-1)}: ${answer.status()} ${answer.url()}`));

  await page.getByRole('tab', { name: '账号登录' }).click();
  const account = server.people.accounts.find(({ displayName }) => displayName === name)!;
  await page.getByLabel('手机号').fill(account.phone);
  await page.getByLabel('密码').fill(developmentPassword());
  await page.keyboard.press('Enter');
  if (server.people.membershipsOf(account.id).length > 1) await page.getByRole('button', { name: server.people.teams[0].name }).click();
  await page.evaluate(axe.source);

  await tour(async path => {
    const place = path.join(' › ');
    visited.push(place);
    expect.soft(await findingsOn(page), place).toEqual([]);
    if (pictures)
      await page.screenshot({
        path: join(pictures, name, `${String(visited.length).padStart(3, '0')} ${place.replaceAll('/', ' ')}.png`),
        animations: 'disabled',
      });
  });
  expect(errors).toEqual([]);
  expect(
    landmarks.filter(landmark => !visited.some(place => place.startsWith(landmark))),
    visited.join('\n'),
  ).toEqual([]);
});
