// Available in every environment that runs this file.
declare const URL: { parse(address: string): { readonly origin: string } | null };

/** The origin of an address; undefined if it is none. */
export const originOf = (address: string) => URL.parse(address)?.origin;
