/*
 * Turns three kinds of browser events into one `console-message` event on the page. Each handler
 * brings its level, text, line and source into a common form and passes them to `emitMessage`,
 * which sends them both as fields of the event object and as separate arguments.
 */
import { createEvent } from '../app/event';
import type { DevtoolsSession } from '../chromium/devtools';
import type { WebContents } from './webContents';

/**
 * The order matters: the position is the numeric level that listeners receive, from 0 for `debug`
 * to 3 for `error`.
 */
const levels = ['debug', 'info', 'warning', 'error'] as const;
type Level = (typeof levels)[number];
/**
 * Types that are missing here, such as `log`, count as `info`.
 */
const levelOf: Record<string, Level> = { error: 'error', assert: 'error', warning: 'warning', debug: 'debug', verbose: 'debug' };

/** Reports a page's console output, uncaught errors and browser warnings as `console-message`. */
export function reportConsole(page: WebContents, session: DevtoolsSession) {
  const emitMessage = (level: Level, message: string, lineNumber: number, sourceId: string) =>
    page.emit(
      'console-message',
      createEvent({ level, message, lineNumber, sourceId, frame: page.frames.main }),
      levels.indexOf(level),
      message,
      lineNumber,
      sourceId,
    );
  session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    // Primitives are shown by value. Objects come without one and show their description, while
    // `null` and `undefined` fall through to `String`.
    const text = args.map(({ value, description, unserializableValue }) =>
      typeof value === 'object' || value === undefined ? (description ?? unserializableValue ?? String(value)) : String(value),
    );
    const { lineNumber = -1, url = '' } = stackTrace?.callFrames[0] ?? {};
    emitMessage(levelOf[type] ?? 'info', text.join(' '), lineNumber + 1, url);
    // logged objects would otherwise stay in memory for the lifetime of the page
    if (args.some(({ objectId }) => objectId)) session.trySend('Runtime.releaseObjectGroup', { objectGroup: 'console' });
  });
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, url = '', lineNumber } }) =>
    emitMessage('error', `${text} ${exception?.description ?? exception?.value ?? ''}`.trim(), lineNumber + 1, url),
  );
  session.on('Log.entryAdded', ({ entry: { level, text, lineNumber = 0, url = '' } }) =>
    emitMessage(levelOf[level] ?? 'info', text, lineNumber, url),
  );
}
