/*
 * Checks how addresses are shortened and which page reports end up in a step's trace. The trace
 * test runs two waiting steps on a local site: the first ends without page activity, the second
 * only after the page has produced its reports. Each event must therefore appear under the step
 * during which it arrived.
 */
import { session } from 'electron';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { type Site, startSite } from '../../../tests/support/site';
import { setUpRunner } from '../testing/run';
import { diagnosticUrl, type ObserveRequests } from './diagnostics';

let site: Site;
beforeAll(async () => {
  site = await startSite({ '/': '<link rel="icon" href="data:,">', '/good': '1' });
});
afterAll(() => site.close());
const setup = setUpRunner();

// `set` overwrites the first `access_token` and removes the second, so one remains. The other row
// isn't a URL and is only cut.
test.each([
  ['https://a.cn/x?access_token=1&page=2&access_token=3#part', 'https://a.cn/x?access_token=%5BREDACTED%5D&page=2'],
  ['x'.repeat(3000), 'x'.repeat(1000)],
])('an address is kept without its secrets', (address, kept) => expect(diagnosticUrl(address)).toBe(kept));

const observeRequests: ObserveRequests = ({ onCompleted, onErrorOccurred }) => {
  const { webRequest } = session.defaultSession;
  webRequest.onCompleted(request => onCompleted?.(request));
  webRequest.onErrorOccurred(request => onErrorOccurred?.(request));
  return () => {
    // Electron keeps one listener per event here, and null removes it.
    webRequest.onCompleted(null);
    webRequest.onErrorOccurred(null);
  };
};

test.each([
  ['errors', ['console error', 'network 404']],
  ['all', ['console error', 'console warning', 'network 200', 'network 404']],
  ['off', []],
])('a step records what its page reported while it ran: %s', async (technicalLogPolicy, kept) => {
  const { browser, run } = await setup.open(site.origin, { observeRequests });
  // The browser itself writes a line about the missing page.
  const busy = `console.warn('w'); Promise.all(['/good', '/gone?token=1'].map(path => fetch(path).then(answer => answer.text()))).length`;
  const hold = (id: string): BrowserSkillStep => ({
    id,
    action: 'waitFor',
    condition: { variable: id, value: '1' },
    timeoutMs: 5000,
    failurePolicy: 'continue',
  });
  const result = await run(
    [hold('quiet'), hold('loud')],
    {
      async inspectStep({ id }, { vars, diagnostics }) {
        if (id === 'quiet') vars.quiet = '1';
        if (id !== 'loud') return;
        await browser.see(busy);
        // Events arrive asynchronously, so the step is held until enough are there. With `off`
        // none are expected and the poll passes at once.
        await expect.poll(() => diagnostics.technicalEvents.length).toBeGreaterThanOrEqual(kept.length);
        vars.loud = '1';
      },
    },
    { meta: { technicalLogPolicy } },
  );
  // Sorted because console and network events may arrive in any order.
  const evidence = result.runTrace.map(({ technicalEvidence }) =>
    (technicalEvidence ?? []).map(({ type, level, statusCode }) => `${type} ${statusCode ?? level}`).sort(),
  );
  expect(evidence).toEqual([[], kept]);
  expect(JSON.stringify(result)).not.toContain('token=1');
});
