const argument = '--qiwu-own-pages=';
// Pages report the drive letter in upper case, however the application was started.
const place = (address: string) => address.replace(/[?#].*$/s, '').replace(/^file:\/\/\/[a-z]:/i, drive => drive.toLowerCase());

/** Whether an address is one of the given pages; query and fragment may differ. */
export function isOwnPage(address: string, pages: readonly string[]) {
  return pages.some(page => place(page) === place(address));
}

/** The argument that tells a window's preload script which pages may have the bridge. */
export const ownPagesArgument = (pages: readonly string[]) => argument + encodeURIComponent(JSON.stringify(pages));

export function ownPagesFromArguments(values: readonly string[]): string[] {
  const value = values.find(value => value.startsWith(argument));
  return value ? JSON.parse(decodeURIComponent(value.slice(argument.length))) : [];
}
