import { afterAll, afterEach, beforeEach, vi } from 'vitest';

// Where these exist, React's development build records every element and render for the browser's profiler. Its warnings stay.
Object.assign(console, { createTask: undefined, timeStamp: undefined });

// Each test file has its own development server, started by its first request; the cookie identifies it.
// biome-ignore lint/suspicious/noDocumentCookie: it must be set before the file's first request
document.cookie = `test-server=${crypto.randomUUID()}; path=/`;
const send = window.fetch.bind(window);
afterAll(async () => {
  await send('/api/test-server', { method: 'DELETE' });
});

// Test files in one browser share its storage, so a sign-in left by one would affect another.
beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
});
afterEach(() => vi.restoreAllMocks());
