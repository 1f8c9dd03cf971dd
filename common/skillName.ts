export const maxNameLength = 64;

/** How the skill library stores a name that somebody has typed. */
export const libraryName = (typed: string) => typed.trim().toLowerCase();

/** Some systems drop trailing dots from folder names, so "a." would mean the folder "a", and "..." the parent of all skills. */
export const isLibraryName = (name: string) => /^[a-z0-9._-]*[a-z0-9_-]$/.test(name) && name.length <= maxNameLength;
