import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, join, parse, resolve } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import type { ServerMessage, ServerMessageOf } from '../../common/device/messages';
import { expandHome, isDenied } from '../engine';
import { isWithin } from '../insideFolder';
import { shortened } from '../shortFileName';
import type { AccountTime, ServerRequest } from './accountTime';
import type { BridgeContext, UploadBuffer } from './context';
import { absoluteFolders, contentTypeOf, nameFromAddress, realPathOf, safeBaseName } from './filePaths';
import type { TaskSlot } from './taskSlot';
import type { Upload } from './upload';

type CommandType =
  | 'screenshot'
  | 'navigate'
  | 'upload_file'
  | 'capture_media'
  | 'scrape'
  | 'download_file'
  | 'capture_file'
  | 'code_task_state'
  | 'code_stop_task';
type Command = ServerMessageOf<CommandType>;

interface CommandsOptions {
  context: BridgeContext;
  account: Pick<AccountTime, 'request'>;
  slot: TaskSlot;
  upload: Upload;
}

const downloadTimeoutMs = 30 * 60_000;
const captureSizeLimit = 500 * 1024 * 1024;

/** Short commands from the server. Each runs immediately, concurrently with tasks and other commands, and gets one response. */
export function createCommands({ context, account, slot, upload }: CommandsOptions) {
  const { userDataDir, browserView, browserFileTransfer, zaruRunner } = context;

  const commands: { [Type in CommandType]: (message: ServerMessageOf<Type>, request: ServerRequest) => unknown } = {
    async screenshot({ hint }, { accountEnded }) {
      if (!zaruRunner.getSecuritySettings().allowComputerUse) throw new Error('该电脑没有允许截图与鼠标键盘操作');
      const { url } = await upload(await context.input.screenshotPng(), 'screen.png', {
        contentType: 'image/png',
        hint,
        signal: accountEnded,
      });
      return { url, hint };
    },

    async navigate({ url, newTab }) {
      if (!url) throw new Error('缺少 url');
      return { url: await browserView.navigateActiveOrNew(url, newTab) };
    },

    upload_file({ fileUrl, hint }) {
      if (!fileUrl) throw new Error('缺少文件链接');
      return browserFileTransfer.uploadFileToActiveBrowserPage({ webContents: browserView.getActiveWebContents(), fileUrl, hint });
    },

    async capture_media({ hint }, { accountEnded }) {
      const uploadBuffer: UploadBuffer = (bytes, name, contentType, about) =>
        upload(bytes, name, { contentType, hint: about, signal: accountEnded });
      const webContents = browserView.getActiveWebContents();
      const { url, fileName } = await browserFileTransfer.captureActiveBrowserMedia({ webContents, hint, uploadBuffer });
      return { url, fileName };
    },

    async scrape({ payload }, request) {
      const holder = slot.take(request);
      try {
        return await context.scrapeRunner.run(payload, {
          userDataDir,
          signal: holder.controller.signal,
          onProgress: request.progress,
        });
      } finally {
        slot.release(holder);
      }
    },

    async download_file({ fileUrl, fileName }, { accountEnded }) {
      if (!fileUrl) throw new Error('缺少 fileUrl');
      const answer = await fetch(fileUrl, { signal: AbortSignal.any([accountEnded, AbortSignal.timeout(downloadTimeoutMs)]) });
      if (!answer.ok) throw new Error(`下载失败：${answer.status}`);
      const name = fileName ? safeBaseName(fileName) : nameFromAddress(fileUrl);
      return saveUnderFreeName(answer, zaruRunner.outputRoot(userDataDir), shortened(name));
    },

    async capture_file({ path }, { accountEnded }) {
      if (!path) throw new Error('缺少 path');
      const asked = resolve(expandHome(path));
      const found = await realPathOf(asked);
      const { allowedDirs, denyPaths } = zaruRunner.getSecuritySettings();
      const roots = await Promise.all(absoluteFolders([zaruRunner.workspaceRoot(userDataDir), ...allowedDirs]).map(realPathOf));
      if (!roots.some(root => isWithin(root, found)) || isDenied(found, denyPaths) || isDenied(asked, denyPaths))
        throw new Error('该文件不在安全区允许的目录内，已拒绝读取');
      const { url, fileName } = await upload(await readUserFile(found), basename(asked), {
        contentType: contentTypeOf(asked),
        signal: accountEnded,
      });
      return { url, fileName };
    },

    code_task_state: ({ sessionId }) => context.getCodeTaskState?.(sessionId) ?? null,
    code_stop_task: ({ sessionId, executionId }) => context.stopCodeTask?.({ sessionId, executionId }) ?? { stopped: false },
  };

  return {
    handles: (message: ServerMessage): message is Command => Object.hasOwn(commands, message.type),
    async run(message: Command) {
      if (!message.taskId) return;
      const request = account.request(message.taskId);
      try {
        const carryOut = commands[message.type] as (message: Command, request: ServerRequest) => unknown;
        const answer = await carryOut(message, request);
        request.result(typeof answer === 'string' ? answer : JSON.stringify(answer ?? null));
      } catch (error) {
        request.error(error);
      }
    },
  };
}

async function readUserFile(path: string) {
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile()) throw new Error('文件不存在');
  if (found.size > captureSizeLimit) throw new Error('文件超过 500MB，无法上传');
  return readFile(path);
}

/** The file gets its final name only when it is complete. */
async function saveUnderFreeName(answer: Response, folder: string, fileName: string) {
  const part = join(folder, `.${randomUUID()}.part`);
  try {
    const target = createWriteStream(part, { flags: 'wx' });
    await pipeline(answer.body ? Readable.fromWeb(answer.body as ReadableStream) : [], target);
    const path = await takeFreeName(folder, fileName);
    await rename(part, path);
    return { path, fileName: basename(path), bytes: target.bytesWritten };
  } finally {
    await rm(part, { force: true });
  }
}

/** Reserves a file name by creating an empty file, adding a number if the name is taken. */
async function takeFreeName(folder: string, fileName: string): Promise<string> {
  const { name, ext } = parse(fileName);
  for (let number = 0; number <= 9999; number++) {
    const path = join(folder, number ? `${name} (${number})${ext}` : fileName);
    try {
      await writeFile(path, '', { flag: 'wx' });
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
  throw new Error('目标文件夹中同名文件过多，无法保存');
}
