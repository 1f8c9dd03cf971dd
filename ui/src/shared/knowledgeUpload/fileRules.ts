/**
 * Limits a file's size and derives an item title from its name.
 */
export const maxFileBytes = 50 * 1024 * 1024;

/**
 * Cuts the last extension, so "a.tar.gz" gives "a.tar"; ".env" would become empty and stays whole.
 */
export const titleFromFileName = (name: string): string => name.replace(/\.[^.]*$/, '') || name;
