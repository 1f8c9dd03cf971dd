import { resolve } from 'node:path';
import { startServer } from './index';

/** `node build/standins/server.js --data <folder> [--port <port>]`; prints its origin once it listens. */
const argument = (name: string) => process.argv[process.argv.indexOf(name) + 1 || process.argv.length];

async function run() {
  const port = argument('--port');
  const server = await startServer({ data: resolve(argument('--data') ?? '.data'), port: port === undefined ? undefined : Number(port) });
  console.log(server.origin);
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void server.close().then(() => process.exit()));
}
run().catch(error => {
  console.error(error.message);
  process.exit(1);
});
