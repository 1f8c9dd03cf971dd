import { join } from 'node:path';

/** The repository's root folder, both from the bundle and from the sources. */
export const root = join(__dirname, '../..');
