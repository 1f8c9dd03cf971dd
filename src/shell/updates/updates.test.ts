/*
 * Runs the update manager, the install and redirect helpers and the launch guard on real files in
 * a temporary folder, while the network, the system tools and program starts are replaced by
 * fakes. setUp builds a manager and records its states and the programs it starts. updateMac
 * builds on it, but holds back the helper's part until a test calls finish(), so a test can
 * inspect or damage the files between the old version's exit and the replacement. Each test gets a
 * new folder; only the signing keys and the installer's bytes are shared.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { UpdateState } from '../../../common/bridge/index';
import { createFakeMac, versionOf, writeBundle } from '../testing/fakeMac';
import { type HelperPayload, runInstallHelper } from './installHelper';
import { redirectIfRunningFromBackup, terminateRunningBackupCopies } from './launchGuard';
import { canonicalMacAppPath, createMacTools } from './macBundles';
import { runRedirectHelper } from './redirectHelper';
import { createUpdateManager } from './updateManager';

let folder: string;
let updates: string;
beforeEach(() => {
  // The temporary directory can be reached through a symbolic link, as on macOS. The resolved path
  // keeps comparisons with paths from the code under test exact.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'updates-')));
  // Only the path is set here. Tests that need the folder before the manager creates it make it
  // themselves.
  updates = join(folder, 'data/updates');
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});
/**
 * Sorted, because the order of readdir isn't guaranteed. A folder that doesn't exist yet counts as
 * empty.
 */
const kept = () => (existsSync(updates) ? readdirSync(updates).sort() : []);
const sentence = '更新遇到问题，请卸载后重新安装';
/** A process id that doesn't exist. */
const endedPid = 2 ** 30;

/**
 * The manager receives only the public half, as base64 DER. Tests sign with the private half, so
 * they can make matching and mismatching signatures.
 */
const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
/**
 * 16 bytes long, which is where the sizes expected in the first test come from.
 */
const installer = Buffer.from('the new AppImage');

/** A manager with its dependencies. `served` holds the server's files, keyed by the end of their address. */
function setUp(platform: 'linux' | 'darwin' | 'win32', options: Partial<Parameters<typeof createUpdateManager>[0]> = {}) {
  const states: UpdateState[] = [];
  const served: Record<string, () => Response> = {};
  const calls: string[] = [];
  const app = {
    // Points inside the bundle, so on macOS the installation has to find the enclosing .app from
    // it.
    getAppPath: () => join(folder, '栖梧AI.app/Contents/Resources/app.asar'),
    isPackaged: true,
    quit: () => void calls.push('quit'),
  };
  // Looks up the last segment of the address. A name that isn't served gives a 404, which is how a
  // missing signature file is simulated.
  const fetch = vi.fn(async (url: string) => served[url.split('/').pop()!]?.() ?? new Response('', { status: 404 }));
  const startDetached = vi.fn(async (command: string, args: string[]) => void calls.push([command, ...args].join(' ')));
  const manager = createUpdateManager({
    userDataDir: join(folder, 'data'),
    app,
    platform,
    arch: 'x64',
    appImage: join(folder, '栖梧AI.AppImage'),
    publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
    helperScript: () => 'the helper',
    runFile: async () => '',
    startDetached,
    fetch,
    log: () => {},
    onState: state => states.push(state),
    ...options,
  });
  const extension = { linux: 'AppImage', darwin: 'dmg', win32: 'exe' }[platform];
  const file = `new.${extension}`;
  // A function rather than a Response, because each request needs a body that hasn't been read.
  served[file] = () => new Response(installer, { headers: { 'content-length': String(installer.length) } });
  const download = () => manager.download({ latestVersion: '1.3.0', downloadUrl: `https://host/${file}` });
  return { manager, states, served, calls, fetch, startDetached, app, file, download };
}

test('a download shows its progress, appears when it is complete and replaces an older one', async () => {
  const { manager, download, states, fetch } = setUp('linux');
  mkdirSync(updates, { recursive: true });
  writeFileSync(join(updates, 'new.AppImage.part'), 'of an interrupted run');
  writeFileSync(join(updates, 'older.AppImage'), 'never installed');
  // Both calls happen before the first can finish, so the second must return the same promise
  // object.
  const [first, second] = [download(), download()];
  expect(second).toBe(first);
  const done = {
    status: 'downloaded',
    version: '1.3.0',
    percent: 100,
    transferred: 16,
    total: 16,
    filePath: join(updates, 'new.AppImage'),
  };
  expect(await first).toMatchObject(done);
  expect(states[0]).toMatchObject({ status: 'downloading', percent: 0, recoverable: false });
  expect([kept(), readFileSync(join(updates, 'new.AppImage'))]).toEqual([['new.AppImage'], installer]);
  // Answered from the completed file: the request count on the next line is still 1.
  expect(await download()).toMatchObject(done);
  expect(fetch).toHaveBeenCalledTimes(1);
  // Rejected for its missing address, although this version is already downloaded: the arguments
  // are checked first.
  await expect(manager.download({ latestVersion: '1.3.0' })).rejects.toThrow('缺少更新安装包信息');
});

