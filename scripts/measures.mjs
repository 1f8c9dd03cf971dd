// Measurements shared by several benchmarks.

export const nextFrame = () => new Promise(requestAnimationFrame);
export const settled = () => new Promise(resolve => setTimeout(resolve, 400));

/** Returns a function that reads the total milliseconds that the page's main thread has worked. */
export async function mainThreadClock(page) {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.find(metric => metric.name === 'TaskDuration').value * 1000;
  };
}

/** Main-thread milliseconds per frame of wheel scrolling at this point. */
export async function scrollingCost(page, x, y) {
  const steps = 240;
  const busyMs = await mainThreadClock(page);
  await page.mouse.move(x, y);
  await page.evaluate(settled);
  const still = await busyMs();
  // Scroll down and back up, since the short table ends early.
  for (let step = 0; step < steps; step++) {
    await page.mouse.wheel(0, Math.floor(step / 30) % 2 ? -120 : 120);
    await page.evaluate(nextFrame);
  }
  return ((await busyMs()) - still) / steps;
}
