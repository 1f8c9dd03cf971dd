// Available in every environment that runs this file.
declare const URL: { parse(address: string): { readonly origin: string } | null };

/** Whether an origin is that of one of the addresses. A site that has moved from http to https is the same. */
export const isAtOneOf = (addresses: string[], here: string) =>
  addresses.some(address => {
    const { origin } = URL.parse(address) ?? {};
    return origin === here || origin?.replace(/^http:/, 'https:') === here;
  });
