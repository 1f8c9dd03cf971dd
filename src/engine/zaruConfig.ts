/*
 * Generates the engine's `config.toml` for one run and later strips the secrets from it. The
 * options and the kind of run decide the model, proxy address and sandbox profile. Tool servers
 * are first gathered as records, the application's own before those of the skill library, and one
 * formatter turns each record into a TOML table. Runs with the same home folder share the file, so
 * it must be written before the engine reads it, and the next run overwrites it. The cleaning
 * depends on the exact form in which the formatter writes variables.
 */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, recordOf } from '../../common/looseValues';
import { createAddresses, type Env } from '../env';
import { isFile } from '../pathKinds';
import { appRoot } from '../paths';
import { replaceFile } from '../replaceFile';
import { zaruHome } from './homeFolder';
import type { Security } from './securitySettings';
import { tomlArr, tomlKey, toToml } from './toml';
import type { RunKind, SandboxArg, ZaruTaskOptions } from './types';

/** The variable that holds the model proxy's key in the engine's environment. */
export const TOKEN_ENV = 'QIWU_DESKTOP_TOKEN';

interface BridgeConnection {
  url: string;
  token: string;
}
/** A connection whose token is valid until `end` is called. */
interface BridgeAccess extends BridgeConnection {
  end(): void;
}

/** Gives one run access to the loopback bridges that tool servers call; a bridge that isn't running has empty strings. */
export interface Bridges {
  computerUse(): BridgeAccess;
  mediaCapture(): BridgeAccess;
}
/**
 * Leaves out `end`: the writer only copies address and token, and ending the access stays with
 * whoever opened it.
 */
export type BridgeConnections = Record<keyof Bridges, BridgeConnection>;

/** The part of the skill library that the engine module uses. */
export interface EngineSkillLibrary {
  syncSkillsForUsage(usage: 'code' | 'desktop'): void;
  mcpServersForUsage(usage: 'code' | 'desktop'): { name: string; config: unknown }[];
}

const defaultContextWindow = 200_000;
const defaultToolTimeoutSec = 60;

const configFile = (homeDir?: string) => join(zaruHome(homeDir), 'config.toml');

