import { createServer } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

/** Listens briefly on 127.0.0.1 and returns the port; 0 picks any free port. */
function tryPort(port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer().unref();
    server.once('error', reject);
    server.listen(port, '127.0.0.1', () => {
      const address = server.address();
      server.close(() => resolve(typeof address === 'object' && address ? address.port : port));
    });
  });
}

export const freePort = () => tryPort(0);

/** Waits until a port is free again, for as long as killing its previous owner can take. */
export async function portReleased(port: number, limitMs = 4000) {
  for (const end = Date.now() + limitMs; Date.now() < end; await wait(100)) {
    const isFree = await tryPort(port).then(
      () => true,
      () => false,
    );
    if (isFree) return;
  }
}

const steadyPorts = new Map<string, number>();

/** The same port for the same name until the application quits, or another program takes it: what a page stores belongs to its address. */
export async function steadyPort(name: string): Promise<number> {
  const known = steadyPorts.get(name) ?? 0;
  if (known) await portReleased(known);
  const port = await tryPort(known).catch(freePort);
  steadyPorts.set(name, port);
  return port;
}
