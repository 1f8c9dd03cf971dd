import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { operation } from '../../common/api/contract';
import type { UploadCredential } from '../../common/api/uploads';
import { openServer } from '../../tests/support/server';
import { accounts } from './areas';
import { jobs } from './jobs';
import type { Area } from './kit';
import { documentText, makeDocx } from './storage';
import { teamRecords } from './teamRecords';

/**
 * Sends the credential's own fields first and the file last. No content type is set by hand,
 * because fetch has to write the multipart boundary itself. The raw response is returned so that a
 * caller can also assert a refusal.
 */
async function upload(credential: UploadCredential, file: Blob, name = 'file') {
  const form = new FormData();
  for (const [field, value] of Object.entries(credential.formData)) form.append(field, value);
  form.append('file', file, name);
  return fetch(credential.uploadUrl, { method: credential.method, body: form });
}

describe('files', () => {
  test('a credential stores one file, which is served with its type and in parts', async () => {
    const { enterprise } = (await openServer()).signedIn('林晓');
    const { credential } = await enterprise.createFileUploadCredential({
      fileName: '茶单 一.txt',
      contentType: 'text/plain',
      category: 'files',
    });
    expect((await upload(credential, new Blob(['龙井 碧螺春'], { type: 'text/plain' }))).status).toBe(200);
    const stored = await fetch(credential.accessUrl);
    expect([stored.headers.get('content-type'), await stored.text()]).toEqual(['text/plain', '龙井 碧螺春']);
    // Both ends of a byte range are included, so 0-5 is six bytes. Each of these characters takes
    // three bytes in UTF-8, which gives exactly the first two.
    const part = await fetch(credential.accessUrl, { headers: { range: 'bytes=0-5' } });
    expect([part.status, await part.text()]).toEqual([206, '龙井']);
    // The first upload used up the credential, so a second one with the same fields is refused.
    expect((await upload(credential, new Blob(['again']))).status).toBe(403);
  });

  test('an uploaded page cannot run under the server’s origin, and images must be real images', async () => {
    const { enterprise } = (await openServer()).signedIn('林晓');
    const { credential } = await enterprise.createFileUploadCredential({ fileName: 'a.html', contentType: 'text/html', category: 'files' });
    await upload(credential, new Blob(['<script>1</script>'], { type: 'text/html' }));
    // The page is still served as uploaded; the sandbox policy makes the browser give it an opaque
    // origin and run no scripts.
    expect((await fetch(credential.accessUrl)).headers.get('content-security-policy')).toBe('sandbox');
    // No content type is passed, so the refusal rests on the file name and comes before anything
    // is uploaded.
    await expect(enterprise.createImageUploadCredential({ fileName: 'a.pdf', category: 'images' })).rejects.toThrow('仅支持图片上传');
  });
});

test('documents of every kind are read, and a broken one is not an error', () => {
  const book = utils.book_new();
  utils.book_append_sheet(
    book,
    utils.aoa_to_sheet([
      ['品名', '单价'],
      ['龙井', 880],
    ]),
    '报价',
  );
  // The first four have an empty type, so the extension must decide how they are read. The bytes
  // of e.txt are not valid UTF-8, yet the same text as in d.txt is expected, which needs a second
  // encoding to be tried.
  const texts = [
    { name: 'a.xlsx', type: '', content: write(book, { type: 'buffer' }) },
    { name: 'b.docx', type: '', content: makeDocx(['甲方 & 乙方', '第二段']) },
    { name: 'c.docx', type: '', content: Buffer.from('no document') },
    { name: 'c.pdf', type: '', content: Buffer.from('no document') },
    { name: 'd.txt', type: 'text/plain', content: Buffer.from('龙井') },
    { name: 'e.txt', type: 'text/plain', content: Buffer.from([0xc1, 0xfa, 0xbe, 0xae]) },
    { name: 'f.png', type: 'image/png', content: Buffer.from('x') },
  ].map(documentText);
  // Unreadable files and images give an empty string instead of throwing. Trimming keeps a
  // trailing line break from mattering.
  expect(texts.map(text => text.trim())).toEqual(['品名,单价\n龙井,880', '甲方 & 乙方\n第二段', '', '', '龙井', '龙井', '']);
});

test('the built product UI is served with its types, and nothing outside its folder', async () => {
  // The served folder is one level down, so that a file can lie right beside it and still be
  // outside.
  const folder = mkdtempSync(join(tmpdir(), 'ui-'));
  mkdirSync(join(folder, 'ui/assets'), { recursive: true });
  writeFileSync(join(folder, 'secret.txt'), 'x');
  writeFileSync(join(folder, 'ui/index.html'), '<h1>栖梧AI</h1>');
  writeFileSync(join(folder, 'ui/assets/a.js'), '1');
  const { origin } = await openServer({ ui: join(folder, 'ui') });
  const ask = async (path: string) => {
    const answer = await fetch(origin + path);
    return [answer.status, answer.headers.get('content-type')];
  };
  expect(await ask('/')).toEqual([200, 'text/html; charset=utf-8']);
  expect(await ask('/assets/a.js')).toEqual([200, 'text/javascript; charset=utf-8']);
  // The slash is encoded because fetch would resolve a plain "/../" before sending. The answer is
  // the one for an unknown route, not the file.
  expect(await ask('/..%2fsecret.txt')).toEqual([501, 'application/json; charset=utf-8']);
});

