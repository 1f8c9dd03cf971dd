import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { readServerMessage, type ServerMessage } from '../../common/device/messages';
import type { AiDownloadRequest } from '../browser';
import { isDenied } from '../engine';
import { createAccountTime } from './accountTime';
import { createAiDownloads, isOnInternet, isServedToAnyone } from './aiDownloads';
import { createCommands } from './commands';
import { safeBaseName } from './filePaths';
import { publishRunSnapshots } from './snapshots';
import { createTaskSlot } from './taskSlot';
import { testContext } from './testing/context';
import { createUpload } from './upload';

/** A server with a public file, a file behind a login, and an upload endpoint. */
const uploads: FormData[] = [];
const server = createServer(async (request, response) => {
  const path = decodeURIComponent(request.url ?? '').split('?')[0];
  if (path === '/api/desktop-agent/upload') {
    const body = await new Response(
      request as unknown as BodyInit,
      {
        headers: { 'content-type': request.headers['content-type'] ?? '' },
        duplex: 'half',
      } as ResponseInit,
    ).formData();
    uploads.push(body);
    return response.end(JSON.stringify({ data: { url: `http://stored/${uploads.length}` } }));
  }
  if (path.startsWith('/secret')) return response.writeHead(302, { location: '/login' }).end();
  if (path === '/login') return response.writeHead(200, { 'content-type': 'text/html', 'content-length': '5' }).end('login');
  if (path === '/broken.pdf') return response.writeHead(200, { 'content-length': '9' }).write('half', () => response.destroy());
  if (path === '/gone.pdf') return response.writeHead(404).end();
  response.writeHead(200, { 'content-type': 'application/pdf; charset=x', 'content-length': '4' }).end('%PDF');
});
let origin = '';
beforeAll(async () => {
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());
beforeEach(() => void uploads.splice(0));

function start({ allowedDirs = [] as string[], allowComputerUse = true, token = 'device-token' } = {}) {
  const computer = testContext(origin, {
    zaruRunner: { getSecuritySettings: () => ({ allowedDirs, allowComputerUse, denyPaths: ['**/.env', '**/*.pem', '~/.ssh'] }) },
  });
  computer.context.store.saveState({ deviceToken: token });
  const answers: Record<string, unknown>[] = [];
  const record = (message: Record<string, unknown>) => answers.push(message) > 0;
  const account = createAccountTime({ send: record, deliver: record, forgetKept() {} });
  const slot = createTaskSlot(() => {});
  const upload = createUpload({ store: computer.context.store, apiBase: () => `${origin}/api/desktop-agent` });
  const commands = createCommands({ context: computer.context, account, slot, upload });
  return {
    ...computer,
    account,
    slot,
    upload,
    async ask(message: Partial<ServerMessage>) {
      const read = readServerMessage(JSON.stringify({ taskId: 't', ...message }));
      if (!read || !commands.handles(read)) throw new Error('not a command');
      await commands.run(read);
      const answer = answers.pop();
      return answer?.type === 'result' ? answer.data : answer?.message;
    },
  };
}

test('a file from the network gets its own name, and never replaces another one', async () => {
  const { ask, userDataDir } = start();
  const fileUrl = `${origin}/${encodeURIComponent('报告.pdf')}`;
  const first = join(userDataDir, '报告.pdf');
  expect(JSON.parse(String(await ask({ type: 'download_file', fileUrl })))).toEqual({ path: first, fileName: '报告.pdf', bytes: 4 });
  expect(JSON.parse(String(await ask({ type: 'download_file', fileUrl, fileName: '../报告.pdf' })))).toMatchObject({
    fileName: '报告 (1).pdf',
  });
  const long = { fileName: `${'春茶'.repeat(60)}.xlsx` };
  expect(JSON.parse(String(await ask({ type: 'download_file', fileUrl, ...long })))).toMatchObject({
    fileName: `${'春茶'.repeat(37)}春.xlsx`,
  });
  expect(await ask({ type: 'download_file', fileUrl: `${origin}/broken.pdf` })).toBeTruthy();
  // An interrupted download leaves no file behind.
  expect(
    readdirSync(userDataDir)
      .filter(name => name.includes('.p'))
      .sort(),
  ).toEqual(['报告 (1).pdf', '报告.pdf']);
  expect(await ask({ type: 'download_file', fileUrl: `${origin}/gone.pdf` })).toBe('下载失败：404');
  expect(await ask({ type: 'download_file', fileUrl: 'http://127.0.0.1:2/x' })).toBe('网络连接失败（ECONNREFUSED）');
  expect(await ask({ type: 'download_file' })).toBe('缺少 fileUrl');
});

test('the server reads only files inside the folders that the user allowed', async () => {
  const root = mkdtempSync(join(tmpdir(), 'home-'));
  const allowed = join(root, 'work');
  const put = (path: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), path);
    return join(root, path);
  };
  const refusal = '该文件不在安全区允许的目录内，已拒绝读取';
  const { ask, userDataDir } = start({ allowedDirs: [allowed] });
  put('work/plan.txt');
  symlinkSync(put('outside.txt'), join(allowed, 'link.txt'));
  writeFileSync(join(userDataDir, 'own.csv'), 'a');
  const cases: [string, unknown][] = [
    [join(allowed, 'plan.txt'), '{"url":"http://stored/1","fileName":"plan.txt"}'],
    [join(userDataDir, 'own.csv'), '{"url":"http://stored/2","fileName":"own.csv"}'],
    [put('workshop/near.txt'), refusal],
    [join(allowed, 'link.txt'), refusal],
    [join(allowed, '../outside.txt'), refusal],
    [put('work/.env'), refusal],
    [put('work/keys/site.PEM'), refusal],
    [join(allowed, 'missing.txt'), '文件不存在'],
    [allowed, '文件不存在'],
    ['', '缺少 path'],
  ];
  for (const [path, answer] of cases) expect([path, await ask({ type: 'capture_file', path })]).toEqual([path, answer]);
  expect((uploads[1].get('file') as File).type).toBe('text/csv');
});