test('long downloads report their progress', async () => {
  const { download, served, states } = setUp('linux');
  let now = 0;
  // Each reading of the clock moves it on by 300 ms. The first 100 bytes therefore take 0.3 s,
  // which gives the 333 bytes per second expected below.
  vi.spyOn(Date, 'now').mockImplementation(() => (now += 300));
  const body = new ReadableStream({
    start(controller) {
      for (let chunk = 0; chunk < 4; chunk++) controller.enqueue(new Uint8Array(100));
      controller.close();
    },
  });
  served['new.AppImage'] = () => new Response(body, { headers: { 'content-length': '400' } });
  await download();
  // Leaves out the state published before the first byte arrives.
  const running = states.filter(({ status, transferred }) => status === 'downloading' && transferred > 0);
  // The last chunk completes 400 of 400 bytes but shows 99; 100 appears only with the 'downloaded'
  // state.
  expect(running.map(({ percent }) => percent)).toEqual([25, 50, 75, 99]);
  expect(running[0]).toMatchObject({ transferred: 100, total: 400, bytesPerSecond: 333 });
});

const brokenBody = () =>
  new ReadableStream({
    // One chunk fills the stream's default queue, so `pull` runs only after it has been read. The
    // reader thus gets 4 of the 16 announced bytes before the connection breaks.
    start: controller => controller.enqueue(new Uint8Array(4)),
    pull: controller => controller.error(new TypeError('terminated')),
  });

/**
 * Thrown inside the async fetch mock, so it reaches the manager as a rejected promise, as with a
 * real fetch that finds no connection.
 */
const unreachable = (): Response => {
  throw new TypeError('fetch failed');
};

test.each([
  ['one that ends too early', () => new Response('short', { headers: { 'content-length': '16' } }), '安装包下载不完整，请重试'],
  ['a lost connection', () => new Response(brokenBody(), { headers: { 'content-length': '16' } }), '安装包下载不完整，请重试'],
  ['no connection', unreachable, '网络连接失败，请检查网络后重试'],
  ['a refusal', () => new Response('', { status: 503 }), '下载安装包失败（503）'],
])('%s leaves the earlier installer, and the next try works', async (_case, answer, message) => {
  const { manager, download, served } = setUp('linux');
  mkdirSync(updates, { recursive: true });
  writeFileSync(join(updates, 'new.AppImage'), 'earlier');
  const whole = served['new.AppImage'];
  served['new.AppImage'] = answer;
  await expect(download()).rejects.toThrow(message);
  expect(manager.getState()).toMatchObject({ status: 'error', error: message });
  // The earlier file is intact and no partial file lies beside it.
  expect([kept(), readFileSync(join(updates, 'new.AppImage'), 'utf8')]).toEqual([['new.AppImage'], 'earlier']);
  served['new.AppImage'] = whole;
  expect(await download()).toMatchObject({ status: 'downloaded', error: undefined });
});

test('an installer is not run during development, and not before it was downloaded', async () => {
  const { manager, download, app } = setUp('linux');
  await expect(manager.install()).rejects.toThrow('请先下载更新安装包');
  app.isPackaged = false;
  const state = await download();
  await expect(manager.install()).rejects.toThrow('开发模式不执行自动安装');
  // Compares identity: any publish would have created a new state object, so the refusal published
  // nothing.
  expect(manager.getState()).toBe(state);
});

