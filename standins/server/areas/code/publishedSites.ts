import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { strFromU8, unzipSync } from 'fflate';
import { typeOf } from '../../fileTypes';
import type { ServerKit } from '../../kit';

type Files = Record<string, Uint8Array>;

/** The folder that holds the start page of a package, which nobody builds here. */
const siteFolders = ['dist/', 'build/', 'public/', ''];

/** The files that visitors of a package may see; nothing when it has no start page that works as it is. */
export function siteFiles(zip: Buffer, isService: boolean): Files | undefined {
  const files = unzipSync(zip);
  // The root of a service holds its program.
  const folder = siteFolders.find(start => files[`${start}index.html`] && (start || !isService));
  // A page that names sources shows nothing until they are built.
  if (folder === undefined || /src="[^"]+\.(tsx?|jsx)"/.test(strFromU8(files[`${folder}index.html`]))) return undefined;
  const below = (start: string) =>
    Object.fromEntries(
      Object.entries(files).flatMap(([name, content]) => (name.startsWith(start) ? [[name.slice(start.length), content]] : [])),
    );
  return { ...below(folder), ...(folder === '' && below('public/')) };
}

/** Published sites, each at an address of its own, so that none can read what another one or the product has stored. */
export function publishedSites(kit: ServerKit) {
  const sites = new Map<string, { server: Server; files: Files }>();
  kit.onClose(() => {
    for (const { server } of sites.values()) {
      server.closeAllConnections();
      server.close();
    }
  });

  return {
    /** Shows the files of a project's version. `port` is where the site was before. */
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
          const found = Object.hasOwn(site.files, name) ? name : 'index.html';
          response.writeHead(200, { 'content-type': typeOf(found), 'x-content-type-options': 'nosniff' }).end(site.files[found]);
        }),
      };
      const listen = (wished: number) =>
        new Promise<void>((done, fail) => site.server.once('error', fail).listen(wished, '127.0.0.1', done));
      await listen(port).catch(() => listen(0)); // somebody else has the port now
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
