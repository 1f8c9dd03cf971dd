import type { BrowserWindow, MessageBoxOptions } from 'electron';
import type { UserWait } from '../engine';
import { ENV } from '../env';
import { createLoopbackService, readBody, reply } from '../loopbackService';
import { showMessageBox } from '../showMessageBox';

interface ConfirmServerOptions {
  enabled?: boolean;
  /** The dialogs belong to this window while it exists. */
  mainWindow(): BrowserWindow | undefined;
  log(level: 'error', message: string): void;
  /** Resolves to the index of the chosen button. */
  ask?(question: MessageBoxOptions, window?: BrowserWindow): Promise<{ response: number }>;
}

const maxQuestionBytes = 1024 * 1024;
/** An unreachable address, so that every action is refused. An empty address would mean "don't ask". */
const blockingAddress = 'http://127.0.0.1:0/confirm';

/** Asks the user at this computer about each mouse and keyboard action, if the configuration wants that. */
export async function startConfirmServer({
  enabled = ENV.COMPUTER_USE.CONFIRM_RISKY_ACTIONS,
  mainWindow,
  log,
  ask = showMessageBox,
}: ConfirmServerOptions) {
  let openQuestions = 0;
  const listeners = new Set<() => void>();
  function count(change: 1 | -1) {
    openQuestions += change;
    for (const listener of listeners) listener();
  }
  /** While a question is open, the engine that asked is silent for a good reason. */
  const userWait: UserWait = {
    isWaiting: () => openQuestions > 0,
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
  if (!enabled) return { url: '', userWait, close: async () => {} };

  const service = createLoopbackService<'tool servers'>(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://127.0.0.1');
    if (request.method !== 'POST') return response.writeHead(405).end();
    if (pathname !== '/confirm' || !service.callerWith(searchParams.get('token'))) return response.writeHead(403).end();
    // A stopped task closes the connection, which dismisses its dialog.
    const hungUp = new AbortController();
    response.once('close', () => {
      if (!response.writableEnded) hungUp.abort();
    });
    const question = { ...questionFor(readAction(await readBody(request, maxQuestionBytes))), signal: hungUp.signal };
    count(1);
    try {
      const approved = (await ask(question, mainWindow())).response === 0;
      reply(response, 200, { approved });
    } catch (error) {
      log('error', `[confirm] 无法询问用户：${(error as Error).message}`);
      throw error; // without a response the action is refused
    } finally {
      count(-1);
    }
  });
  try {
    await service.start();
  } catch (error) {
    log('error', `[confirm] 确认服务无法启动，需要确认的操作将被阻止：${(error as Error).message}`);
    return { url: blockingAddress, userWait, close: async () => {} };
  }
  return {
    url: `${service.origin()}/confirm?token=${service.admit('tool servers').token}`,
    userWait,
    close: service.stop,
  };
}

function questionFor({ action, detail }: { action: string; detail: string }): MessageBoxOptions {
  const consequence = '允许后将在你的电脑上执行该动作。';
  return {
    type: 'warning',
    title: '电脑助手请求操作',
    message: `AI 助手要「${action}」`,
    detail: detail ? `${detail}\n\n${consequence}` : consequence,
    buttons: ['允许', '拒绝'],
    defaultId: 0,
    cancelId: 1,
  };
}

function readAction(body: string) {
  let fields: { action?: unknown; detail?: unknown } | null = null;
  try {
    fields = JSON.parse(body);
  } catch {
    // the dialog then shows the default texts
  }
  return { action: String(fields?.action || '操作'), detail: String(fields?.detail || '') };
}
