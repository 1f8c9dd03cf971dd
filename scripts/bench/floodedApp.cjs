// Runs the application in BENCH_MAIN, lets its engine write a lot, and prints how long the main process was blocked meanwhile.
const { app } = require('electron');

const { BENCH_MAIN, BENCH_PROJECT } = process.env;
const idleMs = 3000;

app.once('browser-window-created', (_event, { webContents: page }) => {
  const call = (work, value) => page.executeJavaScript(`(${work})(${JSON.stringify(value)})`);
  let loads = 0;
  page.on('did-finish-load', async () => {
    loads += 1;
    if (loads === 1) return call(() => localStorage.setItem('qiwuhe-enterprise-auth-token', 'development-sign-in'));
    if (loads > 2) return; // the main window reloads its page once
    await call(runTask, { cwd: BENCH_PROJECT, scene: 'answer' });
    const idle = watchBlocks();
    await new Promise(resolve => setTimeout(resolve, idleMs));
    const idleResult = idle.end();
    // The start and the end of the run are not measured.
    const [started, answered] = [call(untilProgress, ''), call(untilProgress, '完成')];
    const run = call(runTask, { cwd: BENCH_PROJECT, scene: 'noise' });
    await started;
    const flood = watchBlocks();
    await answered;
    const result = { idle: idleResult, flood: flood.end() };
    await run;
    console.log(`Longest blocks: ${JSON.stringify(result)}`);
  });
});
require(BENCH_MAIN);

function watchBlocks() {
  const startedAt = performance.now();
  let before = startedAt;
  let longestMs = 0;
  const timer = setInterval(() => {
    const now = performance.now();
    longestMs = Math.max(longestMs, now - before);
    before = now;
  }, 1);
  return {
    end() {
      clearInterval(timer);
      return { ms: performance.now() - startedAt, longestMs };
    },
  };
}

/** Resolves with the next event whose text contains this. */
function untilProgress(part) {
  return new Promise(resolve => {
    const end = window.qiwu.code.onProgress(event => {
      if (!String(event.text ?? '').includes(part)) return;
      end();
      resolve();
    });
  });
}

/** Runs one of the stand-in engine's scenes, as soon as the computer is bound. */
async function runTask({ cwd, scene }) {
  for (;;) {
    try {
      return await window.qiwu.code.runTask({ cwd, task: `zaru-scene:${scene}`, sessionId: 'bench', executionId: crypto.randomUUID() });
    } catch (error) {
      if (!String(error).includes('设备绑定')) throw error;
      await new Promise(resolve => setTimeout(resolve, 200));
    }
  }
}
