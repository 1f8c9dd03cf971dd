import { withBrowserAndServer } from '../browser.mjs';

export const title = 'A flow of 500 steps beside one of 20; a run of 1,000 rows beside one of 20';
const token = process.env.QIWU_DEV_TOKEN || 'development-sign-in';
const presses = 30;

/** Measures main-thread time per key press in the workflow editor and in the run dialog. */
export function measure() {
  return withBrowserAndServer(async (browser, origin) => {
    const lines = [];
    for (const [costs, size] of [
      [editorCosts, 20],
      [editorCosts, 500],
      [tableCosts, 20],
      [tableCosts, 1000],
    ]) {
      const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
      await page.addInitScript(given => {
        localStorage.setItem('qiwuhe-enterprise-auth-token', given);
        localStorage.setItem('qiwu-active-section', '"automation"');
      }, token);
      lines.push(await /** @type {Function} */ (costs)(page, origin, size));
      await page.close();
    }
    return lines;
  });
}

async function editorCosts(page, origin, count) {
  const steps = Array.from({ length: count }, (_, index) => ({
    id: `s${index}`,
    action: 'click',
    intent: `点击 ${index}`,
    locator: { text: '保存' },
  }));
  const response = await fetch(`${origin}/api/browser-agent/skill-imports`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify({ name: `${count} 步`, spec: { steps } }),
  });
  await page.goto(`${origin}/#/browser-workflow-editor?skillId=${(await response.json()).skill.id}`);
  await page.getByLabel('节点说明').click();
  const typing = await costOf(page, () => 'a');
  await page.getByRole('button', { name: '拖动步骤 1 调整' }).focus();
  const moving = await costOf(page, press => (Math.floor(press / 5) % 2 ? 'Alt+ArrowUp' : 'Alt+ArrowDown'));
  return `${count} steps: ${typing} ms for a typed key, ${moving} ms for a move`;
}

async function tableCosts(page, origin, count) {
  await page.goto(origin);
  await page.getByRole('button', { name: '执行技能「在商家后台上架商品」' }).click();
  await page.getByRole('tab', { name: '批量执行' }).click();
  await page.getByRole('button', { name: '粘贴表格' }).click();
  await page.getByPlaceholder('可口可乐').fill(Array.from({ length: count }, (_, index) => `龙井 ${index}\t${index + 1}`).join('\n'));
  const opening = await busyMs(page, async () => {
    await page.getByRole('button', { name: '生成任务表' }).click();
    await page.getByText(`${count} 行数据`).waitFor();
  });
  await page.getByLabel('第 2 行商品名称').click();
  return `${count} rows: ${opening.toFixed(0)} ms to open, ${await costOf(page, () => 'a')} ms for a typed key`;
}

/** The first round is only a warm-up. */
async function costOf(page, keyOf) {
  const round = async () => {
    for (let press = 0; press < presses; press++) {
      await page.keyboard.press(keyOf(press));
      await page.evaluate(() => new Promise(requestAnimationFrame));
    }
  };
  await round();
  return ((await busyMs(page, round)) / presses).toFixed(1);
}

async function busyMs(page, work) {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const read = async () => (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration').value * 1000;
  const before = await read();
  await work();
  const spent = (await read()) - before;
  await devtools.detach();
  return spent;
}
