import type { PreviewService } from './previewServices';

type Variables = Record<string, string | undefined>;

const loopback = (port: number) => `http://127.0.0.1:${port}`;

/**
 * How to start a service on its ports. The package's script is not changed: the ports are passed as environment variables and, where safe,
 * as flags.
 */
export function previewLaunchSpec(
  { orchestrated, framework }: Pick<PreviewService, 'orchestrated' | 'framework'>,
  frontendPort: number,
  environment: Variables = {},
  backendPort = frontendPort,
) {
  // Flags would go to the orchestrating program instead of the front end.
  const fullStack = orchestrated && framework !== 'generic';
  const front = String(frontendPort);
  const back = String(backendPort);
  const flags = {
    vite: ['--', '--host', '127.0.0.1', '--port', front, '--strictPort'],
    next: ['--', '-H', '127.0.0.1', '-p', front],
    generic: [],
  };
  const env: Variables = {
    ...environment,
    HOST: '127.0.0.1',
    PORT: fullStack ? back : front,
    VITE_PORT: front,
    FRONTEND_PORT: front,
    CLIENT_PORT: front,
    API_PORT: back,
    BACKEND_PORT: back,
    SERVER_PORT: back,
    VITE_API_URL: `${loopback(backendPort)}/api`,
    VITE_API_BASE_URL: `${loopback(backendPort)}/api`,
    VITE_API_PROXY_TARGET: loopback(backendPort),
    VITE_BACKEND_URL: loopback(backendPort),
    BROWSER: 'none',
  };
  return {
    command: 'npm',
    args: ['run', 'dev', ...(fullStack ? [] : flags[framework])],
    env,
    preferredUrl: `${loopback(frontendPort)}/`,
    /** The address must be parsed from the server's output. */
    detectUrlFromOutput: fullStack || framework === 'generic',
  };
}

const localAddress = /https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1\]):\d+(?:\/\S*)?/gi;
const announces = /(^|\s)(local|vite|next)[\s:]|ready in/i;

/** The page address that a server prints; empty if it prints no local address. */
export function previewUrlFromOutput(output: string, preferredPort: number): string {
  const found = output
    .replace(/\x1b\[[0-?]*[ -/]*[@-~]/g, '')
    .split(/\r?\n/)
    .flatMap(line =>
      (line.match(localAddress) ?? []).flatMap(text => {
        const url = parse(text.replace(/[),.;]+$/, ''));
        if (!url) return [];
        url.hostname = '127.0.0.1';
        return [{ url, isAnnounced: announces.test(line.trim()) }];
      }),
    );
  const portOf = ({ port, protocol }: URL) => Number(port || (protocol === 'https:' ? 443 : 80));
  const best = found.find(({ url }) => portOf(url) === preferredPort) ?? found.find(({ isAnnounced }) => isAnnounced);
  return best?.url.href ?? '';
}

const parse = (text: string, base?: string) => (URL.canParse(text, base) ? new URL(text, base) : undefined);

/** The origin of a service's page, if it has one. */
export const serviceOrigin = ({ url }: Pick<PreviewService, 'url'>) => (url && parse(url)?.origin) || undefined;

type Navigable = Pick<PreviewService, 'id' | 'url' | 'previewable'>;

/** A tab may navigate to a path of its own service, or to another front end of the same application. */
export function resolvePreviewNavigation(rawTarget: string, currentServiceId: string, services: readonly Navigable[]) {
  const current = services.find(({ id }) => id === currentServiceId);
  if (!current?.url) throw new Error('当前端的预览服务尚未启动');
  const target = String(rawTarget ?? '').trim() || '/';
  const url = parse(/^(\/|[a-z][a-z0-9+.-]*:)/i.test(target) ? target : `/${target}`, current.url);
  if (!url) throw new Error('请输入有效的页面路径');
  const service = services.find(entry => entry.previewable !== false && serviceOrigin(entry) === url.origin);
  if (!service) throw new Error('预览标签页只能打开已登记的应用预览服务');
  return { serviceId: service.id, path: url.pathname + url.search + url.hash, url: url.href };
}

/** Whether a service has stopped responding properly. */
export async function previewNeedsRestart(url: string, request: typeof fetch = fetch): Promise<boolean> {
  if (!url) return true;
  return (await statusOf(url, AbortSignal.timeout(3000), request)) >= 500;
}

/** The HTTP status of one request; no response counts as a server error. */
export async function statusOf(url: string, signal: AbortSignal, request: typeof fetch = fetch): Promise<number> {
  try {
    const answer = await request(url, { signal, redirect: 'manual' });
    answer.body?.cancel().catch(() => {}); // only the status counts
    return answer.status;
  } catch {
    return 503;
  }
}
