// What several benches measure in a page.

export const nextFrame = () => new Promise(requestAnimationFrame);
export const settled = () => new Promise(resolve => setTimeout(resolve, 400));

/** Gives a function that tells how many milliseconds the page's main thread has worked so far. */
export async function mainThreadClock(page) {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.find(metric => metric.name === 'TaskDuration').value * 1000;
  };
}

/** The main thread's milliseconds for a frame of scrolling by the wheel at this point. */
export async function scrollingCost(page, x, y) {
  const steps = 240;
  const busyMs = await mainThreadClock(page);
  await page.mouse.move(x, y);
  await page.evaluate(settled);
  const still = await busyMs();
  // There and back, since the short table ends early.
  for (let step = 0; step < steps; step++) {
    await page.mouse.wheel(0, Math.floor(step / 30) % 2 ? -120 : 120);
    await page.evaluate(nextFrame);
  }
  return ((await busyMs()) - still) / steps;
}
