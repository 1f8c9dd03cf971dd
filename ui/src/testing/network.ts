import { vi } from 'vitest';

type Call = (...args: unknown[]) => Promise<unknown>;
const operations = (client: object) => client as Record<string, Call>;
const noConnection = () => new TypeError('Failed to fetch');

/** The next call of an operation reaches the server and does its work, but its answer is lost. Answers the spy on it. */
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
