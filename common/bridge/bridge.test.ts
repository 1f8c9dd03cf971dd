/*
 * Checks the bridge table and the API built from it. The table is flattened once into pairs of
 * dotted name and method, which the first two tests compare with the channels. The others call the
 * API through a recording transport or the fake bridge and look at the messages, callbacks and
 * responses that result.
 */
import { expect, test, vi } from 'vitest';
import { type AnyMethod, type BridgeTable, createBridgeApi, isMethod } from './contract';
import { fakeBridge } from './fake';
import { qiwuBridge } from './index';

/**
 * Recurses into nested tables and extends the path, so `runTask` inside `code` is listed as
 * "code.runTask".
 */
function methodsOf(table: BridgeTable, path = ''): [name: string, method: AnyMethod][] {
  return Object.entries(table).flatMap(([name, entry]) =>
    isMethod(entry) ? [[path + name, entry] as [string, AnyMethod]] : methodsOf(entry, `${path}${name}.`),
  );
}
const methods = methodsOf(qiwuBridge);
const words = (name: string) => name.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`);

test('each method has a channel of its own', () => {
  // The kind belongs to the key because a call and an event may share a channel, as
  // `browser:workflowEditorSaved` does.
  const channels = methods.map(([, method]) => `${method.kind} ${method.channel}`);
  expect(new Set(channels).size).toBe(channels.length);
});

test('channels are derived from the method names, except for the known exceptions', () => {
  const byRule = (name: string, method: AnyMethod) => {
    const [group, member] = name.includes('.') ? name.split('.') : ['', name];
    if (method.kind === 'listen') {
      // Drops "on" and lowers the next letter: `onTabs` gives "tabs", and `onWindowFocus` gives
      // "windowFocus", which `words` turns into "window-focus".
      const rest = member.slice(2, 3).toLowerCase() + member.slice(3);
      return group === 'browser' ? `browser:${rest}` : words(rest);
    }
    return group === 'skills' ? `skills:${words(member)}` : group === 'browser' ? `browser:${member}` : member;
  };
  // Methods in the `code` group are left out, since their channels are written by hand and follow
  // no rule checked here.
  const exceptions = methods
    .filter(([name, method]) => !name.startsWith('code.') && method.channel !== byRule(name, method))
    .map(([name, method]) => [name, method.channel]);
  // The list is exact: a new method outside `code` whose channel departs from the rule fails the
  // test until it is added.
  expect(Object.fromEntries(exceptions)).toEqual({
    openInAppBrowser: 'external-link-window:open',
    log: 'renderer-log',
    setUnsavedEdits: 'unsaved-edits',
    onCodeProjectEvent: 'code:project-event',
    'browser.notifyWorkflowEditorSaved': 'browser:workflowEditorSaved',
    'browser.recordStop': 'browser:recordStopUi',
    'browser.recordCancel': 'browser:recordCancelUi',
  });
});

test('arguments are packed as the handlers expect them', () => {
  const sent: unknown[][] = [];
  const { code, browser, ...qiwu } = createBridgeApi(qiwuBridge, {
    invoke: async (...message) => void sent.push(message),
    send: (...message) => void sent.push(message),
    listen: () => () => {},
  });
  code.acknowledgeTask('s', 'e');
  code.resizeCanvasTerminal('t', 80, 24);
  browser.openNavView('n');
  browser.openNavView('n', { url: 'https://a/', deferAttach: true });
  browser.setViewOwner(null, 'nav:n');
  browser.runSkillInWindow('{}');
  browser.runSkillInWindow('{}', { skillId: 'k', canManageSkill: true });
  browser.getState();
  qiwu.log({ toString: () => 'text' });
  // `toEqual` ignores properties that are undefined, so the unset `isScheduled` of the second
  // skill run needs no mention.
  expect(sent).toEqual([
    ['code:ack-task', { sessionId: 's', executionId: 'e' }],
    ['code:canvas-resize-terminal', { terminalId: 't', columns: 80, rows: 24 }],
    ['browser:openNavView', { navId: 'n' }],
    ['browser:openNavView', { navId: 'n', url: 'https://a/', deferAttach: true }],
    ['browser:setViewOwner', null, 'nav:n'],
    ['browser:runSkillInWindow', { specJson: '{}' }],
    ['browser:runSkillInWindow', { specJson: '{}', skillId: 'k', canManageSkill: true }],
    ['browser:getState'],
    ['renderer-log', 'info', 'text'],
  ]);
});

test('a remover removes only its own callback, and some listeners are permanent', () => {
  const { qiwu, push } = fakeBridge();
  const [first, second, status, focus] = [vi.fn(), vi.fn(), vi.fn(), vi.fn()];
  const remove = qiwu.browser.onTabs(first);
  qiwu.browser.onTabs(second);
  // No remover is returned, which marks this listener as permanent.
  expect(qiwu.onStatus(status)).toBeUndefined();
  qiwu.onWindowFocus(focus);
  remove();
  push(qiwuBridge.browser.onTabs, { activeId: null, tabs: [], zoomFactor: 1 });
  // The event carries no payload here, yet the callback is expected to receive `false`.
  push(qiwuBridge.onWindowFocus, undefined);
  expect([first, second, focus].map(callback => callback.mock.calls)).toEqual([
    [],
    [[{ activeId: null, tabs: [], zoomFactor: 1 }]],
    [[false]],
  ]);
});

test('a fake bridge returns the given responses and rejects other calls', async () => {
  const { qiwu, calls } = fakeBridge({ resolveServerUrl: url => `http://server${url}` });
  await expect(qiwu.resolveServerUrl('/a')).resolves.toBe('http://server/a');
  await expect(qiwu.getStatus()).rejects.toThrow('getStatus');
  // The rejected call is recorded too.
  expect(calls).toEqual([['resolveServerUrl', '/a'], ['getStatus']]);
});
