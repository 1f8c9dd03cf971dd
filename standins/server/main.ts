import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { company, developmentPassword } from './company';
import { startServer } from './index';

/**
 * `node build/standins/server.js --data <folder> [--port <port>]` prints its origin once it listens, then how to sign in. With
 * `--while-stdin` it exits when its standard input closes. With `--missing` it only lists the operations that it doesn't implement yet.
 */
const argument = (name: string) => process.argv[process.argv.indexOf(name) + 1 || process.argv.length];

async function run() {
  const missing = process.argv.includes('--missing');
  const port = missing ? '0' : argument('--port');
  const ui = join(__dirname, '../ui');
  const server = await startServer({
    data: resolve(argument('--data') ?? '.data'),
    port: port === undefined ? undefined : Number(port),
    ui: existsSync(ui) ? ui : undefined,
  });
  if (missing) {
    console.log(server.missingOperations().join('\n') || 'Every operation is implemented.');
    return server.close();
  }
  const [account] = company(server.kit).accounts;
  console.log(server.origin);
  console.log(`登录：${account.phone}，密码 ${developmentPassword()}；操作页：${server.origin}/operator`);
  const end = () => void server.close().then(() => process.exit());
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, end);
  if (process.argv.includes('--while-stdin')) process.stdin.once('end', end).resume();
}
run().catch(error => {
  console.error(error.message);
  process.exit(1);
});
