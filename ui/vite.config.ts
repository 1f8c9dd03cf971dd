import { readFileSync } from 'node:fs';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

// The server origin is empty: the server that delivers the page also answers it. Packages set their own.
const serverOrigin = process.env.QIWU_API_PROD ?? '';
const here = import.meta.dirname;
const { version } = JSON.parse(readFileSync(`${here}/../package.json`, 'utf8'));

export default defineConfig({
  root: here,
  // Relative addresses, so that the page also loads from files.
  base: './',
  cacheDir: `${here}/../.cache/vite-dev`,
  plugins: [react()],
  optimizeDeps: { entries: ['src/**/*.{ts,tsx}', '!src/**/*.test.*', '!src/testing/**'] },
  define: {
    'import.meta.env.VITE_SERVER_ORIGIN': JSON.stringify(serverOrigin),
    'import.meta.env.VITE_BUILD_ID': JSON.stringify(process.env.PACKAGE_VERSION || version),
  },
  server: {
    host: '127.0.0.1',
    port: 5560,
    strictPort: true,
    fs: { allow: [`${here}/..`] },
    proxy: { '/api': { target: process.env.QIWU_DEV_SERVER ?? 'http://127.0.0.1:5555', ws: true } },
  },
  build: {
    outDir: `${here}/../build/ui`,
    emptyOutDir: true,
    chunkSizeWarningLimit: 2_000,
    rolldownOptions: {
      // The sample page is for developers; packages, which have an origin of their own, leave it out.
      input: { index: `${here}/index.html`, ...(serverOrigin === '' && { sample: `${here}/sample.html` }) },
    },
  },
});