test('on Linux only a signed installer takes over; another one is left to the user', async () => {
  const { manager, download, served, calls, fetch } = setUp('linux');
  writeFileSync(join(folder, '栖梧AI.AppImage'), 'old');
  // The first pass has no signature to fetch. The second has one made with the right key, but for
  // other bytes. Both must end the same way, with the file still offered for manual installation.
  for (const signature of [undefined, sign('sha256', Buffer.from('another file'), privateKey)]) {
    if (signature) served['new.AppImage.sig'] = () => new Response(signature);
    await download();
    await expect(manager.install()).rejects.toThrow(sentence);
    expect(manager.getState()).toMatchObject({ status: 'downloaded', recoverable: true, error: sentence });
    expect(manager.prepareManualInstall()).toEqual({ filePath: join(updates, 'new.AppImage') });
  }
  // No program was started, the application didn't quit, and neither marker nor helper script was
  // left.
  expect([calls, kept()]).toEqual([[], ['new.AppImage']]);

  served['new.AppImage.sig'] = () => new Response(sign('sha256', installer, privateKey));
  // Counted before the download and compared before install(), so the request for the signature
  // doesn't enter the difference.
  const before = fetch.mock.calls.length;
  await download();
  expect(fetch.mock.calls.length).toBe(before + 1); // the file itself may have been faulty
  expect(await manager.install()).toMatchObject({ status: 'installing', installPhase: 'restarting' });
  // The recorded command names the new AppImage, then the helper script, then the JSON payload, of
  // which only the opening brace is checked. The application quits only after this start.
  expect(calls).toEqual([expect.stringContaining(`${join(updates, 'new.AppImage')} ${join(updates, 'update-helper.js')} {`), 'quit']);
  // The marker has to stay, because the next start reads it to find out whether the update worked.
  expect(kept()).toEqual(['new.AppImage', 'pending-install.json', 'update-helper.js']);
});

test('a copy that was not started as an AppImage reports that it cannot update itself', async () => {
  // An explicit undefined overrides setUp's default path.
  const { manager, download } = setUp('linux', { appImage: undefined });
  await download();
  // This message reaches the caller unchanged, unlike the general sentence that other failures
  // produce.
  await expect(manager.install()).rejects.toThrow('无法确定当前应用安装位置');
  expect(manager.getState()).toMatchObject({ status: 'downloaded', recoverable: true });
});

test('on Windows the installer is started once its signature is trusted', async () => {
  const runFile = vi.fn(async (_command: string, _args: string[], _env?: NodeJS.ProcessEnv) => '');
  const { manager, download, calls, startDetached } = setUp('win32', { runFile });
  vi.stubEnv('PSModulePath', 'C:\\Program Files\\PowerShell\\7\\Modules'); // set when PowerShell 7 started the application
  // Restoring the mocks in afterEach doesn't undo stubbed environment variables.
  onTestFinished(() => void vi.unstubAllEnvs());
  await download();
  // Makes the signature query fail once. The second install() below uses the default answer and
  // goes through.
  runFile.mockRejectedValueOnce(new Error('exit code 1'));
  await expect(manager.install()).rejects.toThrow(sentence);
  expect(calls).toEqual([]);
  // Checks the order from inside the start: the marker must already be on disk when the installer
  // runs. This replaces the recording mock for one call, so it has to record the command itself.
  startDetached.mockImplementationOnce(async (...started) => {
    expect(JSON.parse(readFileSync(join(updates, 'pending-install.json'), 'utf8'))).toMatchObject({ version: '1.3.0' });
    calls.push(started.flat().join(' '));
  });
  await manager.install();
  expect(calls).toEqual([`${join(updates, 'new.exe')} /S --updated --force-run`, 'quit']);
  // One PowerShell query for each of the two install attempts, with the command as its last
  // argument.
  expect(runFile.mock.calls.map(([, args]) => args.at(-1))).toEqual(
    Array(2).fill(expect.stringMatching(/Get-AuthenticodeSignature.*SignerCertificate.Subject/)),
  );
  expect(runFile.mock.calls[0][2]).toMatchObject({ PATH: process.env.PATH });
  // The rest of the environment is passed on; this variable alone is checked to be missing,
  // despite the stub above.
  expect(runFile.mock.calls[0][2]).not.toHaveProperty('PSModulePath');
});

/** Runs a macOS update until the old version exits; `finish` runs the helper's part. */
async function updateMac(image: string, mac = createFakeMac()) {
  const bundle = writeBundle(join(folder, '栖梧AI.app'), '1.2.0');
  let payload: HelperPayload | undefined;
  const set = setUp('darwin', {
    runFile: mac.runFile,
    // Captures the helper's payload instead of starting it. The real parent is this test process,
    // which doesn't exit, so its id is replaced by one that has already ended.
    startDetached: async (_executable, [, text]) => void (payload = { ...JSON.parse(text), parentPid: endedPid }),
  });
  // The text stands for the disk image and tells the fake tools which version it holds and how its
  // signature is. No content-length is sent, so the download must also work without a known size.
  set.served['new.dmg'] = () => new Response(image);
  await set.download();
  // The helper uses the same fake tools as the manager, so both work on one simulated Mac, and
  // `opened` shows what was started at the end.
  const finish = () => runInstallHelper(payload!, { mac: createMacTools(mac.runFile), startDetached: async () => {} });
  // Leaves out the data folder, so any staging or backup copy beside the application shows up.
  return { ...set, ...mac, bundle, finish, visible: () => readdirSync(folder).filter(name => name !== 'data') };
}

