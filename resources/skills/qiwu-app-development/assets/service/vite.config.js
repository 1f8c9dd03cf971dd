import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const { VITE_PORT, VITE_API_PROXY_TARGET, PORT = '3000' } = process.env;

export default defineConfig({
  plugins: [react()],
  server: {
    host: '127.0.0.1',
    port: Number(VITE_PORT) || undefined,
    strictPort: Boolean(VITE_PORT),
    proxy: { '/api': VITE_API_PROXY_TARGET || `http://127.0.0.1:${PORT}` },
  },
});
