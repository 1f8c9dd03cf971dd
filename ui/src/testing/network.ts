import { vi } from 'vitest';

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
