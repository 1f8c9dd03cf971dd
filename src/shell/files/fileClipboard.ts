/*
 * Copies files in the way the platform needs: through AppleScript on macOS, through PowerShell on
 * Windows, and elsewhere by writing a URI list to the clipboard object that the caller passes in.
 * The paths are cleaned up once, before the platform is chosen. Failures of the started program
 * reject the returned promise.
 */
import { execFile as runProgram } from 'node:child_process';
import { pathToFileURL } from 'node:url';
import { windowsPowerShellEnvironment } from '../windowsPowerShell';

// Uses aliases: with a plain file reference, the Finder would only get the path as text.
export const MAC_COPY_FILES_SCRIPT = `on run argv
  set theFiles to {}
  repeat with thePath in argv
    set end of theFiles to (POSIX file thePath) as alias
  end repeat
  tell application "Finder" to set the clipboard to theFiles
end run`;

type ExecFile = (
  program: string,
  args: string[],
  options: { windowsHide: boolean; maxBuffer: number; env: NodeJS.ProcessEnv },
  done: (error: Error | null) => void,
) => unknown;

interface Options {
  platform?: string;
  /**
   * Needed just for platforms other than macOS and Windows; without `writeBuffer`, copying there
   * throws.
   */
  clipboard?: { writeBuffer?(format: string, buffer: Buffer): void | Promise<void> };
  execFile?: ExecFile;
}

/** Puts files on the system's clipboard, to be pasted as files. */
export async function copyFilesToClipboard(
  filePaths: string[],
  { platform = process.platform, clipboard, execFile = runProgram }: Options = {},
): Promise<void> {
  // Drops empty paths and duplicates but keeps the order of first appearance: a, b, a becomes a,
  // b.
  const paths = [...new Set(filePaths.filter(Boolean))];
  if (paths.length === 0) throw new Error('没有可复制的文件');
  const run = (program: string, args: string[]) =>
    new Promise<void>((done, fail) => {
      execFile(program, args, { windowsHide: true, maxBuffer: 1024 * 1024, env: windowsPowerShellEnvironment() }, error =>
        error ? fail(error) : done(),
      );
    });

  // The paths follow the script as separate arguments and arrive in its `argv`, so quotes or
  // spaces in a name need no escaping.
  if (platform === 'darwin') return run('/usr/bin/osascript', ['-e', MAC_COPY_FILES_SCRIPT, ...paths]);
  // The Windows Forms clipboard works only in a single-threaded apartment, hence `-STA`.
  if (platform === 'win32') return run('powershell.exe', ['-NoProfile', '-NonInteractive', '-STA', '-Command', windowsCommand(paths)]);
  if (!clipboard?.writeBuffer) throw new Error('当前系统不支持复制文件');
  await clipboard.writeBuffer('text/uri-list', Buffer.from(`${paths.map(path => pathToFileURL(path).href).join('\r\n')}\r\n`));
}

/** The paths are passed as base64, so they can't break out of the quotes or change the command. */
function windowsCommand(paths: string[]): string {
  const encoded = Buffer.from(JSON.stringify(paths)).toString('base64');
  return [
    'Add-Type -AssemblyName System.Windows.Forms',
    `$json = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${encoded}'))`,
    '$paths = ConvertFrom-Json $json',
    '$files = New-Object System.Collections.Specialized.StringCollection',
    'foreach ($path in $paths) { [void]$files.Add([string]$path) }',
    '[Windows.Forms.Clipboard]::SetFileDropList($files)',
  ].join('; ');
}