test('on macOS the new bundle replaces the old one after it has exited', async () => {
  const { manager, states, bundle, finish, opened, visible } = await updateMac('1.3.0 whole');
  await manager.install();
  // A Set keeps the order of first appearance, so this checks the sequence of phases without
  // repeats. The leading undefined comes from the download.
  expect([...new Set(states.map(({ installPhase }) => installPhase))]).toEqual([
    undefined,
    'verifying',
    'copying',
    'finalizing',
    'restarting',
  ]);
  // install() only prepares: the running version stays in place until the helper's part runs.
  expect(versionOf(bundle)).toBe('1.2.0');
  await finish();
  expect([versionOf(bundle), opened, visible()]).toEqual(['1.3.0', ['1.3.0'], ['栖梧AI.app']]);
  expect(manager.confirmSuccessfulLaunch('1.3.0')).toEqual({ confirmed: true });
  // Confirming removes the marker and the installer; the helper script remains.
  expect(kept()).toEqual(['update-helper.js']);
});

test.each([
  ['a broken signature', '1.3.0 broken'],
  ['the valid signature of another publisher', '1.3.0 stranger'],
  ['no application', ''],
])('on macOS an image with %s changes nothing', async (_case, image) => {
  // The row with an empty text is served as a single space, so the file isn't empty but holds no
  // application.
  const { manager, bundle, visible } = await updateMac(image || ' ');
  await expect(manager.install()).rejects.toThrow(sentence);
  // The staging copy is gone, and without a marker the next start won't take this for an attempted
  // update.
  expect([versionOf(bundle), visible(), kept()]).toEqual(['1.2.0', ['栖梧AI.app'], ['new.dmg']]);
});

test('on macOS the old version is restored if the new one cannot be put in place', async () => {
  // Each case spoils the prepared copy after the old version has handed over: first it is missing,
  // then its signature is broken. updateMac writes version 1.2.0 again and creates a new fake Mac
  // for each pass.
  for (const [damage, reason] of [
    [(staging: string) => rmSync(staging, { recursive: true }), '已准备的更新文件不存在'],
    [(staging: string) => writeBundle(staging, '1.3.0', 'broken'), 'a sealed resource is missing or invalid'],
  ] as const) {
    const { manager, bundle, finish, opened } = await updateMac('1.3.0 whole');
    await manager.install();
    damage(join(folder, '.栖梧AI.app.updating'));
    await finish();
    // The old version is not only back in place but has also been opened again, so the user isn't
    // left without a running application.
    expect([versionOf(bundle), opened]).toEqual(['1.2.0', ['1.2.0']]);
    expect(readFileSync(join(updates, 'install-error.log'), 'utf8')).toContain(reason);
  }
});

test('on macOS a complete application remains wherever an update is interrupted', async () => {
  // Starts at 1 only to let the first pass run. Each pass then recounts the tool calls, and that
  // count decides whether another pass follows.
  let calls = 1;
  for (let lasting = 0; lasting < calls; lasting++) {
    const mac = createFakeMac();
    calls = 0;
    const runFile: typeof mac.runFile = async (...call) => {
      // The first `lasting` calls work and all later ones fail: in pass 0 none works, in pass 3
      // the first three do. Failed calls are counted too, so clean-up attempts also become points
      // of interruption.
      if (calls++ >= lasting) throw new Error('no tool answers any more');
      return mac.runFile(...call);
    };
    const { manager, bundle, finish } = await updateMac('1.3.0 whole', { ...mac, runFile });
    const handedOver = await manager.install().then(
      () => true,
      () => false,
    );
    // finish() needs the payload captured when the helper was started, so it runs only after
    // install() has succeeded.
    if (handedOver) await finish();
    // Uses the tools that still answer, not the failing wrapper. An incomplete bundle makes this
    // reject, which fails the test.
    await mac.runFile('/usr/bin/codesign', ['--verify', '--deep', '--strict', bundle]);
    expect(['1.2.0', '1.3.0'], `after ${lasting} calls`).toContain(versionOf(bundle));
    // Removes the installer, marker and logs, so the next pass doesn't meet the remains of this
    // one.
    rmSync(join(folder, 'data'), { recursive: true });
  }
  // Guards the loop itself: if it ended after a few passes, the test would succeed while covering
  // hardly any interruption.
  expect(calls).toBeGreaterThan(10);
});