/** Removes the tool servers' variables from the configuration file: they hold secrets, which no program needs once all runs have ended. */
export function removeConfigSecrets(homeDir?: string) {
  const file = configFile(homeDir);
  if (!isFile(file)) return;
  const text = readFileSync(file, 'utf8');
  // Works because `serverTable` puts all variables of a server on one line that starts with `env =
  // {`, and `toToml` escapes line breaks inside values. Spread over several lines, the secrets
  // would stay in the file. The model's `env_key` line doesn't match and is kept.
  const remaining = text.replace(/^env = \{.*\n/gm, '');
  if (remaining === text) return;
  try {
    replaceFile(file, remaining);
  } catch {
    rmSync(file); // a full disk; the next run writes the file anew
  }
}

/** Writes the engine's configuration file for the run that is about to start. */
export function createConfigWriter(deps: { env: Env; security: Security; skillLibrary: EngineSkillLibrary; homeDir?: string }) {
  const { env } = deps;
  const addresses = createAddresses(env);

  return function writeZaruConfig(options: ZaruTaskOptions, kind: RunKind, sandbox: SandboxArg, bridges: BridgeConnections) {
    const alias = env.ZARU.MODEL_NAME;
    // Only a code run may choose its model, and a blank id counts as none. The table keeps the
    // alias as its name, so that `default` still finds it: the id “ x ” gives `model = "x"` under
    // the alias.
    const model = (kind.isCode && options.modelId?.trim()) || alias;
    const baseUrl = kind.isCode ? addresses.codeLlmProxyBaseUrl(options.executionId) : addresses.llmProxyBaseUrl();
    const lines = [
      '# 由 栖梧AI 电脑助手 自动生成，请勿手改（改 env 后重启会覆盖）。',
      '[cli]',
      'auto_update = false',
      '',
      '[models]',
      `default = "${alias}"`,
      '',
      `[model.${alias}]`,
      `model = ${toToml(model)}`,
      `base_url = "${baseUrl}"`,
      'name = "栖梧AI 远程桌面"',
      `env_key = "${TOKEN_ENV}"`,
      `api_backend = "${env.ZARU.API_BACKEND}"`,
      `context_window = ${Number(env.ZARU.CONTEXT_WINDOW) || defaultContextWindow}`,
      '',
      ...(sandbox === 'off' ? [] : ['[sandbox]', `profile = "${sandbox}"`, '']),
      '[features]',
      'telemetry = false',
      '',
    ];
    // A standard code run gets none of the user's servers; `ownServers` also leaves out computer
    // use and skills for it.
    const tables = [...ownServers(options, kind, bridges), ...(kind.standardCode ? [] : userServers(kind))];
    replaceFile(configFile(deps.homeDir), lines.join('\n') + tables.map(serverTable).join(''));
  };

  function ownServers(options: ZaruTaskOptions, kind: RunKind, { computerUse, mediaCapture: media }: BridgeConnections): ToolServer[] {
    const token = options.deviceToken;
    const apiBase = addresses.apiBase();
    // All three values are needed. The chain may yield a string or `undefined` instead of a
    // boolean, hence the `!!` where it is used.
    const hasInteraction = kind.isCode && options.interactionUrl && options.sessionId && options.executionId;
    // Values are turned into text only when the table is written: an absent option becomes an
    // empty string, a flag “true” or “false”. Release history, project publishing and
    // collaboration are on unless the option is `false`; the two template tools are off unless it
    // is `true`.
    const servers: (ToolServer | false)[] = [
      !kind.standardCode &&
        deps.security.getSecuritySettings().allowComputerUse &&
        ownServer('qiwu-computer-use', 120, {
          QIWU_CONFIRM_URL: env.COMPUTER_USE.CONFIRM_RISKY_ACTIONS ? options.confirmUrl : '',
          QIWU_COMPUTER_USE_READONLY: '0',
          QIWU_COMPUTER_USE_BRIDGE_URL: computerUse.url,
          QIWU_COMPUTER_USE_BRIDGE_TOKEN: computerUse.token,
        }),
      !kind.standardCode && ownServer('qiwu-skills', 60, { QIWU_SKILLS_API_BASE: apiBase, [TOKEN_ENV]: token }),
      ownServer('qiwu-media', 110, {
        QIWU_MEDIA_API_BASE: apiBase,
        QIWU_MEDIA_LLM_PROXY_BASE: addresses.codeMediaLlmProxyBaseUrl(kind.isCode ? options.executionId : ''),
        [TOKEN_ENV]: token,
        QIWU_MEDIA_BRIDGE_URL: media.url,
        QIWU_MEDIA_BRIDGE_TOKEN: media.token,
        QIWU_MEDIA_OUTPUT_DIR: options.cwd,
      }),
      !!hasInteraction &&
        ownServer('qiwu-code-interaction', 1800, {
          QIWU_CODE_INTERACTION_URL: options.interactionUrl,
          QIWU_CODE_SESSION_ID: options.sessionId,
          QIWU_CODE_EXECUTION_ID: options.executionId,
          QIWU_CODE_API_BASE: apiBase,
          [TOKEN_ENV]: token,
          QIWU_CODE_PROJECT_ID: options.projectId,
          QIWU_CODE_PUBLISH_SECRET: options.publishSecret,
          QIWU_CODE_RELEASE_HISTORY_ENABLED: options.releaseHistoryToolEnabled !== false,
          QIWU_CODE_PUBLISH_PROJECT_ENABLED: options.publishProjectToolEnabled !== false,
          QIWU_CODE_COLLABORATION_ENABLED: options.collaborationToolEnabled !== false,
          QIWU_CODE_TEMPLATE_SUBMISSION_ENABLED: options.templateSubmissionToolEnabled === true,
          QIWU_CODE_TEMPLATE_HISTORY_ENABLED: options.templateHistoryToolEnabled === true,
        }),
    ];
    return servers.filter(server => server !== false);
  }

  function userServers({ isCode }: RunKind): ToolServer[] {
    // The whole list is built inside this block, so one entry that throws costs the run all of the
    // user's servers.
    try {
      return deps.skillLibrary
        .mcpServersForUsage(isCode ? 'code' : 'desktop')
        .filter(({ name }) => !ownPrograms.has(name)) // a table written twice would make the whole file unreadable
        .map(({ name, config }) => userServer(name, recordOf(config)));
    } catch {
      return []; // the run continues without the user's servers
    }
  }
}

interface ToolServer {
  name: string;
  /**
   * Finished TOML lines that go into the table as they are, so whoever builds them must do the
   * quoting.
   */
  launch: string[];
  /**
   * Raw values, in contrast to `launch`; `serverTable` quotes them.
   */
  env: Record<string, unknown>;
  timeoutSec: number;
}

/** The application's own tool servers and their programs in `build/servers`. */
const ownPrograms = new Map([
  ['qiwu-computer-use', 'computer-use'],
  ['qiwu-skills', 'skills'],
  ['qiwu-media', 'media'],
  ['qiwu-code-interaction', 'code-interaction'],
]);

export const systemServerNames = [...ownPrograms.keys()];

/**
 * The name must be a key of `ownPrograms`, or the path would end in `undefined.js`. The command is
 * the application's own executable; `ELECTRON_RUN_AS_NODE` makes it run the script as plain Node
 * instead of opening the application again.
 */
function ownServer(name: string, timeoutSec: number, env: Record<string, unknown>): ToolServer {
  const program = join(appRoot, 'build', 'servers', `${ownPrograms.get(name)}.js`);
  return {
    name,
    launch: [`command = ${toToml(process.execPath)}`, `args = ${tomlArr([program])}`],
    env: { ELECTRON_RUN_AS_NODE: '1', ...env },
    timeoutSec,
  };
}

function userServer(name: string, config: Record<string, unknown>): ToolServer {
  const args = Array.isArray(config.args) && config.args.length > 0 ? [`args = ${tomlArr(config.args)}`] : [];
  // An absent or non-numeric value gives NaN and 0.5 is cut to 0; both fall back to 60 seconds
  // below, as does an infinite value. “90.7” becomes 90.
  const timeoutSec = Math.trunc(Number(config.tool_timeout_sec));
  // An address wins over a command, and `args` is then ignored.
  return {
    name,
    launch: config.url ? [`url = ${toToml(config.url)}`] : [`command = ${toToml(config.command)}`, ...args],
    env: isRecord(config.env) ? config.env : {},
    timeoutSec: timeoutSec > 0 && Number.isFinite(timeoutSec) ? timeoutSec : defaultToolTimeoutSec,
  };
}

function serverTable({ name, launch, env, timeoutSec }: ToolServer) {
  // Keys are quoted where needed and values become strings in any case: `A.B` with the number 1
  // gives `"A.B" = "1"`.
  const entries = Object.entries(env).map(([key, value]) => `${tomlKey(key)} = ${toToml(value)}`);
  // The empty first and last entries set each table off by a blank line and end it with a line
  // break, so tables can be joined without a separator.
  return [
    '',
    `[mcp_servers.${tomlKey(name)}]`,
    ...launch,
    ...(entries.length > 0 ? [`env = { ${entries.join(', ')} }`] : []),
    'enabled = true',
    `tool_timeout_sec = ${timeoutSec}`,
    '',
  ].join('\n');
}
