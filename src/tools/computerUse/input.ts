import { askBridge } from '../askBridge';
import type { ComputerUseBridge } from './computerUseBridge';
import { isInputUsable } from './inputLibrary';

/** This computer's remote control capabilities, and its screenshots. */
export function createInput(bridge: Pick<ComputerUseBridge, 'connection'>) {
  let hasInput = false;
  let tried: Promise<void> | undefined;
  return {
    capabilities: () => ({ screenshot: bridge.connection().url !== '', input: hasInput }),
    /** Checks mouse and keyboard, once. On Linux that starts a process. */
    ready() {
      tried ??= isInputUsable().then(usable => void (hasInput = usable));
      return tried;
    },
    async screenshotPng(): Promise<Buffer> {
      const connection = bridge.connection();
      if (!connection.url) throw new Error(notConnected);
      const { base64 } = await askBridge<{ base64: string }>(connection, { action: 'screenshot' });
      return Buffer.from(base64, 'base64');
    },
  };
}

export const notConnected = '桌面操作组件尚未连接，请从桌面端启动电脑助手';
