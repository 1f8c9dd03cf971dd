/*
 * Checks which pages may ask or send over the message channel, what happens to addresses that an
 * application page tries to go to, and which windows a push reaches. Each test starts with a fresh
 * channel, admits test pages to it, then acts as a page through `askFrom`, `sendFrom` or an
 * emitted Electron event, and reads what the mocks received.
 */
import { expect, test, vi } from 'vitest';
import { qiwuBridge } from '../common/bridge/index';
import { createTestIpc, ownPage, testPage } from '../tests/support/ipc';

test('messages are accepted only from the application’s own pages at their own address', async () => {
  const { ipc, askFrom, sendFrom } = createTestIpc();
  const listener = vi.fn();
  ipc.handle(qiwuBridge.resolveServerUrl, url => `answer to ${url}`);
  ipc.handle(qiwuBridge.code.getCanvasState, () => 'state' as never);
  ipc.listen(qiwuBridge.trayResize, listener);
  // The query and the hash must not count: `main` is admitted for the bare `ownPage` and still
  // gets its answer.
  const [main, tray, stranger, browsed] = [
    testPage(`${ownPage}?a=1#/settings`),
    testPage(`${ownPage}#tray`),
    testPage(),
    testPage('https://site/'),
  ];
  ipc.admit(main.sender, 'main', [ownPage]);
  ipc.admit(tray.sender, 'tray', [ownPage]);
  ipc.admit(browsed.sender, 'page');

  await expect(askFrom(main, qiwuBridge.resolveServerUrl, '/a')).resolves.toBe('answer to /a');
  // The copies keep the admitted `sender`, so only the frame can get them refused: a longer
  // address that begins like the own one, a parent frame, or no frame.
  const elsewhere = { ...main, senderFrame: { url: `${ownPage}.evil`, parent: null } };
  const framed = { ...main, senderFrame: { url: ownPage, parent: {} } };
  const gone = { ...main, senderFrame: null };
  for (const caller of [stranger, browsed, elsewhere, framed, gone])
    await expect(askFrom(caller, qiwuBridge.resolveServerUrl, '/a')).rejects.toThrow('此页面不能使用该功能');
  // `main` is at home here and fails by its kind alone, which is why the message names the canvas
  // window.
  await expect(askFrom(main, qiwuBridge.code.getCanvasState)).rejects.toThrow('该操作只能在 AI编程预览窗口中执行');

  sendFrom(main, qiwuBridge.trayResize, 300);
  sendFrom(tray, qiwuBridge.trayResize, 400);
  expect(listener.mock.calls).toEqual([[400]]);
});

test('an application page cannot navigate away; links open elsewhere', () => {
  const { main, openLink, openMail } = createTestIpc();
  const refused = ['https://site/x', 'file:///dropped.html', `${ownPage}#/chat`].map(url => {
    const event = { url, preventDefault: vi.fn() };
    main.sender.emit('will-navigate', event);
    return event.preventDefault.mock.calls.length > 0;
  });
  expect(refused).toEqual([true, true, false]);
  const open = main.sender.setWindowOpenHandler.mock.calls[0][0];
  const opened = ['http://site/y', 'about:blank', 'blob:null/1', '', 'file:///downloads/steal.html', 'mailto:a@b.c', 'ms-msdt:/id'];
  // The refused `file:` and `ms-msdt:` addresses reach neither opener.
  expect(opened.filter(url => open({ url }).action === 'allow')).toEqual(['about:blank', 'blob:null/1', '']);
  expect(openLink.mock.calls).toEqual([['https://site/x'], ['http://site/y']]);
  expect(openMail.mock.calls).toEqual([['mailto:a@b.c']]);

  const frame = { url: 'file:///downloads/steal.html', isMainFrame: false, preventDefault: vi.fn() };
  main.sender.emit('will-frame-navigate', frame);
  // With a `blob:` address the popup doesn't count as empty, so nothing tries to close this window
  // object, which has no `close`.
  const popup = Object.assign(testPage().sender, { getURL: () => 'blob:null/1' });
  main.sender.emit('did-create-window', { webContents: popup });
  const navigation = { url: frame.url, preventDefault: vi.fn() };
  popup.emit('will-navigate', navigation);
  expect([frame, navigation].map(({ preventDefault }) => preventDefault.mock.calls.length)).toEqual([1, 1]);
});

test('a push reaches every open window of its kind', () => {
  const { ipc, main } = createTestIpc();
  const [canvas, closed] = [testPage(), testPage()];
  ipc.admit(canvas.sender, 'canvas', [ownPage]);
  ipc.admit(closed.sender, 'main', [ownPage]);
  // `closed` has the same kind as `main`; only this event takes it off the list of admitted pages.
  closed.sender.emit('destroyed');
  ipc.push('main', qiwuBridge.onTrayNavigate, 'library');
  expect([main, canvas, closed].map(each => each.sender.send.mock.calls)).toEqual([[['tray-navigate', 'library']], [], []]);
});
