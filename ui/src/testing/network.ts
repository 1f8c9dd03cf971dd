import { vi } from 'vitest';
import { later, page } from './render';

type Call = (...args: unknown[]) => Promise<unknown>;
const operations = (client: object) => client as Record<string, Call>;
const noConnection = () => new TypeError('Failed to fetch');

/** Makes the next call of an operation reach the server and take effect, but lose its response. Returns the spy. */
export function loseAnswer<Client extends object>(client: Client, name: keyof Client & string) {
  const send = operations(client)[name];
  return vi.spyOn(operations(client), name).mockImplementationOnce(async (...args) => {
    await send(...args);
    throw noConnection();
  });
}

/** The next call of an operation never reaches the server. */
export function failOnce<Client extends object>(client: Client, name: keyof Client & string, error: unknown = noConnection()) {
  return vi.spyOn(operations(client), name).mockRejectedValueOnce(error);
}

/** The next call of an operation waits until the test resolves what this returns, or fails with what the test rejects it with. */
export function holdBack<Client extends object>(client: Client, name: keyof Client & string) {
  const released = later();
  const send = operations(client)[name];
  vi.spyOn(operations(client), name).mockImplementationOnce(async (...args) => {
    await released.promise;
    return send(...args);
  });
  return released;
}

/** Uploads don't end before the returned function is called. */
export function holdUploads(): () => void {
  const held = later();
  const send = window.fetch;
  vi.spyOn(window, 'fetch').mockImplementation(async (address, request) => {
    if (request?.body instanceof FormData) await held.promise;
    return send(address, request);
  });
  return held.resolve;
}

/** What a save reports whose response was lost. */
export const mayBeSaved = '没有收到答复，操作可能已生效，请先核对';

/** What is said instead of a success when something was sent again that may have been saved. */
export const maybeOnlyOnce = '这次与上次没有收到答复的操作相同，可能只生效了一次，请核对';

/** Answers the question that is asked before something is sent again that may have been saved. */
export const sendAnyway = () => page.getByRole('button', { name: '仍要提交' }).click();
