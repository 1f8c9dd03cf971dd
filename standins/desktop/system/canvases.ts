import { app } from '../app/app';

type Canvases = typeof import('@napi-rs/canvas');
let library: Canvases | undefined;

/** The drawing library, loaded with the first picture. */
export const canvases = (): Canvases => (library ??= load());

function load(): Canvases {
  // In a test's process other code may draw text with the same library.
  if (!app.ownsProcess) return require('@napi-rs/canvas');
  // The desktop draws no text, and reading the system's fonts would block the application while its first window opens.
  process.env.DISABLE_SYSTEM_FONTS_LOAD = '1';
  try {
    return require('@napi-rs/canvas');
  } finally {
    delete process.env.DISABLE_SYSTEM_FONTS_LOAD;
  }
}
