/*
 * Checks service discovery against small project folders, and the launch arguments, output parsing
 * and navigation rules for preview addresses against plain values. The discovery tests write
 * manifests to disk and compare the found services in tab order. The address tests need no running
 * server: they pass ports, sample output or a fixed service list straight to the functions.
 */
import { basename } from 'node:path';
import { expect, test } from 'vitest';
import { previewLaunchSpec, previewUrlFromOutput, resolvePreviewNavigation } from './previewAddresses';
import { discoverPreviewServices } from './previewServices';
import { createProject, manifest } from './testing/project';

// Each expected line reads: id, label, framework, then `+` if the script starts several processes
// and `-` if the service has no page. In the first case `packages/shared` has no dev script and
// `packages/broken` has invalid JSON, so neither yields a line.
test.each([
  [
    'front ends in their order, then the back end',
    {
      'package.json': { name: 'workspace', workspaces: ['apps/*'] },
      'apps/web/package.json': manifest('@demo/customer-web', 'vite', 'vite'),
      'apps/merchant/package.json': manifest('merchant-portal', 'next dev', 'next'),
      'apps/server/package.json': manifest('commerce-api', 'node index.js', 'express'),
      'apps/admin/package.json': manifest('@demo/admin-console', 'vite', 'react', 'vite'),
      'packages/shared/package.json': { name: 'shared' },
      'packages/broken/package.json': '{',
    },
    ['apps-admin 管理端 vite', 'apps-web 用户端 vite', 'apps-merchant 商家端 next', 'apps-server 服务端 generic -'],
  ],
  ['one package', { 'package.json': manifest('shop-portal', 'vite --open') }, ['root 用户端 vite']],
  [
    'one package that starts both ends',
    { 'package.json': manifest('', 'concurrently "node server/index.js" "vite"', 'express', 'react', 'vite') },
    ['root 用户端 vite +'],
  ],
  [
    'a root that only starts the others is left out',
    {
      'package.json': { ...manifest('all', 'concurrently "npm:dev:server" "npm:dev:web"', 'concurrently'), workspaces: ['*'] },
      'server/package.json': manifest('server', 'node index.js', 'express'),
      'web/package.json': manifest('web', 'vite', 'vite'),
    },
    ['web 用户端 vite', 'server 服务端 generic -'],
  ],
  [
    'equal ids and labels are numbered, and ids stay unique beside folders that are named so',
    {
      'apps/admin/package.json': manifest('a', 'vite', 'vite'),
      'apps-admin/package.json': manifest('b', 'vite', 'vite'),
      'apps-admin-2/package.json': manifest('c', 'vite', 'vite'),
    },
    ['apps-admin 管理端 vite', 'apps-admin-2 管理端 2 vite', 'apps-admin-3 管理端 3 vite'],
  ],
  ['nothing to run', { 'package.json': { name: 'x', scripts: { build: 'vite build' } } }, []],
])('%s', (_case, files, expected) => {
  const found = discoverPreviewServices(createProject(files));
  // `filter(Boolean)` drops the flags that don't apply, so a back end becomes `apps-server 服务端
  // generic -` and a plain front end has no suffix.
  const lines = found.map(({ id, label, framework, orchestrated, previewable }) =>
    [id, label, framework, orchestrated && '+', !previewable && '-'].filter(Boolean).join(' '),
  );
  // The order of the lines is compared too, which covers the sorting of the tabs.
  expect(lines).toEqual(expected);
});

// `deck` is passed twice and a blank path is added; neither may produce a further service. With
// more than one folder, each label gets the folder's name in front.
test('services in several folders are named after their folder', () => {
  const deck = createProject({ 'package.json': manifest('deck-app', 'vite', 'vite') });
  const studio = createProject({ 'package.json': manifest('studio-app', 'next dev', 'next') });
  const labels = [`${basename(deck)} · deck-app`, `${basename(studio)} · studio-app`];
  expect(discoverPreviewServices([deck, studio, deck, ' ']).map(({ label }) => label)).toEqual(labels);
});

