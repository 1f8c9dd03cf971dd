import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { recordOf } from '../../../common/looseValues';
import { collectProjectFiles } from './projectFiles';

export interface NodeProjectProfile {
  applicationType: 'static' | 'service';
  /** Where the build of a static site puts its files. */
  outputDirectory: string;
  /** The file that Node.js runs for a service; it may be a build output. */
  startTarget: string;
  port: number;
}

const CONTAINER_PORT = 8080;
const SERVICE_START_RE = /^node\s+((?:\.\/)?[A-Za-z0-9_./-]+\.(?:js|cjs|mjs))$/;
const maxSourceBytes = 1024 ** 2;

function readPackageJson(root: string) {
  const file = join(root, 'package.json');
  if (!existsSync(file)) throw new Error('当前发布环境仅支持 Node 应用：应用根目录缺少 package.json');
  try {
    return recordOf(JSON.parse(readFileSync(file, 'utf8')));
  } catch {
    throw new Error('package.json 不是有效的 JSON');
  }
}

function checkService(root: string) {
  const sources = collectProjectFiles(root)
    .filter(({ relativePath, size }) => /\.(js|cjs|mjs|ts|tsx)$/i.test(relativePath) && size <= maxSourceBytes)
    .map(({ absolutePath }) => readFileSync(absolutePath, 'utf8'));
  const contain = (wanted: RegExp) => sources.some(source => wanted.test(source));
  if (!contain(/process\.env(\.PORT|\[["']PORT)/)) throw new Error('Node 服务必须读取 process.env.PORT 作为监听端口');
  if (!contain(/0\.0\.0\.0|process\.env(\.HOST|\[["']HOST)/)) throw new Error('Node 服务必须监听 0.0.0.0，不能只监听 127.0.0.1');
}

/** Determines how a project is built and run on the platform; throws a user-facing error if it can't be. */
export function inspectNodeProject(root: string): NodeProjectProfile {
  const manifest = readPackageJson(root);
  if (!existsSync(join(root, 'package-lock.json')))
    throw new Error('发布应用必须提交 package-lock.json，以保证 Vivor 使用 npm ci 可重复构建');
  const scripts = recordOf(manifest.scripts);
  const [build, start] = [scripts.build, scripts.start].map(script => (typeof script === 'string' ? script.trim() : ''));
  if (!build) throw new Error('package.json 必须提供 build 脚本');

  // Check for a service first: it may also have a Vite page, which it serves itself.
  const entry = SERVICE_START_RE.exec(start)?.[1];
  if (entry) {
    checkService(root);
    return { applicationType: 'service', outputDirectory: '', startTarget: entry.replace(/^\.\//, ''), port: CONTAINER_PORT };
  }
  const packages = { ...recordOf(manifest.dependencies), ...recordOf(manifest.devDependencies) };
  const site = (outputDirectory: string) =>
    ({ applicationType: 'static', outputDirectory, startTarget: '', port: CONTAINER_PORT }) as const;
  if ('vite' in packages || /(^|\s)vite(\s|$)/.test(build)) return site('dist');
  if ('react-scripts' in packages || /react-scripts\s+build/.test(build)) return site('build');
  throw new Error('Node 服务的 start 脚本必须使用“node <入口文件>”，暂不支持 Next.js、tsx、Docker Compose 或其它运行时');
}
