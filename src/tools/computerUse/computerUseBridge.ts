import type { Clipboard, ClipboardItem, DesktopCapturer, Screen, Size } from 'electron';
import { createLoopbackBridge } from '../loopbackBridge';

/** The desktop runtime's APIs for screen capture and the clipboard. */
export interface DesktopFacilities {
  desktopCapturer: Pick<DesktopCapturer, 'getSources'>;
  screen: Pick<Screen, 'getPrimaryDisplay'>;
  clipboard: Pick<Clipboard, 'read' | 'readText' | 'write' | 'writeText' | 'clear'>;
  ClipboardItem: new (content: Record<string, Blob>) => ClipboardItem;
}

export interface DisplayAnswer extends Size {
  /** The variables that a separate process needs to use the same display. */
  environment: Record<string, string>;
}

/** Restore the clipboard after this time, in case the tool server has exited without restoring it. */
const restoreAfterMs = 5000;
const restorable = ['text/plain', 'text/html', 'text/rtf', 'image/png'];
const failureKind = 'computer_use_bridge';

/** Lets the computer-use tool server see the screen and type through the clipboard. */
export function createComputerUseBridge({
  desktopCapturer,
  screen,
  clipboard,
  ClipboardItem,
  reportFailure,
}: DesktopFacilities & { reportFailure(failure: unknown, kind: string): void }) {
  let loan: { text: string; before: ClipboardItem[]; timer: NodeJS.Timeout } | undefined;

  async function screenshot() {
    const display = screen.getPrimaryDisplay();
    const { width, height } = display.size;
    const sources = await desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width, height } });
    const picture = (sources.find(source => source.display_id === String(display.id)) ?? sources[0])?.thumbnail;
    if (!picture || picture.isEmpty()) throw new Error('无法截取屏幕，请在系统设置中允许电脑助手录制屏幕');
    // The screenshot must use the same coordinates as the mouse.
    const taken = picture.getSize();
    const fitting = taken.width === width && taken.height === height ? picture : picture.resize({ width, height });
    return { width, height, base64: fitting.toPNG().toString('base64') };
  }

  function displaySize(): DisplayAnswer {
    const { width, height } = screen.getPrimaryDisplay().size;
    const names = ['DISPLAY', 'XAUTHORITY'].filter(name => process.env[name]);
    return { width, height, environment: Object.fromEntries(names.map(name => [name, process.env[name]!])) };
  }

  /** Reads the clipboard's content eagerly: a lazily read item would return the later content. */
  async function keepContent(): Promise<ClipboardItem[]> {
    const kept: ClipboardItem[] = [];
    for (const item of await clipboard.read()) {
      const types = item.types.filter(type => restorable.includes(type));
      const parts = await Promise.all(types.map(async type => [type, (await item.getType(type)) as Blob] as const));
      if (parts.length > 0) kept.push(new ClipboardItem(Object.fromEntries(parts)));
    }
    return kept;
  }

  async function lendClipboard(text: string) {
    const before = loan?.before ?? (await keepContent());
    clearTimeout(loan?.timer);
    const overdue = () => void returnClipboard().catch(error => reportFailure(error, failureKind));
    loan = { text, before, timer: setTimeout(overdue, restoreAfterMs) };
    await clipboard.writeText(text);
  }

  async function returnClipboard() {
    if (!loan) return;
    const { text, before, timer } = loan;
    loan = undefined;
    clearTimeout(timer);
    if ((await clipboard.readText()) !== text) return; // the user has copied something else meanwhile
    if (before.length > 0) await clipboard.write(before);
    else clipboard.clear();
  }

  const bridge = createLoopbackBridge({
    path: '/computer-use',
    async answer({ action, text }) {
      try {
        switch (action) {
          case 'screenshot':
            return await screenshot();
          case 'display':
            return displaySize();
          case 'lend-clipboard':
            return await lendClipboard(String(text ?? ''));
          case 'return-clipboard':
            return await returnClipboard();
        }
      } catch (error) {
        reportFailure(error, failureKind);
        throw error;
      }
      throw new Error('不支持的桌面操作');
    },
  });
  return {
    ...bridge,
    async stop() {
      try {
        await returnClipboard();
      } finally {
        await bridge.stop();
      }
    },
  };
}
export type ComputerUseBridge = ReturnType<typeof createComputerUseBridge>;
