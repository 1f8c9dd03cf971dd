const wildcards: Record<string, string> = { '**': '.*', '*': '[^/]*', '?': '[^/]' };

/** A path pattern as the source of a regular expression with the flag `s`. `*` and `?` stay within a name, `**` spans folders. */
export const globSource = (glob: string) => glob.replace(/\*\*|[\\^$.*+?()[\]{}|/]/g, sign => wildcards[sign] ?? `\\${sign}`);
