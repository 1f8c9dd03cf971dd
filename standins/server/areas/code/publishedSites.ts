import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { unzipSync } from 'fflate';
import { typeOf } from '../../fileTypes';
import type { ServerKit } from '../../kit';
import { bundlePage, type Files } from './bundlePage';

/** Folders that can hold a start page which needs no build. */
const builtFolders = ['dist/', 'build/', 'public/'];

/** The files that visitors of a package may see; undefined if it has no start page. */
export async function siteFiles(zip: Buffer, isService: boolean): Promise<Files | undefined> {
  const files = unzipSync(zip);
  const below = (start: string): Files =>
    Object.fromEntries(
      Object.entries(files).flatMap(([name, content]) => (name.startsWith(start) ? [[name.slice(start.length), content]] : [])),
    );
  const folder = builtFolders.find(start => files[`${start}index.html`]);
  if (folder) return below(folder);
  if (!files['index.html']) return undefined;
  const built = await bundlePage(files);
  if (built) return { ...below('public/'), ...built };
  // A service's root folder holds its server code, which must not be served.
  return isService ? undefined : { ...files, ...below('public/') };
}

/** Published sites, each on its own origin, so that none can read the browser storage of another site or of the product. */
export function publishedSites(kit: ServerKit) {
  const sites = new Map<string, { server: Server; files: Files }>();
  kit.onClose(() => {
    for (const { server } of sites.values()) {
      server.closeAllConnections();
      server.close();
    }
  });

  return {
    /** Serves the files of a project's version, on its previous `port` if that is free. */
    async open(projectId: string, files: Files, port = 0): Promise<number> {
      const known = sites.get(projectId);
      if (known) {
        known.files = files;
        return (known.server.address() as AddressInfo).port;
      }
      const site = {
        files,
        server: createServer(({ url = '/' }, response) => {
          const name = decode(url.split('?')[0]).slice(1) || 'index.html';
          if (name.startsWith('api/'))
            return void response
              .writeHead(501, { 'content-type': 'application/json' })
              .end('{"error":"开发服务器只提供页面，不运行应用的后端"}');
          const found = Object.hasOwn(site.files, name) ? name : 'index.html';
          response.writeHead(200, { 'content-type': typeOf(found), 'x-content-type-options': 'nosniff' }).end(site.files[found]);
        }),
      };
      const listen = (wished: number) =>
        new Promise<void>((done, fail) => site.server.once('error', fail).listen(wished, '127.0.0.1', done));
      await listen(port).catch(() => listen(0)); // the previous port is in use
      site.server.unref();
      sites.set(projectId, site);
      return (site.server.address() as AddressInfo).port;
    },
  };
}

function decode(path: string) {
  try {
    return decodeURIComponent(path);
  } catch {
    return '/';
  }
}