test('an operation without a route responds with 501 with its name', async () => {
  const server = await openServer({ areas: [accounts] });
  await expect(server.signedIn('林晓').enterprise.listMembers()).rejects.toMatchObject({
    answer: { status: 501, code: 'NOT_IMPLEMENTED', operation: 'team.listMembers' },
  });
  // The failed call above is what is looked up here, while login is served by the accounts area
  // and so is not listed.
  expect(server.missingOperations()).toContain('team.listMembers');
  expect(server.missingOperations()).not.toContain('auth.login');
});

interface Tea {
  id: string;
  name: string;
  version?: number;
}

const teaTable = {
  change: operation('PUT /api/tea/:id').takes<Partial<Tea>>().returns<Tea>(),
  add: operation('POST /api/tea').takes<{ name: string }>().unkeyed().returns<Tea>(),
  watch: operation('GET /api/tea/watch').takes<undefined>().streams<{ number: number }>(),
};
/**
 * The raw requests below carry no session, so every route works on this fixed team.
 */
const team = { id: 'team-qinglan' };

const teaArea: Area = kit => {
  // With versioned set, a change must name the version it was based on; a successful one raises
  // it, here from 1 to 2.
  const teas = teamRecords<Tea>(kit, 'teas', '茶叶', { versioned: true, start: () => [{ id: 'longjing', name: '龙井', version: 1 }] });
  kit.serve(teaTable, {
    change: ({ params, body }) => teas.change(team, params.id, body),
    add: async ({ body }) => teas.add(team, body),
    async *watch() {
      yield { number: 1 };
      yield { number: 2 };
    },
  });
};

/**
 * Merges the HTTP status into the JSON answer so that one assertion covers both. A status field in
 * the body itself would win, as it is spread last.
 */
const post = (url: string, method: string, body: unknown, headers = {}) =>
  fetch(url, { method, headers: { 'content-type': 'application/json', ...headers }, body: JSON.stringify(body) }).then(
    async response => ({ status: response.status, ...((await response.json()) as object) }) as Record<string, unknown>,
  );

test('an old version is refused, a repeated request works once, and events arrive one by one', async () => {
  const { origin } = await openServer({ areas: [teaArea] });
  expect(await post(`${origin}/api/tea/longjing`, 'PUT', { name: '西湖龙井', version: 1 })).toMatchObject({ version: 2 });
  // Still names version 1 although the record is now at 2. The refusal carries the current version
  // for the client.
  const late = await post(`${origin}/api/tea/longjing`, 'PUT', { name: '别的', version: 1 });
  expect(late).toMatchObject({ status: 409, code: 'VERSION_CONFLICT', error: expect.stringContaining('刷新'), currentVersion: 2 });

  // Two calls overlap and a third follows after both have ended, so the key must hold for a
  // request in progress as well as a finished one.
  const add = () => post(`${origin}/api/tea`, 'POST', { name: '碧螺春' }, { 'idempotency-key': 'k1' });
  const [one, two] = await Promise.all([add(), add()]);
  expect([one.id, two.id, (await add()).id]).toEqual([one.id, one.id, one.id]);
  // Reading the whole text ends only because the generator returns after its second event.
  expect(await (await fetch(`${origin}/api/tea/watch`)).text()).toBe('data: {"number":1}\n\ndata: {"number":2}\n\n');
});

test('jobs end by themselves, even across a restart, and fail on request', async () => {
  // Lives outside both servers, so it collects what is reported before and after the restart.
  const seen: string[] = [];
  const brewing: Area = kit =>
    jobs(kit).kind('brew', {
      title: '泡茶',
      seconds: 3600,
      failure: '水没开',
      // Skips the running state; trimming drops the space left when there is no error.
      onChange: job => void (job.status !== 'running' && seen.push(`${job.id} ${job.status} ${job.error ?? ''}`.trim())),
    });
  const data = mkdtempSync(join(tmpdir(), 'jobs-'));
  const first = await openServer({ areas: [brewing], data });
  jobs(first.kit).start('brew', 'one');
  await first.close();
  expect(seen).toEqual([]);

  // The same data folder lets the second server pick up job "one", which the first left running.
  const { kit, origin } = await openServer({ areas: [brewing], data });
  // Taken before the clock is replaced, and later than the start of "one", so its 3600 seconds
  // have passed.
  const anHourLater = Date.now() + 3_600_000;
  const clock = vi.spyOn(Date, 'now').mockReturnValue(anHourLater);
  onTestFinished(() => clock.mockRestore());
  await expect.poll(() => seen).toEqual(['one succeeded']);
  // Starts at the frozen time, so its own hour never passes and only the operator's request can
  // end it.
  const { id } = jobs(kit).start('brew', 'two');
  await fetch(`${origin}/operator/jobs/end`, { method: 'POST', headers: { origin }, body: new URLSearchParams({ id, how: 'fail' }) });
  expect(seen).toEqual(['one succeeded', 'two failed 水没开']);
});
