/*
 * Turns a project profile into the text of the files for a container build: a two-stage
 * Dockerfile, a JSON record, an ignore list and, for a static site, a small web server. The
 * Dockerfile and the record repeat some of the same facts, such as port and start command, and
 * have to be changed together. Nothing is written to disk; the caller gets names and contents.
 */
import type { NodeProjectProfile } from './nodeProject';

/**
 * Both stages use one image, so native modules installed during the build also fit the runtime.
 * The record's nodeVersion has to follow a change here.
 */
const NODE_IMAGE = 'node:22-bookworm-slim';
/**
 * Names the generated file and is also the source of a COPY step, so both stay equal.
 */
const staticServerPath = '.qiwu/runtime/static-server.mjs';

interface DeploymentFileSet {
  dockerfilePath: string;
  files: { name: string; content: string }[];
}

const linesOf = (lines: string[]) => `${lines.join('\n')}\n`;

/**
 * The manifest and lock file are copied before the sources, which lets Docker reuse the npm ci
 * layer until one of them changes. A service takes the whole /app along, hence the removal of
 * development packages after the build. A site takes only its output, renamed to dist because the
 * static server reads from there: 'build' becomes /app/dist. A startTarget of 'server/index.js'
 * gives CMD ["node", "server/index.js"].
 */
function dockerfileFor({ applicationType, outputDirectory, startTarget, port }: NodeProjectProfile) {
  const isSite = applicationType === 'static';
  return linesOf([
    `FROM ${NODE_IMAGE} AS build`,
    'WORKDIR /app',
    'COPY package.json package-lock.json ./',
    'RUN npm ci',
    'COPY . .',
    'RUN npm run build',
    ...(isSite ? [] : ['RUN npm prune --omit=dev']),
    '',
    `FROM ${NODE_IMAGE} AS runtime`,
    `ENV NODE_ENV=production HOST=0.0.0.0 PORT=${port}`,
    'WORKDIR /app',
    ...(isSite
      ? [
          `COPY --from=build --chown=node:node /app/${outputDirectory} ./dist`,
          `COPY --chown=node:node ${staticServerPath} ./static-server.mjs`,
        ]
      : ['COPY --from=build --chown=node:node /app ./']),
    'USER node',
    `EXPOSE ${port}`,
    `CMD ["node", ${JSON.stringify(isSite ? 'static-server.mjs' : startTarget)}]`,
  ]);
}

/**
 * The start command must match the Dockerfile's CMD. For a static site the generated server
 * answers healthPath itself, before it looks for a file. A service has an empty outputDirectory.
 */
const deploymentRecord = ({ applicationType, outputDirectory, startTarget, port }: NodeProjectProfile) => ({
  schemaVersion: 1,
  runtime: 'node',
  nodeVersion: '22',
  applicationType,
  packageManager: 'npm',
  workingDirectory: '.',
  buildCommand: 'npm run build',
  startCommand: ['node', applicationType === 'static' ? 'static-server.mjs' : startTarget],
  outputDirectory,
  port,
  healthPath: '/healthz',
});

/** What the platform needs beside the project's own files to build and run it. */
export function generatedDeploymentFiles(profile: NodeProjectProfile): DeploymentFileSet {
  // The ignore list keeps local packages and build results out of the COPY step, so the image uses
  // what it installed and built itself.
  return {
    dockerfilePath: 'Dockerfile',
    files: [
      { name: 'Dockerfile', content: dockerfileFor(profile) },
      { name: '.qiwu/deploy.json', content: `${JSON.stringify(deploymentRecord(profile), null, 2)}\n` },
      {
        name: '.dockerignore',
        content: linesOf(['.git', 'node_modules', 'dist', 'build', '.next', '.env', '.env.*', '*.pem', '*.key']),
      },
      ...(profile.applicationType === 'static' ? [{ name: staticServerPath, content: staticServer }] : []),
    ],
  };
}

/** Runs in the published image, which has nothing but Node.js. */
const staticServer = String.raw`import { createReadStream, statSync } from 'node:fs';
import { createServer } from 'node:http';
import { extname, join, normalize, resolve, sep } from 'node:path';

const root = resolve('dist');
const types = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

function fileOf(url) {
  try {
    const path = normalize(decodeURIComponent(url.split('?')[0])).replace(/^(\.\.(?=[/\\]|$)|[/\\])+/, '');
    const target = join(root, path || 'index.html');
    if (target.startsWith(root + sep) && statSync(target).isFile()) return target;
  } catch {
    // no such file, or no readable path: the application's start page answers
  }
  return join(root, 'index.html');
}

createServer((request, response) => {
  if (request.url === '/healthz') {
    response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8' }).end('ok');
    return;
  }
  const file = fileOf(request.url);
  response.writeHead(200, {
    'content-type': types[extname(file).toLowerCase()] ?? 'application/octet-stream',
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'strict-origin-when-cross-origin',
  });
  createReadStream(file)
    .on('error', () => response.destroy())
    .pipe(response);
}).listen(Number(process.env.PORT || 8080), process.env.HOST || '0.0.0.0');
`;
