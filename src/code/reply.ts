import type { ServerResponse } from 'node:http';

/** Sends a JSON response, unless one was already sent or the client has disconnected. */
export function reply(response: ServerResponse, status: number, value: unknown) {
  if (response.writableEnded || response.destroyed) return;
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(value ?? {}));
}
