/*
 * Fills two sessions with messages through the HTTP API, opens both in a browser page whose
 * desktop bridge is a fake, and times a session switch and then the delay of keys typed during a
 * flood of progress events. Functions given to `page.evaluate` or `addInitScript` run inside the
 * page and share state only through `window`, as `pushProgress` and `keyMs` do. Both sessions have
 * to be visited before requests are blocked, and the flood has to start before the typing.
 */
import { withBrowserAndServer } from '../browser.mjs';
import { load } from '../typescript.mjs';

export const title = 'The code workspace: switching sessions, and typing while a run reports 200 events a second';
const token = 'development-sign-in';
const project = '/api/enterprise/code/projects/tea-orders';

export function measure() {
  return withBrowserAndServer(async (browser, origin) => {
    const post = async (path, body) => {
      const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
      return (await fetch(origin + project + path, { method: 'POST', headers, body: JSON.stringify(body) })).json();
    };
    // After the loop this holds the id of 会话乙, the session that is open again when the flood
    // starts.
    let sessionId = '';
    for (const title of ['会话甲', '会话乙']) {
      sessionId = (await post('/sessions', { title })).session.id;
      // Twenty turns of two roles make 40 messages. Each request is awaited, so they arrive in
      // order and turn 20 is the last.
      for (let turn = 1; turn <= 20; turn++)
        for (const role of ['user', 'assistant'])
          await post(`/sessions/${sessionId}/messages`, { role, content: `${title}的第 ${turn} 轮。` });
    }
    const { qiwuBridge } = await load('common/bridge/index.ts');
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    // Functions can't be passed into the page, so only the method names go in, and the fakes are
    // made there before the page's own scripts run.
    await page.addInitScript(installBridge, { token, methods: Object.keys(qiwuBridge) });
    await page.goto(origin);
    await page.getByRole('navigation', { name: '主导航' }).getByText('AI编程').click();
    await page.getByRole('group', { name: '茶叶订货' }).getByRole('button', { name: '展开会话' }).click();
    for (const title of ['会话甲', '会话乙']) {
      await page.getByTitle(title, { exact: true }).click();
      await page.getByText(`${title}的第 20 轮`).first().waitFor();
    }

    // The handler neither fulfils nor aborts, so requests stay pending and a switch must show what
    // the page already holds.
    await page.route('**/api/enterprise/code/**', () => {}); // from now on no request is answered
    const switchMs = await page.evaluate(switchTo, '会话甲');
    await page.evaluate(switchTo, '会话乙');
    await page.evaluate(floodAndWatchKeys, sessionId);
    await page.getByRole('textbox').pressSequentially('the quick brown fox jumps over the lazy dog '.repeat(3), { delay: 40 });
    const keys = (await page.evaluate(() => Reflect.get(window, 'keyMs'))).sort((one, other) => one - other);
    // The 132 typed characters give indexes 0 to 131 if each yields one sample: a share of 0.95
    // then reads index 124, and 0.5 reads index 65.
    const at = share => keys[Math.floor((keys.length - 1) * share)].toFixed(1);
    return [
      `a recent session of 40 messages, with no request answered: ${switchMs.toFixed(0)} ms`,
      `from a key until the page has taken it and is ready to draw: median ${at(0.5)} ms, 95% within ${at(0.95)} ms`,
    ];
  });
}

/** A fake bridge that never responds, but lets the benchmark push progress events. */
function installBridge({ token, methods }) {
  localStorage.setItem('qiwuhe-enterprise-auth-token', token);
  // Names starting with `on` are taken for subscriptions and return an unsubscribing function;
  // other calls stay pending forever.
  const silent = name => (name.startsWith('on') ? () => () => {} : () => new Promise(() => {}));
  // A proxy can be asked for symbols too, hence the conversion before `startsWith`.
  const group = own => new Proxy(own, { get: (known, name) => known[name] ?? silent(String(name)) });
  function onProgress(listener) {
    Reflect.set(window, 'pushProgress', listener);
    return () => {};
  }
  const code = group({ getTaskState: async () => null, onProgress });
  const topLevel = Object.fromEntries(methods.map(name => [name, silent(name)]));
  Reflect.set(window, 'qiwu', { ...topLevel, conversationCacheRead: async () => null, code, browser: group({}), skills: group({}) });
}

async function switchTo(title) {
  const start = performance.now();
  /** @type {HTMLElement} */ (document.querySelector(`[title="${title}"]`)).click();
  // Waits for at least one frame, then checks once per frame until the last turn's text is there.
  do await new Promise(requestAnimationFrame);
  while (!document.body.textContent.includes(`${title}的第 20 轮`));
  return performance.now() - start;
}

function floodAndWatchKeys(sessionId) {
  const start = performance.now();
  let revision = 0;
  setInterval(() => {
    // Catches up when the timer runs late: at 52 ms with `revision` at 4, events 5 to 11 are sent
    // at once.
    while (revision < (performance.now() - start) / 5) {
      // Every 40th event ends a paragraph, so the text grows by paragraphs as well as within one.
      const message = ++revision % 40 ? '正在修改' : '。\n\n';
      Reflect.get(window, 'pushProgress')({ executionId: 'bench', sessionId, revision, stream: 'text', message });
    }
  }, 5);
  const keyMs = [];
  let pressedAt = 0;
  Reflect.set(window, 'keyMs', keyMs);
  addEventListener('keydown', event => {
    pressedAt = event.timeStamp;
  });
  // The event bubbles to `window` after the elements below it, so the work their listeners did is
  // part of the sample.
  addEventListener('input', () => queueMicrotask(() => keyMs.push(performance.now() - pressedAt)));
}
