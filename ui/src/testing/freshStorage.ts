import { beforeEach } from 'vitest';

// The test files of one browser share its storage: a sign-in that one leaves behind would be another's.
beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
});
