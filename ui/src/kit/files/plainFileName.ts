/** A file name without the marks that change its reading direction: with one, "exe" at its end can be shown in its middle. */
export const plainFileName = (name: string): string => name.replace(/[\u202A-\u202E\u2066-\u2069]/g, '');
