// 检查应用目录是否符合发布规则：node check-release.mjs <应用目录>
// 没有问题时退出码为 0。只读取文件，不修改任何内容。
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join, relative, resolve, sep } from 'node:path';

const root = resolve(process.argv[2] ?? '.');
const problems = [];
const hints = [];

const ignoredFolders = new Set(
  '.git .qiwu .qiwu-template-recovery .venv venv node_modules dist build .next .nuxt .cache .parcel-cache .turbo coverage tmp temp'.split(' '),
);
const secret = /(^|\/)\.env($|\/|\.)|[^/]\.(pem|key|p12|pfx)$|(^|\/)id_(rsa|ed25519)$/i;
const data = /[^/]\.(db3?|sqlite3?|dump|bak)$|[^/]\.(db3?|sqlite3?)-(wal|shm|journal)$|[^/]\.sql\.(gz|bz2|xz)$/i;

function filesBelow(folder) {
  return readdirSync(folder, { withFileTypes: true }).flatMap(entry => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return ignoredFolders.has(entry.name) ? [] : filesBelow(path);
    const name = relative(root, path).split(sep).join('/');
    return entry.isFile() && !secret.test(name) && !data.test(name) ? [{ name, path, size: statSync(path).size }] : [];
  });
}

function readJson(name) {
  try {
    return JSON.parse(readFileSync(join(root, name), 'utf8'));
  } catch {
    return undefined;
  }
}

function check() {
  if (!existsSync(join(root, 'package.json'))) return problems.push('应用根目录缺少 package.json');
  const manifest = readJson('package.json');
  if (!manifest) return problems.push('package.json 不是有效的 JSON');
  const { scripts = {}, dependencies = {}, devDependencies = {} } = manifest;
  const all = { ...dependencies, ...devDependencies };
  const files = filesBelow(root);
  const code = files.filter(({ name, size }) => /\.(js|cjs|mjs|ts|tsx)$/i.test(name) && size <= 1_048_576);
  const source = code.map(({ path }) => readFileSync(path, 'utf8')).join('\n');
  const reads = name => new RegExp(`process\\.env(\\.${name}|\\[["']${name})`).test(source);

  const lock = readJson('package-lock.json');
  if (!lock) problems.push('缺少 package-lock.json：执行 npm install 生成');
  else {
    const locked = lock.packages?.['']; // npm ci 要求两个文件写着相同的依赖
    for (const field of ['dependencies', 'devDependencies'])
      for (const [name, version] of Object.entries(manifest[field] ?? {}))
        if (locked && locked[field]?.[name] !== version) problems.push(`package-lock.json 与 package.json 不一致：${name}，请重新执行 npm install`);
  }
  if (!scripts.build?.trim()) problems.push('package.json 缺少 build 脚本');
  if (!scripts.dev?.trim()) problems.push('package.json 缺少 dev 脚本，桌面端无法预览');
  if (/--port|\s-p\s/.test(scripts.dev ?? '')) problems.push('dev 脚本写死了端口，请改为读取 VITE_PORT 和 PORT');

  const start = (scripts.start ?? '').trim();
  const entry = /^node\s+((?:\.\/)?[A-Za-z0-9_./-]+\.(?:js|cjs|mjs))$/.exec(start)?.[1];
  const isStatic = all.vite || all['react-scripts'] || /(^|\s)vite(\s|$)|react-scripts\s+build/.test(scripts.build ?? '');
  if (entry) {
    if (!reads('PORT')) problems.push('服务端没有读取 process.env.PORT');
    if (!reads('HOST') && !source.includes('0.0.0.0')) problems.push('服务端必须监听 0.0.0.0 或读取 process.env.HOST');
    if (!source.includes('/healthz')) problems.push('服务端没有提供 /healthz 健康检查');
    if (!existsSync(join(root, entry))) hints.push(`入口 ${entry} 现在不存在，请确认 npm run build 会生成它`);
    for (const name of runtimePackages(code, entry))
      if (devDependencies[name] && !dependencies[name]) problems.push(`${name} 在服务端运行时使用，应放在 dependencies`);
  } else if (start && !isStatic) problems.push('start 脚本必须是“node <入口文件>”');
  else if (!isStatic) problems.push('既不是 Node 服务，也不是 Vite 静态网站');
  else if (start) hints.push('start 脚本不是“node <入口文件>”，将按静态网站发布，服务端代码不会运行');

  if (files.length > 9996) problems.push(`文件过多：${files.length} 个，最多 9996 个`);
  if (files.reduce((sum, { size }) => sum + size, 0) > 1024 ** 3) problems.push('文件合计超过 1GB');
  for (const { name, size } of files) if (size > 20 * 1024 ** 2) hints.push(`大文件 ${name}：${Math.round(size / 1024 ** 2)}MB，确认需要发布`);
  if (/\bVITE_\w*(KEY|SECRET|TOKEN|PASSWORD)\b/.test(source)) problems.push('以 VITE_ 开头的变量会进入浏览器代码，不能存放密钥');
}

/** 服务端入口所在目录中引用的包。 */
function runtimePackages(code, entry) {
  const folder = entry.replace(/^\.\//, '').split('/').slice(0, -1).join('/');
  if (!folder) return [];
  const text = code
    .filter(({ name }) => name.startsWith(`${folder}/`))
    .map(({ path }) => readFileSync(path, 'utf8'))
    .join('\n');
  const names = [...text.matchAll(/(?:from\s+|import\s+|require\(\s*|import\(\s*)["']((?:@[^/"']+\/)?[^./"'][^/"']*)/g)].map(found => found[1]);
  return new Set(names.filter(name => !name.startsWith('node:')));
}

check();
for (const hint of hints) console.log(`提示：${hint}`);
for (const problem of problems) console.log(`问题：${problem}`);
console.log(problems.length ? `共 ${problems.length} 个问题，修复后再发布。` : '符合发布规则。');
process.exitCode = problems.length ? 1 : 0;
