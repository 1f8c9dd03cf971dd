/*
 * Runs the user's shells in pseudo-terminals and keeps a bounded copy of their output. Creating a
 * terminal tries the candidate shells in turn, lists the first that starts and makes it active;
 * from then on its output goes both to the stored text and to the page. An ended shell stays
 * listed so that its output can still be read, but it takes no more input. Terminals are taken off
 * the list before their processes are ended, which stops late output from being pushed.
 */
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';
import type { IPty } from '@lydell/node-pty';
import { maxTerminalOutput } from '../../common/canvas';
import { stringEnvironment } from '../code';
import { publicText } from '../engine';
import type { Canvas } from './canvas';
import type { CanvasTerminal } from './canvasContext';

type Variables = Record<string, string | undefined>;

/**
 * The most characters one write passes on; anything beyond is cut off.
 */
const maxWrite = 65_536;

/** The shells to try, in this order. */
function canvasShellCandidates(environment: Variables, platform: string = process.platform): string[] {
  // On Windows the names are returned unchecked; startShell moves on when one does not start. The
  // Set removes the repetition when both COMSPEC values are equal.
  if (platform === 'win32')
    return [
      ...new Set([environment.COMSPEC, process.env.COMSPEC, 'powershell.exe', 'cmd.exe'].filter(name => name !== undefined && name !== '')),
    ] as string[];
  const folders = (environment.PATH ?? '').split(delimiter).filter(Boolean);
  // A bare name is looked up in the PATH folders, and the first executable match wins. One that is
  // not found stays relative and is dropped by the filter below.
  const resolveExecutable = (name: string) =>
    isAbsolute(name) ? name : (folders.map(folder => join(folder, name)).find(isExecutable) ?? name);
  const names = [environment.SHELL, process.env.SHELL, '/bin/zsh', '/bin/bash', '/bin/sh'].filter((name): name is string => !!name);
  // Duplicates are removed after resolving, so a SHELL of `bash` found as `/bin/bash` and the
  // fixed `/bin/bash` are tried once.
  return [...new Set(names.map(resolveExecutable))].filter(path => isAbsolute(path) && isExecutable(path));
}

