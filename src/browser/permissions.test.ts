/*
 * Checks the permission rules through the two handlers that a session is given, without a real
 * session or dialog. A fake session captures the handlers, and a mocked message box notes each
 * question and presses its first button. The tests then compare the answers with the questions
 * asked. Each test builds its rules anew, so no stored answer passes from one to another.
 */
import { dialog, type Session, type WebContents } from 'electron';
import { expect, test, vi } from 'vitest';
import { guardPermissions } from './permissions';

const page = {} as WebContents;

/** A session's rules, with a site that belongs to a hosted application and a user who allows everything. */
function guard() {
  const set: Record<string, (...given: unknown[]) => unknown> = {};
  const session = {
    setPermissionRequestHandler: (handler: never) => void (set.request = handler),
    setPermissionCheckHandler: (handler: never) => void (set.check = handler),
  } as unknown as Session;
  const questions: string[] = [];
  // The options are the last argument whether or not a window comes before them, hence `at(-1)`.
  vi.spyOn(dialog, 'showMessageBox').mockImplementation(async (...given: unknown[]) => {
    questions.push((given.at(-1) as { message: string }).message);
    return { response: 0, checkboxChecked: false };
  });
  guardPermissions(session, { applicationOf: (_page, origin) => (origin === 'https://app.example' ? 'shop' : undefined) });
  return {
    questions,
    request: (site: string, permission: string, details: object = {}) =>
      new Promise<boolean>(answer => set.request(page, permission, answer, { requestingUrl: `https://${site}.example/x`, ...details })),
    check: (site: string, permission: string) => set.check(page, permission, `https://${site}.example`, {}),
  };
}

test.each(['site', 'app'])('one allowed program opens no other: %s', async site => {
  const { request, questions } = guard();
  const open = (externalURL?: string) => request(site, 'openExternal', { externalURL });
  expect(await open('mailto:a@b.c')).toBe(true);
  const dangerous = ['search-ms:query=x&crumb=location:\\\\evil\\share', 'MS-MSDT:/id x', 'file:///x.exe', 'smb://evil/x', 'javascript:1'];
  // The answer for mailto: is stored under that scheme alone. These links yield no capability, so
  // they are denied without a question.
  for (const link of [...dangerous, '', undefined]) expect(await open(link)).toBe(false);
  // The scheme is lower-cased before the lookup, so this reuses the answer for mailto:, while
  // zoommtg: needs a question of its own.
  expect(await open('MAILTO:d@e.f')).toBe(true);
  expect(await open('zoommtg://join')).toBe(true);
  expect(questions).toEqual(['允许此网页打开 mailto: 链接？', '允许此网页打开 zoommtg: 链接？']);
});

test('a hosted application may use camera and microphone; for the rest it is a site like any other', async () => {
  const { request, check, questions } = guard();
  expect(await request('app', 'media', { mediaTypes: ['video', 'audio'] })).toBe(true);
  expect(questions).toEqual([]);
  const others = ['clipboard-read', 'geolocation', 'midi', 'local-fonts', 'idle-detection', 'display-capture'];
  // A check reads only stored answers and nothing has been asked yet, so `media` passes solely
  // because the site belongs to an application.
  expect(['media', ...others].filter(permission => check('app', permission))).toEqual(['media']);
  // Only the first two have a question that the user can allow.
  expect(await Promise.all(others.map(permission => request('app', permission)))).toEqual([true, true, false, false, false, false]);
  expect(questions).toEqual(['允许此网页读取剪贴板？', '允许此网页获取你的位置？']);
});
