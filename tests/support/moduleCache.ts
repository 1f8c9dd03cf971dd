import type { Plugin } from 'vite';

/**
 * Lets the browser cache scripts for the length of a run. Every test file loads several hundred modules into a new frame, and
 * would otherwise revalidate each of them. In watch mode the sources change, so nothing is cached there.
 */
export function moduleCache(): Plugin {
  return {
    name: 'module-cache',
    apply: () => !process.argv.includes('watch'),
    configureServer({ middlewares }) {
      middlewares.use((request, response, next) => {
        if (request.headers['sec-fetch-dest'] === 'script') {
          response.setHeader('cache-control', 'max-age=3600');
          const setHeader = response.setHeader.bind(response);
          response.setHeader = (name, value) => (name.toLowerCase() === 'cache-control' ? response : setHeader(name, value));
        }
        next();
      });
    },
  };
}
