import { join } from 'node:path';
import { allExist } from './runtimePath';

/** Where to look for a sidecar; every field defaults to its value in the running application. */
export interface SidecarPlace {
  platform?: string;
  arch?: string;
  /** The application's resources folder. */
  resourcesPath?: string;
  /** The application's own folder. */
  sourceRoot?: string;
  /** A command that takes precedence over every other location. */
  override?: string;
  isPackaged?: boolean;
}

export interface PythonLaunch {
  cmd: string;
  args: string[];
}

/**
 * How to run one of the two Python helpers in a runtime folder. Returns null if the folder has no portable Python, and throws if it is
 * damaged.
 */
export function portablePythonLaunch(bin: string, kind: 'workflow' | 'scrape', platform: string = process.platform): PythonLaunch | null {
  const root = join(bin, 'python-runtime');
  if (!allExist(root)) return null;
  const cmd = platform === 'win32' ? join(root, 'python', 'python.exe') : join(root, 'python', 'bin', 'python3.11');
  const script = join(root, kind === 'workflow' ? 'workflow_python_runner.py' : 'scrapling_sidecar.py');
  if (!allExist(cmd, script, join(root, '.qiwu-python-runtime.json')))
    throw new Error('内置 Python 运行环境不完整，请重新准备组件或更新客户端');
  return { cmd, args: ['-I', script] };
}
