/*
 * Checks the canvas's rules on hand-built data: which requests a page may make, which page a
 * screenshot is taken of, what is redacted, how a failure is classified, and how log entries are
 * cleaned and capped. Small factories build partial services and contexts and cast them to the
 * full types. A rule that starts to read another field therefore gets undefined here instead of a
 * type error.
 */
import { expect, test } from 'vitest';
import { type CanvasContext, createCanvasContext } from './canvasContext';
import { appendEntry, createLogEntry } from './canvasLog';
import { resolvePreviewCaptureTarget } from './captureTarget';
import { describePreview, redact } from './diagnostics';
import type { PreviewService } from './previewServices';
import { isAllowedRequest } from './requestPolicy';
import { canvasStatusDocument } from './statusPage';

const service = (values: Partial<PreviewService> = {}) =>
  ({ id: 'web', label: '用户端', url: 'http://127.0.0.1:5301/', error: '', previewable: true, ...values }) as PreviewService;

test.each([
  ['http://127.0.0.1:5301/orders', true],
  ['ws://127.0.0.1:5301/?token=hot', true],
  ['wss://127.0.0.1:5301/', false],
  ['ws://127.0.0.1:5302/', false],
  ['http://localhost:5301/', false],
  ['https://server.test/api/code-runtime/development/invoke', true],
  ['https://server.test/api/code-runtime/../me', false],
  ['https://server.test/api/me', false],
  ['https://elsewhere.test/api/code-runtime/', false],
  ['data:text/html,x', true],
  ['http://[', false],
])('a page of the application may ask for %s: %s', (url, allowed) => {
  // The second service has no address. An empty URL in the list must neither match a request nor
  // make the check throw.
  const services = [service(), service({ id: 'down', url: '' })];
  expect(isAllowedRequest({ codeMode: 'standard', services }, url, 'https://server.test')).toBe(allowed);
  expect(isAllowedRequest({ codeMode: 'full', services }, url, 'https://server.test')).toBe(true);
});

const pageAt = (url: string) => ({ getURL: () => url, isDestroyed: () => false });
/**
 * Tab ids are the positions of the URLs, so the active tab '0' is the one with the first URL.
 */
const context = (projectCwd: string, ...urls: string[]) =>
  ({
    ...{ projectCwd, activeTabId: '0' },
    tabs: urls.map((url, index) => ({ id: String(index), view: { webContents: pageAt(url) } })),
  }) as unknown as CanvasContext;
const shop = 'http://127.0.0.1:5301';
const contexts = [
  context('/shop', `${shop}/dashboard`, `${shop}/customers`, 'data:text/html,'),
  context('/other', 'http://127.0.0.1:5173/'),
];
// With no address and no path, the active tab's page is taken. '/customers' is open in the second
// tab and is reused, while '/reports' is open in none and gets an address without a page. Port
// 5173 belongs to the other project, so '/shop' gets no target for it.
test.each([
  ['', '', `${shop}/dashboard reused`],
  ['', '/customers', `${shop}/customers reused`],
  ['', '/reports', `${shop}/reports`],
  ['http://127.0.0.1:5173/', '', undefined],
])('a picture of %j %j is taken of %s', (url, path, expected) => {
  const target = resolvePreviewCaptureTarget(contexts, '/shop', url, path);
  expect(target && target.url + (target.reusePage ? ' reused' : '')).toBe(expected);
});
test('a screenshot path cannot leave the application’s origin', () => {
  expect(resolvePreviewCaptureTarget(contexts, '/deleted', '', '')).toBeUndefined();
  // The path starts with a slash, but a URL parser reads '//elsewhere.test/x' as another host.
  expect(() => resolvePreviewCaptureTarget(contexts, '/shop', '', '//elsewhere.test/x')).toThrow('截图路径不能切换应用来源');
});

test('the model sees neither credentials nor the engine’s name', () => {
  // The last word differs from a key only by its ending and must survive, so the pattern cannot
  // simply match the prefix 'qiwu_key'.
  const text = `zaru 出错 secret-1 Authorization: bearer abc.def NEXT_PUBLIC_QIWU_CODE_DEV_TOKEN = x1 qiwu_key_A-b1 qiwu_keys`;
  expect(redact(text, 'secret-1')).toBe(
    'AI 编程引擎 出错 [已托管开发凭证] Authorization: Bearer [已托管] NEXT_PUBLIC_QIWU_CODE_DEV_TOKEN = [已托管] [已脱敏凭证] qiwu_keys',
  );
});

const login = { federatedLogin: { status: 'administrator_action_required' } } as const;
const failed = { error: '启动失败' };
// The first row has a login problem, a startup error and a failed request at once, and the second
// has the last two. Together they fix the order of precedence. The last two rows differ only in
// the entry's source.
test.each([
  ['a missing key outranks a failed start', [service({ ...login, ...failed })], 'api', 'federated_login', false],
  ['a failed start', [service(failed)], 'api', 'service_startup', true],
  ['a failing request of the application', [service()], 'api', 'application_request', true],
  ['another failed request', [service()], 'network', null, false],
])('%s is reported as its stage', (_case, services, source, failedStage, projectCodeRelated) => {
  // The status goes in as text and is expected back as the number 404.
  const entry = createLogEntry(() => '1', { level: 'warning', source, message: 'GET 404', status: '404' }, '')!;
  const seen = describePreview({ ...createCanvasContext('x'), services, logs: [entry] });
  expect(seen).toMatchObject({ failedStage, projectCodeRelated, errors: [{ status: 404 }] });
});

test('log entries are clean, short and bounded', () => {
  let number = 0;
  const entry = (message: string, more = {}) => createLogEntry(() => String(++number), { message, ...more }, 'secret-1');
  expect(entry('\x1b[32m \x1b[0m \x1b]0;title\x07')).toBeUndefined();
  // One entry covers several repairs: a lone carriage return becomes a line break, an unknown
  // level becomes 'info', the URL loses its credentials, query and fragment, and a status that is
  // no number is dropped.
  const found = entry('\x1b]0;title\x07a\rb secret-1', { level: 'loud', url: 'https://u:p@x.test/a?token=1#b', status: 'none' });
  expect(found).toMatchObject({ id: '1', level: 'info', source: 'browser', message: 'a\nb [已托管开发凭证]', url: 'https://x.test/a' });
  expect(found).not.toHaveProperty('status');
  // The blank entry above used no id and the next one took 1, so these 501 entries have ids 2 to
  // 502. The cap of 500 drops the oldest, which leaves id 3 in front.
  const logs = Array.from({ length: 501 }, () => entry('x'.repeat(7000))!).reduce(appendEntry, []);
  expect([logs.length, logs[0].id, logs[0].message.length]).toEqual([500, '3', 6000]);
  expect(canvasStatusDocument('<b>', '"&')).toContain('<h1>&lt;b&gt;</h1><p>&quot;&amp;</p>');
});
