import { join } from 'node:path';

/** The application's root folder, from the bundle as from the sources. */
export const appRoot = join(__dirname, '..');
