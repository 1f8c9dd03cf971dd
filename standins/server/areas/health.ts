import type { Area } from '../kit';

/** Tells that the server answers, for the start script and for tests. */
export const health: Area = kit => {
  kit.on('GET /health', () => ({ ok: true }));
};