// The columns are framework, orchestrated, npm arguments, expected `PORT`, and whether the address
// must be read from the output. An orchestrated script gets no port arguments, because they would
// go to the command that starts the others and not to the page's server.
test.each([
  ['vite', false, ['run', 'dev', '--', '--host', '127.0.0.1', '--port', '53101', '--strictPort'], '53101', false],
  ['next', false, ['run', 'dev', '--', '-H', '127.0.0.1', '-p', '53101'], '53101', false],
  ['generic', true, ['run', 'dev'], '53101', true],
  ['vite', true, ['run', 'dev'], '54101', true],
] as const)('%s (starts several: %s) is given its ports', (framework, orchestrated, args, port, detectUrlFromOutput) => {
  // The page's port is 53101 and the back end's is 54101. The inherited `PORT` of 1 must be
  // replaced, while the unrelated `KEPT` must survive.
  const spec = previewLaunchSpec({ framework, orchestrated }, 53101, { PORT: '1', KEPT: 'yes' }, 54101);
  expect(spec).toMatchObject({ args, detectUrlFromOutput, preferredUrl: 'http://127.0.0.1:53101/' });
  // `PORT` is the only value here that varies by row: the orchestrated Vite script gets the back
  // end's 54101, the other rows get 53101.
  expect(spec.env).toMatchObject({
    ...{ PORT: port, VITE_PORT: '53101', API_PORT: '54101', KEPT: 'yes', VITE_API_PROXY_TARGET: 'http://127.0.0.1:54101' },
  });
});

test.each([
  [
    '[server] API listening at http://127.0.0.1:54103\n\x1b[32m[vite]  ➜  Local:   http://localhost:\x1b[1m53104\x1b[0m/\n',
    'http://127.0.0.1:53104/',
  ],
  ['api http://0.0.0.0:54103, page (http://[::1]:53103/app).', 'http://127.0.0.1:53103/app'],
  ['Local: http://example.com:53103/', ''],
  ['server at http://localhost:4000', ''],
])('the address in %j', (output, address) => {
  expect(previewUrlFromOutput(output, 53103)).toBe(address);
});

/**
 * `server` runs but has no page, and `down` has a page but no address yet; both must be refused as
 * targets, with different messages.
 */
const services = [
  { id: 'admin', url: 'http://127.0.0.1:53101/', previewable: true },
  { id: 'web', url: 'http://127.0.0.1:53102/', previewable: true },
  { id: 'server', url: 'http://127.0.0.1:53103/', previewable: false },
  { id: 'down', url: '', previewable: true },
];
const outside = '预览标签页只能打开已登记的应用预览服务';
// The columns are the typed target, the service of the tab it is typed in, and either `service
// path` or the error message. A full address may switch the service: port 53102 typed in an
// `admin` tab leads to `web`. `//example.com/x` starts like a path but names another host, so it
// is refused.
test.each([
  ['/orders?state=open#today', 'admin', 'admin /orders?state=open#today'],
  ['orders', 'admin', 'admin /orders'],
  ['', 'admin', 'admin /'],
  ['http://127.0.0.1:53102/profile', 'admin', 'web /profile'],
  ['http://127.0.0.1:53103/', 'admin', outside],
  ['http://127.0.0.1:59999/', 'admin', outside],
  ['//example.com/x', 'admin', outside],
  ['javascript:alert(1)', 'admin', outside],
  ['http://[', 'admin', '请输入有效的页面路径'],
  ['/', 'down', '当前端的预览服务尚未启动'],
])('from a tab to %j of %s: %s', (target, from, expected) => {
  const go = () => {
    const { serviceId, path } = resolvePreviewNavigation(target, from, services);
    return `${serviceId} ${path}`;
  };
  // A successful result contains a space followed by a slash, and none of the error messages does,
  // so this decides which kind of outcome a row expects.
  if (expected.includes(' /')) expect(go()).toBe(expected);
  else expect(go).toThrow(expected);
});
