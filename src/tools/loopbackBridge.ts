import { recordOf } from '../../common/looseValues';
import { bearerToken, createLoopbackService, readBody, reply } from '../loopbackService';

export interface BridgeConnection {
  url: string;
  token: string;
}

/** A connection whose token is valid until `end` is called. */
export interface BridgeAccess extends BridgeConnection {
  end(): void;
}

export type BridgeRequest = Record<string, unknown>;

const closed: BridgeConnection = { url: '', token: '' };
const maxRequestBytes = 1024 * 1024;

/**
 * What a tool server asks of the main process: JSON records at one path. Each engine run gets a token of its own. An error thrown by `answer`
 * is returned to the caller as a message.
 */
export function createLoopbackBridge({ path, answer }: { path: string; answer(request: BridgeRequest): Promise<unknown> }) {
  let connection = closed;
  const service = createLoopbackService<'engine run' | 'application'>(async (request, response) => {
    const refuse = (status: number) => response.writeHead(status, { connection: 'close' }).end();
    if (!service.callerWith(bearerToken(request))) return refuse(401);
    if (request.url !== path) return refuse(404);
    if (request.method !== 'POST') return refuse(405);
    try {
      const asked = recordOf(JSON.parse((await readBody(request, maxRequestBytes)) || '{}'));
      reply(response, 200, await answer(asked));
    } catch (error) {
      reply(response, 500, { error: error instanceof Error ? error.message : String(error) });
    }
  });

  return {
    /** Resolves once the bridge is listening; repeated calls return the same connection. */
    async start(): Promise<BridgeConnection> {
      const url = (await service.start()) + path;
      if (connection.url !== url) connection = { url, token: service.admit('application').token };
      return connection;
    },
    /** The application's own connection, which never leaves this process. Both fields are empty while the bridge isn't running. */
    connection: () => connection,
    /** Admits the tool servers of one engine run. */
    admitRun(): BridgeAccess {
      if (!connection.url) return { ...closed, end() {} };
      return { url: connection.url, ...service.admit('engine run') };
    },
    async stop() {
      connection = closed;
      await service.stop();
    },
  };
}
