import { afterAll, afterEach, beforeEach, vi } from 'vitest';

// Each test file has a development server of its own, started by its first request: the cookie tells them apart.
// biome-ignore lint/suspicious/noDocumentCookie: it must be set before the file's first request
document.cookie = `test-server=${crypto.randomUUID()}; path=/`;
const send = window.fetch.bind(window);
afterAll(async () => {
  await send('/api/test-server', { method: 'DELETE' });
});

// The test files of one browser share its storage: a sign-in that one leaves behind would be another's.
beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
});
afterEach(() => vi.restoreAllMocks());
