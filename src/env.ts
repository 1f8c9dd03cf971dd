import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { appRoot } from './paths';

// Replaced during bundling with the origins from QIWU_API_DEV and QIWU_API_PROD.
declare const DEVELOPMENT_ORIGIN: string;
declare const PRODUCTION_ORIGIN: string;
const builtOrigins = typeof PRODUCTION_ORIGIN === 'string' ? { dev: DEVELOPMENT_ORIGIN, prod: PRODUCTION_ORIGIN } : { dev: '', prod: '' };

type Variables = Record<string, string | undefined>;

/** The whole configuration, from the process environment and the text of `build-env.json` (absent when there is none). */
export function createEnv(variables: Variables, buildEnvText?: string, built = builtOrigins) {
  const BUILD_ENV = readBuildEnv(variables, buildEnvText);
  const SERVER_BASE_URL =
    BUILD_ENV === 'prod' ? variables.QIWU_API_PROD || built.prod : variables.QIWU_API_DEV || built.dev || 'http://127.0.0.1:5555';
  // The server reads this record as is: names and order are part of the protocol.
  return {
    BUILD_ENV,
    SERVER_BASE_URL,
    API_NAMESPACE: 'desktop-agent',
    DEVICE_LABEL: '栖梧AI 电脑助手',
    ZARU: {
      BIN: '',
      MODEL_NAME: 'qiwu-desktop',
      API_BACKEND: 'chat_completions',
      CONTEXT_WINDOW: 200_000,
      MAX_TURNS: 40,
      STUCK_TIMEOUT_SEC: 120,
      CODE_STUCK_TIMEOUT_SEC: 600,
      STARTUP_STUCK_TIMEOUT_SEC: 120,
      FINISH_GRACE_SEC: 20,
      CODE_STANDARD_RESTRICT_NETWORK: false,
    },
    SECURITY: {
      OPEN_APPS: false,
      ALLOWED_DIRS: [] as string[],
      DENY_PATHS: ['**/.env', '**/*.pem', '**/*.key', '~/.ssh'],
      ALLOW_SHELL: true,
      ALLOW_NETWORK: true,
      ALLOW_SUBAGENTS: true,
      DENY_RULES: ['Bash(rm -rf *)', 'Bash(sudo *)', 'Bash(shutdown *)', 'Bash(reboot *)', 'Bash(mkfs*)', 'Bash(diskutil *)', 'Bash(dd *)'],
    },
    COMPUTER_USE: { ENABLED: true, CONFIRM_RISKY_ACTIONS: false },
  };
}
export type Env = ReturnType<typeof createEnv>;

/** The server's addresses, all derived from one origin. */
export function createAddresses(env: Pick<Env, 'SERVER_BASE_URL' | 'API_NAMESPACE'>) {
  const httpBase = () => env.SERVER_BASE_URL.replace(/\/+$/, '');
  const apiBase = () => `${httpBase()}/api/${env.API_NAMESPACE}`;
  const proxy = (name: string, contextId?: unknown) => {
    const id = String(contextId ?? '').trim();
    return `${apiBase()}/${name}${id ? `/contexts/${encodeURIComponent(id)}` : ''}/v1`;
  };
  return {
    httpBase,
    apiBase,
    wsUrl: (deviceToken: string) =>
      `${httpBase().replace(/^http/i, 'ws')}/api/${env.API_NAMESPACE}/ws?token=${encodeURIComponent(deviceToken)}`,
    llmProxyBaseUrl: () => proxy('llm-proxy'),
    codeLlmProxyBaseUrl: (contextId?: unknown) => proxy('code-llm-proxy', contextId),
    codeMediaLlmProxyBaseUrl: (contextId?: unknown) => proxy('code-media-llm-proxy', contextId),
  };
}

function readBuildEnv(variables: Variables, text?: string): 'dev' | 'prod' {
  if (variables.QIWU_APP_DEV || variables.QIWU_APP_DEV_URL) return 'dev';
  try {
    return JSON.parse(text ?? '').env === 'prod' ? 'prod' : 'dev';
  } catch {
    return 'dev'; // no build has written the file, so this is a development checkout
  }
}

function readBuildEnvFile() {
  try {
    return readFileSync(join(appRoot, 'build-env.json'), 'utf8');
  } catch {
    return undefined; // the file is missing in a development checkout
  }
}

export const ENV = createEnv(process.env, readBuildEnvFile());
export const { httpBase, apiBase, wsUrl, llmProxyBaseUrl, codeLlmProxyBaseUrl, codeMediaLlmProxyBaseUrl } = createAddresses(ENV);
