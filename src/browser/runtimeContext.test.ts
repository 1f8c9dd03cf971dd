/*
 * Tests the runtime context handlers against a local server that keeps the last request and picks
 * its reply by the session in the address. Calls are made as if from a page, so both sides can be
 * checked: what the server was sent and what the page got back. The last test removes the token
 * that the others need, so it has to stay last.
 */
import type { IncomingMessage } from 'node:http';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { pageBridge } from '../../common/browser/pageBridge';
import { createTestIpc, testPage } from '../../tests/support/ipc';
import { type Site, startSite } from '../../tests/support/site';
import { handleRuntimeContext } from './runtimeContext';

let server: Site;
let seen: IncomingMessage | undefined;
let token: string | undefined = 'T';
const { ipc, askFrom } = createTestIpc();
const page = testPage('https://shop.example/app/index.html?x=1');
/**
 * A sandboxed frame has the opaque origin 'null', even though its address is that of the
 * application.
 */
const framed = { ...page, senderFrame: { ...page.senderFrame, origin: 'null', parent: {} } };
beforeAll(async () => {
  server = await startSite(request => {
    seen = request;
    if (request.url?.includes('sessionId=refused')) return { status: 403, body: '{"error":"应用已下线"}' };
    // This body isn't JSON, so no reason can be read from it and the handler's own message is
    // expected.
    if (request.url?.includes('sessionId=broken')) return { status: 500, body: '<html>' };
    return request.url?.includes('desktop-access') ? '' : '{"user":"李四"}';
  });
  ipc.admit(page.sender, 'page');
  handleRuntimeContext({ ipc, serverBase: () => server.origin, deviceToken: () => token });
});
afterAll(() => server.close());

test('a hosted application receives the identity it runs for, but never the credential', async () => {
  // The spaces are trimmed and the slash is encoded: ' 9/1 ' arrives as `9%2F1`.
  await expect(askFrom(page, pageBridge.runtimeContext, ' 9/1 ')).resolves.toEqual({ user: '李四' });
  expect(seen?.url).toBe('/api/public/code-runtime/context?sessionId=9%2F1&deploymentOrigin=https%3A%2F%2Fshop.example');
  expect(seen?.headers).toMatchObject({ authorization: 'Bearer T', 'x-qiwu-desktop-runtime': '1', accept: 'application/json' });
  // The server's reply has an empty body here, which becomes an empty record instead of a parsing
  // error.
  await expect(askFrom(page, pageBridge.runtimeAccess)).resolves.toEqual({});
});

test.each([
  ['a sandboxed frame at the address of an application', framed, 'x', '应用部署域名不合法'],
  ['a frame that has gone', { ...page, senderFrame: null }, 'x', '应用部署域名不合法'],
  ['an empty session', page, '  ', '运行会话不合法'],
  ['a session of another kind', page, { session: 'x' }, '运行会话不合法'],
  ['a page without encryption', testPage('http://shop.example/'), 'x', '应用部署域名不合法'],
  ['a refusal of the server', page, 'refused', '应用已下线'],
  ['a failure without a reason', page, 'broken', '运行上下文读取失败'],
])('%s is refused', async (_what, caller, session, reason) => {
  // Each caller must be admitted as a page first, so that the refusal comes from the handler under
  // test.
  ipc.admit(caller.sender, 'page');
  await expect(askFrom(caller, pageBridge.runtimeContext, session)).rejects.toThrow(reason);
});

test('a computer without a team has no runtime context', async () => {
  // The handler asks for the token at each request, so this takes effect without registering it
  // again.
  token = undefined;
  await expect(askFrom(page, pageBridge.runtimeAccess)).rejects.toThrow('栖梧 AI 桌面端尚未登录企业');
});
