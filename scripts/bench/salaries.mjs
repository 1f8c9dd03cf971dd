/*
 * Answers the page's request for a payroll calculation with generated data, opens the salary table
 * and measures scrolling, first with 100 employees and then with 2,000. The data comes from
 * `detailOf` through a route, so no employees have to be created on the server.
 */
import { withBrowserAndServer } from '../browser.mjs';
import { scrollingCost } from '../measures.mjs';

export const title = 'Salary data of 2,000 employees by 40 columns beside those of 100';

export function measure() {
  return withBrowserAndServer(async (browser, origin) => [await cost(browser, origin, 100), await cost(browser, origin, 2000)]);
}

function detailOf(count) {
  const fields = kind =>
    Array.from({ length: 20 }, (_, sortOrder) => ({ key: kind + sortOrder, name: `项目${sortOrder}`, kind, sortOrder }));
  // Twenty fields of each kind make the 40 columns. The kind is part of the key, so `input3` and
  // `result3` stay apart.
  const [inputFields, resultFields] = [fields('input'), fields('result')];
  const results = Array.from({ length: count }, (_, index) => ({
    id: String(index),
    employeeIdentity: { name: `员工${index}`, employeeNo: `QL${index}` },
    values: Object.fromEntries([...inputFields, ...resultFields].map(({ key, sortOrder }) => [key, index * 3.5 + sortOrder])),
  }));
  return { inputFields, resultFields, results };
}

async function cost(browser, origin, count) {
  const page = await browser.newPage({ viewport: { width: 1500, height: 900 } });
  await page.route('**/payroll/calculations/*', route => route.fulfill({ json: detailOf(count) }));
  await page.goto(`${origin}/sample.html?app=human-resources`);
  await page.getByRole('button', { name: '薪资管理' }).click();
  await page.getByRole('tab', { name: '薪资数据' }).click();
  // The first employee's name shows that the rows have been drawn, so scrolling isn't measured on
  // an empty table.
  await page.getByText('员工0').waitFor();
  const frame = await scrollingCost(page, 1000, 500);
  await page.close();
  return `${count} employees: ${frame.toFixed(1)} ms for a frame of scrolling`;
}
