/*
 * Says which platform and architecture pairs a package name covers, and what still stands in the
 * way of packaging one pair. The check looks at the pin files, the `bin` folder, the sources, the
 * installed modules and the environment variables. It collects messages in one list instead of
 * stopping at the first missing item, and an empty list means that nothing was found missing.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { assertInputLibrary } from './desktopRuntimes';
import { gitArchive } from './gitRuntime';
import { archiveSpec } from './nodeRuntime';
import { engineManifest, missingOf, pinFiles, pythonLock } from './pins';

export type Environment = 'dev' | 'prod';
export const packageTargets: Record<string, [platform: string, arch: string][]> = {
  'mac-arm64': [['darwin', 'arm64']],
  'mac-x64': [['darwin', 'x64']],
  mac: [
    ['darwin', 'arm64'],
    ['darwin', 'x64'],
  ],
  win: [['win32', 'x64']],
  linux: [['linux', 'x64']],
};

/** Messages for the environment variables that a production package needs and that are missing or unusable. */
export function missingSettings(platform: string, environment: Environment, variables = process.env): string[] {
  if (environment === 'dev') return [];
  // `platform` must be one of these three keys; another one gives undefined, and spreading that
  // throws. On Windows either variable will do, so `CSC_LINK` is asked for only if `WIN_CSC_LINK`
  // is unset.
  const own: Record<string, string[]> = {
    darwin: ['APPLE_ID', 'APPLE_APP_SPECIFIC_PASSWORD', 'APPLE_TEAM_ID'],
    // Without these the installed application refuses the next version.
    linux: ['QIWU_UPDATE_PUBLIC_KEY'],
    win32: variables.WIN_CSC_LINK ? [] : ['CSC_LINK'],
  };
  const missing = ['QIWU_API_PROD', ...own[platform]].filter(name => !variables[name]).map(name => `没有设置环境变量 ${name}`);
  // The device token is part of the addresses that the application requests.
  const isOpen = variables.QIWU_API_PROD && !/^https:/i.test(variables.QIWU_API_PROD);
  return isOpen ? ['QIWU_API_PROD 必须是 https 地址', ...missing] : missing;
}

/** Messages for everything that prevents packaging a target. */
export function missingFor(root: string, platform: string, arch: string, environment: Environment, variables = process.env): string[] {
  const target = `${platform}-${arch}`;
  const bin = join(root, 'bin', target);
  const suffix = platform === 'win32' ? '.exe' : '';
  const problems: string[] = [];
  const add = (problem?: string) => problem && problems.push(problem);

  // The pin matters only while the executable is absent from `bin`; an absent one with a complete
  // pin can still be fetched and gives no message.
  const engine = engineManifest(root).artifacts[target];
  if (!engine) problems.push(`${pinFiles.engine} 中没有 ${target} 的 Zaru`);
  else if (!existsSync(join(bin, engine.file))) add(missingOf(`${target} 的 Zaru`, engine, pinFiles.engine));

  for (const [what, { url, checksum }] of [
    ['Node.js', archiveSpec(root, platform, arch)],
    ['Git', gitArchive(root, platform, arch)],
  ] as const)
    add(missingOf(`${target} 的 ${what}`, { url, sha256: checksum }, pinFiles.runtimes));

  const python = pythonLock(root).targets[target];
  const unset = python && [python.python, ...python.wheels].filter(item => missingOf(item.name, item, pinFiles.python));
  if (unset?.length)
    problems.push(
      `${pinFiles.python} 中没有设置 ${target} 的 ${unset.length} 个 Python 组件的下载地址或 SHA-256：${unset.map(({ name }) => name).join('、')}`,
    );
  const sources = ['scrapling_sidecar.py', 'requirements.txt', ...(python ? ['workflow_python_runner.py'] : [])].map(
    name => `sidecar/${name}`,
  );
  // Targets without a portable Python need prebuilt programs instead; for win32-x64 one would be
  // `bin/win32-x64/workflow-python-runner.exe`.
  const frozen = python
    ? []
    : ['workflow-python-runner', 'scrapling-sidecar-runtime/scrapling-sidecar'].map(name => `bin/${target}/${name}${suffix}`);
  for (const file of [...sources, ...frozen]) if (!existsSync(join(root, file))) problems.push(`缺少 ${file}`);

  const terminal = `node_modules/@lydell/node-pty-${target}`;
  if (!existsSync(join(root, terminal))) add(`缺少 ${terminal}；请在目标平台安装依赖`);
  try {
    // Reports by throwing, so its message is moved into the list and the later checks still run.
    assertInputLibrary(root, platform, arch);
  } catch (error) {
    problems.push((error as Error).message);
  }
  if (platform === 'darwin' && process.platform !== 'darwin') problems.push('macOS 安装包只能在 macOS 上签名和制作');
  return [...problems, ...missingSettings(platform, environment, variables)];
}
