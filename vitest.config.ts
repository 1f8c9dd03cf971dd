import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { launchOptions } from './standins/chromium';
import { moduleCache } from './tests/support/moduleCache';
import { LongestFirst } from './tests/support/sequencer';
import { uiServer } from './tests/support/uiServer';

const root = import.meta.dirname;
const cores = availableParallelism();
/** Most test files wait for programs that they have started: each keeps about one core busy. */
const maxWorkers = Math.max(2, Math.round(cores * 0.75));
/** Long enough for a busy machine; a test that waits for a condition ends as soon as it holds. */
const patience = 60_000;
/** A wrong line in a test of the UI is found only when the time is up, so whoever works on one waits less. */
const uiPatience = process.env.QIWU_TEST_LIMITED ? 20_000 : patience;
/** A whole test, which waits many times. */
const testTimeout = 5 * patience;
// The main process's code runs in tests on the stand-in desktop, as it does without Electron's binary.
const electron = { electron: join(root, 'standins/desktop/index.ts') };

// The tour is about the product's pages, and takes several times longer on Electron.
const tour = 'tests/tour.test.ts';

function wholeApplication(name: string, which: { include: string[]; exclude?: string[]; env?: Record<string, string> }) {
  return {
    resolve: { alias: electron },
    test: {
      name,
      ...which,
      maxWorkers,
      expect: { poll: { timeout: patience } },
      testTimeout: 2 * testTimeout,
      hookTimeout: testTimeout,
    },
  };
}

export default defineConfig({
  cacheDir: '.cache/vite',
  test: {
    reporters: ['default', join(root, 'tests/support/countReporter.ts')],
    testTimeout,
    hookTimeout: testTimeout,
    // On a busy machine, the packages of the UI are bundled for more than a minute before its first page opens.
    browser: { connectTimeout: 10 * patience },
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        resolve: { alias: electron },
        test: {
          name: 'node',
          env: { QIWU_TEST_ELECTRON: '' },
          maxWorkers,
          include: ['{common,src,pages,tendril,standins,scripts,ui}/**/*.test.ts'],
          expect: { poll: { timeout: patience } },
          testTimeout,
          hookTimeout: testTimeout,
        },
      },
      {
        plugins: [react(), uiServer(), moduleCache()],
        cacheDir: '.cache/vite-ui',
        server: { fs: { strict: false } },
        // Pre-bundle every package that the UI uses on each run: one discovered later, such as a new icon, would reload the page during the
        // tests.
        optimizeDeps: { entries: ['ui/src/**/*.{ts,tsx}', '!ui/src/**/*.test.ts'], force: true },
        test: {
          name: 'ui',
          maxWorkers: Math.max(2, Math.ceil(cores / 2)), // a page being drawn keeps more than one core busy
          sequence: { groupOrder: 1 },
          include: ['ui/**/*.test.tsx'],
          expect: { poll: { timeout: uiPatience } },
          setupFiles: [join(root, 'ui/src/testing/setUp.ts')],
          testTimeout: 3 * uiPatience,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: launchOptions(),
              contextOptions: { locale: 'zh-CN', timezoneId: 'Asia/Shanghai' },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      wholeApplication('app', { include: ['tests/**/*.test.ts'], exclude: [tour] }),
      // `npm start` uses the stand-in desktop where there is no screen.
      wholeApplication('drawn', { include: [tour, 'tests/{application,browser}.test.ts'], env: { QIWU_TEST_ELECTRON: '' } }),
    ],
  },
});