function isExecutable(path: string) {
  try {
    accessSync(path, constants.X_OK);
    // Folders can carry the execute permission too, so the access check alone would accept them.
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/**
 * Zero and anything that is not a number take the fallback; the rest is rounded, then clamped. For
 * columns (80, 20, 500), 0 gives 80, 5 gives 20, 99.6 gives 100 and 1000 gives 500.
 */
const sizeWithin = (value: unknown, fallback: number, min: number, max: number) =>
  Math.min(max, Math.max(min, Math.round(Number(value) || fallback)));

export type Terminals = ReturnType<typeof createTerminals>;

/** The user's shells in the application's folder. Their output is passed through unchanged. */
export function createTerminals({ context, deps, publicState, pushState, pushTerminalData }: Canvas, shells = canvasShellCandidates) {
  const byId = (id: unknown) => context.terminals.find(terminal => terminal.id === id);
  // Writing, resizing and clearing fall back to the active terminal for an unknown ID. Activating
  // and closing need an exact match.
  const byIdOrActive = (id: unknown) => byId(id) ?? byId(context.activeTerminalId);
  // An ended shell is skipped because the system may have given its process ID to another process.
  const end = ({ process: shell, running }: CanvasTerminal) => running && deps.terminateProcessTree(shell.pid, ['SIGTERM', 'SIGHUP']);

  function append(terminal: CanvasTerminal, data: string) {
    if (!data) return;
    // Keeps the end of the output, so the oldest text goes first once the limit is reached.
    terminal.output = (terminal.output + data).slice(-maxTerminalOutput);
    if (context.terminals.includes(terminal)) pushTerminalData(terminal.id, data);
  }

  function startShell(): IPty {
    // The native module is loaded with the first terminal, not at the application's start.
    const { spawn }: typeof import('@lydell/node-pty') = require('@lydell/node-pty');
    // The same environment serves to find the shells and to run them.
    const env = shellEnvironment(stringEnvironment(deps.loginShellEnvironment()));
    let reason = '未找到可用的 shell';
    for (const shell of shells(env)) {
      const args = process.platform === 'win32' ? (/powershell/i.test(shell) ? ['-NoLogo'] : []) : ['-l'];
      try {
        return spawn(shell, args, { name: 'xterm-256color', cols: 120, rows: 28, cwd: context.projectCwd, env });
      } catch (error) {
        // If no candidate starts, the error carries the reason of the last one; the initial text
        // remains only when there were no candidates.
        reason = publicText((error as Error).message);
        deps.log('error', `[code-terminal] ${shell} 启动失败：${reason}`);
      }
    }
    throw new Error(`终端启动失败：${reason}`);
  }

  function createCanvasTerminal() {
    if (!context.projectCwd) throw new Error('请先打开一个本地应用');
    const id = deps.nextId('terminal');
    // Started before the list is touched, so a failure leaves no terminal without a process
    // behind.
    const shell = startShell();
    const terminal: CanvasTerminal = { id, name: `终端 ${context.terminals.length + 1}`, process: shell, output: '', running: true };
    context.terminals.push(terminal);
    context.activeTerminalId = id;
    shell.onData(data => append(terminal, data));
    shell.onExit(({ exitCode, signal }) => {
      terminal.running = false;
      // A signal takes precedence over the exit code; a signal of 0 or none counts as a normal
      // exit.
      append(terminal, `\r\n\x1b[90m终端已结束${signal ? `（信号 ${signal}）` : `，退出码 ${exitCode ?? 0}`}\x1b[0m\r\n`);
      pushState();
    });
    pushState();
    return publicState();
  }

  return {
    createCanvasTerminal,

    writeCanvasTerminal(terminalId: string, data: unknown) {
      const terminal = byIdOrActive(terminalId);
      if (!terminal) throw new Error('终端不存在');
      if (!terminal.running) throw new Error('终端已经结束，请新建终端');
      const text = String(data ?? '').slice(0, maxWrite);
      if (text) terminal.process.write(text);
      return { written: Boolean(text) };
    },

    resizeCanvasTerminal(terminalId: string, wantedColumns: unknown, wantedRows: unknown) {
      const terminal = byIdOrActive(terminalId);
      if (!terminal?.running) return { resized: false };
      const columns = sizeWithin(wantedColumns, 80, 20, 500);
      const rows = sizeWithin(wantedRows, 24, 5, 200);
      try {
        terminal.process.resize(columns, rows);
      } catch {
        return { resized: false }; // the shell has just exited
      }
      // Returns the size applied after clamping, which may differ from the one asked for.
      return { resized: true, columns, rows };
    },

    clearCanvasTerminal(terminalId: string) {
      const terminal = byIdOrActive(terminalId);
      if (!terminal) return { cleared: false };
      // Clears the stored copy only; the shell keeps running and is sent nothing.
      terminal.output = '';
      pushState();
      return { cleared: true, terminalId: terminal.id };
    },

    activateCanvasTerminal(terminalId: string) {
      if (byId(terminalId)) context.activeTerminalId = terminalId;
      pushState();
      return publicState();
    },

    closeCanvasTerminal(terminalId: string) {
      const closed = byId(terminalId);
      if (!closed) return publicState();
      const { terminals } = context;
      const at = terminals.indexOf(closed);
      terminals.splice(at, 1);
      end(closed);
      if (terminals.length === 0) {
        context.activeTerminalId = '';
        return createCanvasTerminal();
      }
      // Renumbering keeps the names consecutive, so the next terminal, named after the list's
      // length plus one, cannot repeat a name.
      for (const [index, terminal] of terminals.entries()) terminal.name = `终端 ${index + 1}`;
      if (context.activeTerminalId === terminalId) context.activeTerminalId = (terminals[at] ?? terminals[at - 1]).id;
      pushState();
      return publicState();
    },

    destroyCanvasTerminals() {
      const { terminals } = context;
      // The list is replaced before the shells are ended, so `append` no longer finds them in it
      // and pushes nothing.
      context.terminals = [];
      context.activeTerminalId = '';
      for (const terminal of terminals) end(terminal);
    },
  };
}

function shellEnvironment(environment: Record<string, string>): Record<string, string> {
  const { LC_ALL, LC_CTYPE, LANG } = environment;
  // An application started from the desktop may have no locale, and shells would then show Chinese as escape codes.
  const characters: Record<string, string> =
    LC_ALL || LC_CTYPE || LANG ? {} : { LC_CTYPE: process.platform === 'darwin' ? 'UTF-8' : 'C.UTF-8' };
  // The terminal variables come last and override inherited ones; TERM has to agree with the name
  // given to `spawn`.
  return { ...environment, ...characters, TERM: 'xterm-256color', COLORTERM: 'truecolor', TERM_PROGRAM: 'QiwuheAI' };
}
