import type { Page } from 'playwright';
import { evaluate } from './agentOnPage';

export interface SnapshotMeasure {
  elements: number;
  /** The agent reads the page, numbers it and writes the list for the model. */
  agentMs: number;
  /** Playwright's accessibility snapshot of the same page. */
  playwrightMs: number;
  /** At most 1: the agent's snapshot takes no longer. */
  ratio: number;
}

/** Measures both snapshots of one page of about 10,000 elements, in turns; `script` is the built agent. */
export async function measureSnapshot(page: Page, script: string, rounds = 7): Promise<SnapshotMeasure> {
  await page.goto('about:blank');
  await page.setContent(largePage(), { waitUntil: 'load' });
  await evaluate(page, script);
  await evaluate(page, `void (window.agent = new Tendril({ baseURL: '/model', model: 'none', enableMask: false }))`);
  const times: { agent: number[]; playwright: number[] } = { agent: [], playwright: [] };
  const timed = async (into: number[], work: () => Promise<unknown>) => {
    const started = performance.now();
    await work();
    into.push(performance.now() - started);
  };
  for (let round = 0; round < rounds; round++) {
    await timed(times.agent, () => page.evaluate(() => window.agent!.pageController.updateTree()));
    await page.evaluate(() => window.agent!.pageController.cleanUpHighlights());
    await timed(times.playwright, () => page.locator('body').ariaSnapshot());
  }
  const elements = await page.evaluate(() => document.querySelectorAll('*').length);
  await page.evaluate(() => window.agent!.dispose());
  const agentMs = median(times.agent);
  const playwrightMs = median(times.playwright);
  return { elements, agentMs, playwrightMs, ratio: agentMs / playwrightMs };
}

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

/** A typical business page: navigation, a form, and a long table with controls in every row. */
function largePage(): string {
  const rows = Array.from(
    { length: 920 },
    (_, row) => `<tr><td><input type="checkbox" aria-label="选择第 ${row} 行"></td><td><a href="#${row}">订单 ${row}</a></td>
      <td><div><span>客户 ${row}</span></div></td><td>¥ ${row * 17}.00</td><td><button class="btn">编辑</button></td></tr>`,
  );
  return `<!doctype html><meta charset="utf-8"><style>td { padding: 4px 8px } .btn { cursor: pointer }</style>
    <nav><ul><li><a href="#">首页</a></li><li><a href="#">订单</a></li></ul></nav>
    <form><label>搜索 <input name="q"></label><select><option>全部</option><option>未付款</option></select></form>
    <table><tbody>${rows.join('')}</tbody></table>`;
}