test('a new AppImage that can not be copied leaves the old one, which is started again', async () => {
  const appPath = join(folder, '栖梧AI.AppImage');
  writeFileSync(appPath, 'old');
  chmodSync(appPath, 0o755);
  mkdirSync(updates, { recursive: true });
  const startDetached = vi.fn(async () => {});
  const payload: HelperPayload = {
    parentPid: endedPid,
    platform: 'linux',
    version: '1.3.0',
    installerPath: join(updates, 'new.AppImage'),
    appPath,
    markerPath: join(updates, 'pending-install.json'),
    errorPath: join(updates, 'install-error.log'),
  };
  const tools = { mac: createMacTools(createFakeMac().runFile), startDetached };
  // The installer doesn't exist yet, so the copy fails; the helper resolves nevertheless and
  // records the reason in the error log.
  await runInstallHelper(payload, tools);
  expect([readFileSync(appPath, 'utf8'), kept()]).toEqual(['old', ['install-error.log']]);
  // Written without execute permission. The result must take over the 755 of the old file, or the
  // new AppImage couldn't be started.
  writeFileSync(payload.installerPath, 'new', { mode: 0o600 });
  await runInstallHelper(payload, tools);
  expect([readFileSync(appPath, 'utf8'), statSync(appPath).mode & 0o777]).toEqual(['new', 0o755]);
  // Two starts: the old version after the failure and the new one after the success. The two
  // entries are the AppImage and the data folder, so no temporary copy remains.
  expect([startDetached.mock.calls.length, readdirSync(folder).length]).toEqual([2, 2]);
});

test.each([
  ['the new version', '1.3.0', true, { confirmed: true }, undefined, []],
  ['a newer one, installed by hand', '1.4.0', true, { confirmed: true }, undefined, []],
  ['the old version', '1.2.0', true, { confirmed: false, pending: true }, sentence, ['new.AppImage', 'pending-install.json']],
  [
    'the old version without the installer',
    '1.2.0',
    false,
    { confirmed: false, pending: true },
    '更新未能完成，请重新下载安装包。',
    ['pending-install.json'],
  ],
])('the next start is one of %s', (_case, running, hasInstaller, answer, error, left) => {
  mkdirSync(updates, { recursive: true });
  const installerPath = join(updates, 'new.AppImage');
  if (hasInstaller) writeFileSync(installerPath, 'x');
  // Stands for the marker an earlier run wrote before it quit. Version 1.3.0 was expected, so
  // running 1.3.0 or 1.4.0 confirms the update and 1.2.0 doesn't.
  writeFileSync(join(updates, 'pending-install.json'), JSON.stringify({ version: '1.3.0', installerPath, completedAt: 1 }));
  const { manager } = setUp('linux');
  expect(manager.confirmSuccessfulLaunch(running)).toEqual(answer);
  // A confirmed update leaves the error undefined and the folder empty. Otherwise the marker
  // stays, together with the installer if there was one.
  expect([manager.getState().error, kept()]).toEqual([error, left]);
  // This manager has downloaded nothing; the path comes from the marker alone. Confirmed updates
  // take the else branch as well, because they leave nothing to install.
  if (error === sentence) expect(manager.prepareManualInstall()).toEqual({ filePath: installerPath });
  else expect(() => manager.prepareManualInstall()).toThrow('更新安装包不存在，请重新下载');
});

test('a marker cannot point to files elsewhere', () => {
  mkdirSync(updates, { recursive: true });
  // The document carries the installer's extension, so only its location tells it apart from a
  // real one.
  const [elsewhere, document] = [join(folder, '文稿'), join(folder, '论文.AppImage')];
  mkdirSync(elsewhere);
  writeFileSync(document, 'x');
  const marker = {
    version: '1.3.0',
    installerPath: document,
    appPath: join(folder, '栖梧AI.app'),
    backupPath: elsewhere,
    backupArchivePath: document,
  };
  writeFileSync(join(updates, 'pending-install.json'), JSON.stringify(marker));
  // The launch is still confirmed; paths outside the updates folder are just not deleted during
  // the clean-up.
  expect(setUp('linux').manager.confirmSuccessfulLaunch('1.3.0')).toEqual({ confirmed: true });
  expect([existsSync(elsewhere), existsSync(document)]).toEqual([true, true]);
});