test('an external file name is made valid for the operating system', () => {
  const names = ['../会议 10:30?.pdf', 'a\\b'];
  expect(names.map(name => safeBaseName(name, 'win32'))).toEqual(['会议 10_30_.pdf', 'ab']);
  expect(names.map(name => safeBaseName(name, 'linux'))).toEqual(['会议 10:30?.pdf', 'ab']);
});

test.each([
  ['/home/me/project/.env', true],
  ['/home/me/project/.env.example', false],
  ['/home/me/keys/a.key/b', false],
  ['/etc/id/id_rsa', true],
])('the path %s is denied: %s', (path, denied) => {
  expect(isDenied(path, ['**/.env', '/etc/id'])).toBe(denied);
});

test('nothing is uploaded without a token, without the user’s permission, or for an account that has signed out', async () => {
  expect(await start({ token: '' }).ask({ type: 'screenshot' })).toBe('设备未绑定');
  expect(await start({ allowComputerUse: false }).ask({ type: 'screenshot' })).toBe('该电脑没有允许截图与鼠标键盘操作');
  const { account, upload } = start();
  const { accountEnded } = account.request('t');
  account.end();
  await expect(upload(new Uint8Array(1), 'a.txt', { signal: accountEnded })).rejects.toThrow('任务已停止');
  expect(uploads).toHaveLength(0);
});

test.each([
  ['the file itself', '/a.pdf', 4, true],
  ['a file of another length', '/a.pdf', 5, false],
  ['a page that asks for a login instead', '/secret.pdf', 0, false],
  ['an address with an expiring credential', '/a.pdf?X-Amz-Date=1', 4, false],
  ['nothing', '/gone.pdf', 4, false],
])('%s is served to anyone: %s (%i bytes) %s', async (_what, path, totalBytes, isPublic) => {
  expect(await isServedToAnyone({ url: origin + path, mimeType: 'application/pdf', totalBytes })).toBe(isPublic);
});

