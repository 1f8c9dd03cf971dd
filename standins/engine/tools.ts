/*
 * Builds the engine's built-in tools for commands, files and web addresses, and adds those of the
 * background tasks. File tools get their path from the permissions object, commands are checked
 * there before they start, and web fetches depend on the network flag. A command's output is
 * gathered in one place and then either awaited or handed to the background tasks. Refusals are
 * thrown, while a failing command resolves with its output and exit code.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { BackgroundTasks } from './backgroundTasks';
import type { ToolDefinition } from './model';
import type { Permissions } from './permissions';

// biome-ignore lint/suspicious/noExplicitAny: written by the model, and read by each tool
export type Input = Record<string, any>;

export interface Tool extends ToolDefinition {
  /** The tool's original name, if it comes from a tool server. */
  serverTool?: string;
  /**
   * May return a plain value or a promise, so callers have to await it.
   */
  run(input: Input, signal?: AbortSignal): unknown;
}

/**
 * Counted in characters. Command output keeps its end within this limit, while shorten keeps the
 * start of a text.
 */
const maxOutputLength = 30_000;

/**
 * Builds a JSON schema from names and types: a required path of type string gives properties {
 * path: { type: 'string' } } and required ['path'].
 */
const inputs = (required: Record<string, string>, optional: Record<string, string> = {}) => ({
  type: 'object',
  properties: Object.fromEntries(Object.entries({ ...required, ...optional }).map(([name, type]) => [name, { type }])),
  required: Object.keys(required),
});

/** The engine's built-in tools. */
export function ownTools({
  cwd,
  permissions,
  tasks,
  hasNetwork,
}: {
  cwd: string;
  permissions: Permissions;
  tasks: BackgroundTasks;
  hasNetwork: boolean;
}): Tool[] {
  function startCommand(command: string) {
    permissions.checkCommand(command);
    // Stays in the engine's process group, so that a signal to the group also reaches the command's children.
    const child = spawn(command, { shell: true, cwd, stdio: ['ignore', 'pipe', 'pipe'] });
    return { child, output: collectOutput(child) };
  }

  return [
    {
      name: 'run_terminal_command',
      description: 'Runs a shell command in the working folder. With background true it answers at once with a task id.',
      parameters: inputs({ command: 'string' }, { background: 'boolean', timeout_sec: 'number' }),
      // The timeout, 120 seconds by default, and the abort signal apply only to a command that is
      // waited for. A background command ends by itself or through the stop function given to the
      // tasks.
      async run({ command, background, timeout_sec = 120 }, signal) {
        const { child, output } = startCommand(String(command));
        if (background) return tasks.add({ kind: 'command', description: command, done: output, stop: () => child.kill() });
        const stop = () => child.kill('SIGKILL');
        const timer = setTimeout(stop, timeout_sec * 1000);
        signal?.addEventListener('abort', stop, { once: true });
        // Without clearing it, the timer would keep the process alive after the command has ended.
        return output.finally(() => clearTimeout(timer));
      },
    },
    {
      name: 'read_file',
      description: 'Reads a text file.',
      parameters: inputs({ path: 'string' }),
      run: ({ path }) => readFileSync(permissions.readable(path), 'utf8'),
    },
    {
      name: 'write_file',
      description: 'Writes a text file, with its folders.',
      parameters: inputs({ path: 'string', content: 'string' }),
      run({ path, content }) {
        const file = permissions.writable(path);
        mkdirSync(dirname(file), { recursive: true });
        writeFileSync(file, String(content));
        return `wrote ${file}`;
      },
    },
    {
      name: 'edit_file',
      description: 'Replaces a text that occurs exactly once in a file.',
      parameters: inputs({ path: 'string', old_text: 'string', new_text: 'string' }),
      run({ path, old_text, new_text }) {
        const file = permissions.writable(path);
        // A text that occurs n times splits the file into n + 1 pieces, so exactly two pieces mean
        // one match. Joining them also inserts new_text literally, where a string replace would
        // interpret patterns such as $&.
        const pieces = readFileSync(permissions.readable(path), 'utf8').split(old_text);
        if (pieces.length !== 2) throw new Error(`old_text occurs ${pieces.length - 1} times`);
        writeFileSync(file, pieces.join(new_text));
        return `changed ${file}`;
      },
    },
    {
      name: 'list_dir',
      description: 'Lists a folder; folders end with a slash.',
      parameters: inputs({}, { path: 'string' }),
      run: ({ path = '.' }) =>
        readdirSync(permissions.readable(path), { withFileTypes: true })
          .map(entry => entry.name + (entry.isDirectory() ? '/' : ''))
          .join('\n') || '(empty)',
    },
    {
      name: 'web_fetch',
      description: 'Fetches an http(s) address as text.',
      parameters: inputs({ url: 'string' }),
      async run({ url }, signal) {
        if (!hasNetwork) throw new Error('permission denied by sandbox: no network');
        // An HTTP error such as 404 isn't thrown; the status stands in the first line of the
        // result.
        const response = await fetch(url, { signal });
        return `${response.status}\n${await response.text()}`;
      },
    },
    ...tasks.tools,
  ];
}

/** Everything a command writes, with its exit code when that is not 0. */
function collectOutput(child: ChildProcess): Promise<string> {
  let output = '';
  const add = (data: Buffer) => {
    // Trimmed at each chunk, so memory stays bounded however much the command writes. Both streams
    // share this text in order of arrival.
    output = (output + data).slice(-maxOutputLength);
  };
  child.stdout?.on('data', add);
  child.stderr?.on('data', add);
  return new Promise(resolve => {
    child.on('error', error => resolve(error.message));
    // Waits for close, not exit, because output can still arrive after the exit. A command ended
    // by a signal has no code, so it shows as [exit SIGKILL].
    child.on('close', (code, signal) => resolve(code === 0 ? output || '(no output)' : `${output}\n[exit ${code ?? signal}]`));
  });
}

/**
 * A text of 30,500 characters keeps its first 30,000, followed by a note of 500 more.
 */
export const shorten = (text: string) =>
  text.length > maxOutputLength ? `${text.slice(0, maxOutputLength)}\n[${text.length - maxOutputLength} more characters]` : text;
