import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';

export type InputLibrary = typeof import('@nut-tree-fork/nut-js');

const load = createRequire(__filename);

/** Whether mouse and keyboard can be used here. Doesn't load the library: on macOS that asks the user for a permission. */
export async function isInputUsable(): Promise<boolean> {
  try {
    const native = load.resolve(`@nut-tree-fork/libnut-${process.platform}`);
    if (process.platform === 'linux') await tryDisplay(native);
    return true;
  } catch {
    return false;
  }
}

/** Without an accessible display, the library's first call kills the process, so test it in a child process. */
function tryDisplay(native: string) {
  if (!process.env.DISPLAY) throw new Error('no display');
  return new Promise<void>((done, fail) => {
    const program = `require(${JSON.stringify(native)}).getScreenSize()`;
    const options = { env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' }, timeout: 10_000 };
    execFile(process.execPath, ['-e', program], options, error => (error ? fail(error) : done()));
  });
}

/** Opens the mouse and keyboard library; rejects with a user-facing error if it is unavailable. */
export async function openInputLibrary(): Promise<InputLibrary> {
  if (!(await isInputUsable())) throw new Error('鼠标键盘组件不可用，无法操作桌面');
  const library: InputLibrary = load('@nut-tree-fork/nut-js');
  library.mouse.config.autoDelayMs = 20;
  library.keyboard.config.autoDelayMs = 10;
  return library;
}