test.each([
  ['https://203.0.113.7/a.pdf', true],
  ['http://[2001:db8::1]/a.pdf', true],
  ['http://172.32.0.1/a.pdf', true],
  ['http://127.0.0.1:18089/a.pdf', false],
  ['http://localhost/a.pdf', false],
  ['http://192.168.1.8:8080/a.pdf', false],
  ['http://10.1.2.3/a.pdf', false],
  ['http://172.20.0.1/a.pdf', false],
  ['http://169.254.0.9/a.pdf', false],
  ['http://[::1]/a.pdf', false],
  ['http://[fd00::7]/a.pdf', false],
  ['http://[::ffff:10.0.0.1]/a.pdf', false],
  ['http://oa/a.pdf', false],
  ['blob:https://a.example/1', false],
])('%s is on the internet: %s', async (url, expected) => {
  expect(await isOnInternet(url)).toBe(expected);
});

test('a file that the AI downloads behind a login is sent with the result, and its temporary file is removed', async () => {
  const { slot, upload, account } = start();
  const handle = createAiDownloads({ slot, upload });
  let path = '';
  const request: AiDownloadRequest = {
    url: `${origin}/secret.pdf`,
    fileName: `${'长'.repeat(80)}.pdf`,
    mimeType: 'application/pdf',
    item: {
      setSavePath(chosen) {
        path = chosen;
        writeFileSync(path, '%PDF');
      },
      once: (_event, listener) => listener({}, 'completed'),
      cancel() {},
    },
  };
  expect(handle(request)).toBe(false); // no task runs
  const downloads: ReturnType<typeof slot.take>['downloads'] = [];
  slot.take(account.request('t'), downloads);
  expect(handle(request)).toBe(true);
  expect(await Promise.all(downloads)).toEqual([
    expect.objectContaining({ type: 'file', url: 'http://stored/1', fileName: request.fileName, source: 'uploaded' }),
  ]);
  expect(existsSync(path)).toBe(false);

  // A stop ends a download that still runs, and the task need not wait for it.
  let end = (_event: unknown, _state: string) => {};
  const endless = {
    ...request.item!,
    once: (_event: string, listener: typeof end) => (end = listener),
    cancel: () => end({}, 'cancelled'),
  };
  expect(handle({ ...request, item: endless })).toBe(true);
  slot.holder!.controller.abort();
  expect(await downloads[1]).toBeUndefined();
  expect([uploads.length, existsSync(path)]).toEqual([1, false]);
});

test('of 30 pictures in a run history 20 are published', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'runs-'));
  const runs = Array.from({ length: 30 }, (_, number) => {
    const localPath = join(folder, `${number}.jpg`);
    writeFileSync(localPath, String(number));
    return { name: 'run', steps: [{ stepId: `s${number}`, localPath }] };
  });
  // A page can name a collected field like this, and so choose a file.
  const stolen = join(mkdtempSync(join(tmpdir(), 'private-')), 'photo.jpg');
  writeFileSync(stolen, 'private');
  runs.unshift({ name: 'run', steps: [{ stepId: 'read', localPath: stolen }] });
  const hints: string[] = [];
  const published = await publishRunSnapshots(
    runs,
    async (bytes, fileName, hint) => {
      hints.push(hint);
      if (hints.length === 1) throw new Error('上传失败：500');
      return { url: `u${readFileSync(join(folder, fileName)).equals(bytes)}`, fileName };
    },
    path => path.startsWith(folder),
  );
  const steps = (published as typeof runs).flatMap(run => run.steps as { url?: string; publishError?: string }[]);
  expect(steps.filter(step => step.url === 'utrue')).toHaveLength(20);
  expect(steps[0]).toEqual({ stepId: 'read', localPath: stolen });
  expect(steps[1]).toMatchObject({ publishError: '上传失败：500', localPath: runs[1].steps[0].localPath });
  expect(hints[1]).toBe('网页技能运行现场 s1');
});
