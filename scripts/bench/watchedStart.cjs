// Runs the application in BENCH_MAIN and prints a line once its first window shows everything in BENCH_SELECTORS.
// The empty application and the product are both timed through this file.
const { app } = require('electron');

const { BENCH_MAIN, BENCH_SELECTORS, BENCH_LOADS, BENCH_TOKEN } = process.env;

app.once('browser-window-created', (_event, { webContents: page }) => {
  const call = (work, value) => page.executeJavaScript(`(${work})(${JSON.stringify(value)})`);
  let loads = 0;
  page.on('did-finish-load', async () => {
    loads += 1;
    if (loads === 1 && BENCH_TOKEN) void call(signIn, BENCH_TOKEN);
    if (loads !== Number(BENCH_LOADS)) return; // an earlier document is replaced, with whatever was typed into it
    await call(untilUsable, JSON.parse(BENCH_SELECTORS));
    console.log('The window is usable');
  });
});
require(BENCH_MAIN);

function signIn(token) {
  localStorage.setItem('qiwuhe-enterprise-auth-token', token);
}

/** Resolves when every selector has an element and the first of them has taken the keyboard focus. */
function untilUsable(selectors) {
  return new Promise(resolve => {
    const observer = new MutationObserver(check);
    function check() {
      const elements = selectors.map(selector => document.querySelector(selector));
      if (elements.includes(null)) return;
      elements[0].focus();
      if (document.activeElement !== elements[0]) return;
      observer.disconnect();
      resolve();
    }
    observer.observe(document, { subtree: true, childList: true, attributes: true });
    check();
  });
}