test('runnable backups of older versions are removed, and copies started from them hand over', async () => {
  const app = writeBundle(join(folder, '栖梧AI.app'), '1.2.0');
  const backup = writeBundle(join(folder, '.栖梧AI.app.previous'), '1.1.0');
  // The name has two layers of dot and suffix, as for a backup of a backup. The path function must
  // remove both to arrive at the installed application.
  const older = writeBundle(join(folder, '..栖梧AI.app.previous.previous'), '1.0.0');
  // The backup of another application. Its process, 4323, must not be signalled, and its folder
  // must still exist at the end.
  const other = writeBundle(join(folder, '.别的.app.previous'), '1.0.0');
  expect([app, backup, older].map(canonicalMacAppPath)).toEqual([app, app, app]);
  const executable = (bundle: string) => join(bundle, 'Contents/MacOS/栖梧AI');

  const signals: unknown[] = [];
  const running = new Set([4321, 4322]);
  // Imitates process.kill, which throws for a process that no longer exists. 4321 ends on SIGTERM,
  // while 4322 ends only on SIGKILL; other signals change nothing.
  const kill = (pid: number, signal: unknown) => {
    signals.push([pid, signal]);
    if (!running.has(pid)) throw new Error('ESRCH');
    if (signal === 'SIGKILL' || (signal === 'SIGTERM' && pid === 4321)) running.delete(pid);
  };
  const list = [
    [111, app],
    [4321, backup],
    [4322, older],
    [4323, other],
  ].map(([pid, bundle]) => `  ${pid} ${executable(String(bundle))} --flag`);
  // The empty sleep removes the waiting time, so the step from SIGTERM to SIGKILL happens at once.
  const guard = { platform: 'darwin', processList: `${list.join('\n')}\n5555 /opt/unrelated`, kill, sleep: () => {} };
  expect(terminateRunningBackupCopies({ ...guard, executablePath: executable(app) })).toEqual([4321, 4322]);
  expect(running.size).toBe(0); // one of them had to be killed
  expect(signals).not.toContainEqual([4321, 'SIGKILL']);
  // A copy that itself runs from a backup terminates nothing, and neither does any copy on another
  // system.
  expect(terminateRunningBackupCopies({ ...guard, executablePath: executable(backup) })).toEqual([]);
  expect(terminateRunningBackupCopies({ ...guard, platform: 'linux', executablePath: executable(app) })).toEqual([]);

  const exit = vi.fn();
  const start = vi.fn(async (_command: string, _args: string[]) => {});
  const redirect = { app: { getPath: () => join(folder, 'data'), exit }, helperScript: () => 'script', start };
  // The application goes on starting when this returns false. Only a backup on macOS gives true,
  // and that call also exits with code 0.
  expect(redirectIfRunningFromBackup({ ...redirect, platform: 'darwin', executablePath: executable(app) })).toBe(false);
  expect(redirectIfRunningFromBackup({ ...redirect, platform: 'linux', executablePath: executable(backup) })).toBe(false);
  expect(redirectIfRunningFromBackup({ ...redirect, platform: 'darwin', executablePath: executable(backup) })).toBe(true);
  expect(exit).toHaveBeenCalledWith(0);
  // The first argument is the path of the helper script, the second its payload as JSON.
  const [script, text] = start.mock.calls[0][1];
  const mac = createFakeMac();
  rmSync(app, { recursive: true }); // the backup takes its place
  await runRedirectHelper({ ...JSON.parse(text), parentPid: endedPid }, createMacTools(mac.runFile), script);
  // The backup was moved to the application's place and opened from there, and the helper deleted
  // its own script.
  expect([mac.opened, existsSync(backup), existsSync(script)]).toEqual([['1.1.0'], false, false]);

  mkdirSync(updates, { recursive: true });
  writeFileSync(join(updates, 'macos-rollback.zip'), 'x');
  // Without a marker there is no update to confirm, but the clean-up runs all the same.
  expect(setUp('darwin').manager.confirmSuccessfulLaunch('1.1.0')).toEqual({ confirmed: false, cleanedBackup: true });
  // The doubly named backup is gone too, while the other application's backup remains.
  expect(readdirSync(folder).sort()).toEqual(['.别的.app.previous', 'data', '栖梧AI.app']);
});
