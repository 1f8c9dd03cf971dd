import { type Area, Reply } from '../../kit';

/** The health check, for the start script and for tests. */
export const health: Area = kit => {
  kit.on('GET /health', () => ({ ok: true }));
  kit.on('GET /favicon.ico', () => new Reply('', { status: 204 })); // browsers ask for it on their own
};
