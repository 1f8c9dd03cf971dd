import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

// The server origin is empty: the server that delivers the page also answers it. Packages set their own.
const serverOrigin = process.env.QIWU_API_PROD ?? '';
const here = import.meta.dirname;
const { version } = JSON.parse(readFileSync(`${here}/../package.json`, 'utf8'));

/**
 * The page shows texts of models and strangers beside the window bridge, so only its own scripts may run, and no
 * local file in a frame. Styles and media are not restricted. The development server has no policy: it adds inline scripts of its own.
 */
const contentSecurityPolicy: Plugin = {
  name: 'content-security-policy',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler(html) {
      const inline = Array.from(html.matchAll(/<script>(.*?)<\/script>/gs), ([, text]) =>
        createHash('sha256').update(text.replaceAll('\r\n', '\n')).digest('base64'),
      );
      const scripts = ["'self'", ...inline.map(hash => `'sha256-${hash}'`)].join(' ');
      const policy = `script-src ${scripts}; worker-src 'self' blob:; base-uri 'none'; object-src 'none'; frame-src https: http:; form-action 'none'`;
      return html.replace(/<meta charset[^>]*>/, `$&\n    <meta http-equiv="Content-Security-Policy" content="${policy}" />`);
    },
  },
};

export default defineConfig({
  root: here,
  // Relative addresses, so that the page also loads from files.
  base: './',
  cacheDir: `${here}/../.cache/vite-dev`,
  plugins: [react(), contentSecurityPolicy],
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
  },
});
