import type { WebSocket } from 'ws';
import type { Control } from './control';

/** Serves the control interface to another process: `[id, name, ...values]` in, `[id, value]` or `[id, , error]` out. */
export function serveControl(control: Control, socket: WebSocket) {
  socket.on('message', async data => {
    const [id, name, ...values] = JSON.parse(String(data)) as [number, keyof Control, ...never[]];
    try {
      const act = control[name] as (...values: never[]) => unknown;
      socket.send(JSON.stringify([id, (await act(...values)) ?? null]));
    } catch (error) {
      socket.send(JSON.stringify([id, null, (error as Error).message]));
    }
  });
}
