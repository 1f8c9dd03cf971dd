import type { Session } from 'electron';

const allowed = {
  'Access-Control-Allow-Origin': ['*'],
  'Access-Control-Allow-Headers': ['*, Authorization, Content-Type'],
  'Access-Control-Allow-Methods': ['GET, POST, PATCH, PUT, DELETE, OPTIONS'],
};

/** Lets the product UI, which is loaded from files, call the server. The same rule applies to preflight requests. */
export function enableApiCors(session: Session, origin: string) {
  session.webRequest.onHeadersReceived({ urls: [`${origin}/*`] }, ({ responseHeaders = {} }, answer) => {
    const sent = Object.entries(responseHeaders).filter(
      ([name]) => !Object.keys(allowed).some(own => own.toLowerCase() === name.toLowerCase()),
    );
    answer({ responseHeaders: { ...Object.fromEntries(sent), ...allowed } });
  });
}
