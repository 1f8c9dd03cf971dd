import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const { VITE_PORT } = process.env;

export default defineConfig({
  plugins: [react()],
  server: { host: '127.0.0.1', port: Number(VITE_PORT) || undefined, strictPort: Boolean(VITE_PORT) },
});
