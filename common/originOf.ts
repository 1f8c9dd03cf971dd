// Available in every environment that runs this file.
declare const URL: { parse(address: string): { readonly origin: string; readonly protocol: string; readonly host: string } | null };

/** The origin of an address, also of one with the application's own protocol; undefined if it belongs to no site. */
export function originOf(address: string): string | undefined {
  const { origin, protocol, host } = URL.parse(address) ?? {};
  return origin === 'null' ? (host ? `${protocol}//${host}` : undefined) : origin;
}
