import type { CustomScheme } from 'electron';
import type { Protocol } from '../chromium/protocol';

/** The address through which page scripts request the application's schemes; see `pages/schemes.ts`. */
export const schemeProxyUrl = 'https://desktop-schemes.invalid/';

type Handler = (request: Request) => Response | Promise<Response>;

/** A session's custom schemes. Chromium doesn't know them, so their requests are intercepted. */
export class ProtocolHandlers {
  readonly #handlers = new Map<string, Handler>();

  constructor(private readonly onChange: () => void) {}

  handle(scheme: string, handler: Handler) {
    if (this.#handlers.has(scheme)) throw new Error(`The scheme ${scheme} has been registered already`);
    this.#handlers.set(scheme, handler);
    this.onChange();
  }
  unhandle(scheme: string) {
    this.#handlers.delete(scheme);
    this.onChange();
  }
  isProtocolHandled = (scheme: string) => this.#handlers.has(scheme);

  schemes = () => [...this.#handlers.keys()];
  patterns = (): Protocol.Fetch.RequestPattern[] =>
    this.#handlers.size ? [...this.schemes().map(scheme => ({ urlPattern: `${scheme}:*` })), { urlPattern: `${schemeProxyUrl}*` }] : [];

  /** The response to a request for one of the schemes, in the protocol's format. */
  async answer(
    { url, method, headers, postData }: Pick<Protocol.Network.Request, 'url' | 'method' | 'headers' | 'postData'>,
    initiatorOrigin?: string,
  ) {
    const asked = url.startsWith(schemeProxyUrl) ? url.slice(schemeProxyUrl.length).replace('/', '://') : url;
    const handler = this.#handlers.get(asked.slice(0, asked.indexOf(':')));
    if (!handler) return undefined;
    const response = await handler(Object.assign(new Request(asked, { method, headers, body: postData }), { initiatorOrigin }));
    return {
      responseCode: response.status,
      responseHeaders: [
        ...Array.from(response.headers, ([name, value]) => ({ name, value })).filter(({ name }) => name !== 'access-control-allow-origin'),
        { name: 'access-control-allow-origin', value: '*' },
      ],
      body: Buffer.from(await response.arrayBuffer()).toString('base64'),
    };
  }
}

const privileged: CustomScheme[] = [];
/** Called once, before the application is ready. */
export function registerSchemesAsPrivileged(schemes: CustomScheme[]) {
  if (privileged.length > 0) throw new Error('protocol.registerSchemesAsPrivileged can be called once only');
  privileged.push(...schemes);
}
