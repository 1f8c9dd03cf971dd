// Runs in the page's main world if the application handles its own schemes. Chromium doesn't let scripts request an unknown scheme, so such
// requests are redirected to a web address that only the stand-in serves.
declare const settings: { schemes: string[]; proxyUrl: string };

const translate = (address: string) => {
  const [, scheme = '', rest = ''] = /^([a-z][a-z0-9+.-]*):(?:\/\/)?(.*)$/i.exec(address) ?? [];
  return settings.schemes.includes(scheme.toLowerCase()) ? `${settings.proxyUrl}${scheme.toLowerCase()}/${rest}` : undefined;
};

const { fetch: fetchNow } = window;
const openNow = XMLHttpRequest.prototype.open;
window.fetch = function fetch(input, init) {
  const address = translate(input instanceof Request ? input.url : String(input));
  if (!address) return fetchNow(input, init);
  return fetchNow(address, { ...init, mode: 'cors', credentials: 'omit' });
};
XMLHttpRequest.prototype.open = function (this: XMLHttpRequest, method: string, address: string | URL, ...rest: unknown[]) {
  return Reflect.apply(openNow, this, [method, translate(String(address)) ?? address, ...rest]);
};

export {};
