import { join } from 'node:path';

/** The repository's root folder, from the bundle as from the sources. */
export const root = join(__dirname, '../..');
