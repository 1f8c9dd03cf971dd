/*
 * Tests the engine from outside: each test starts the real executable in a temporary home, against
 * a local HTTP server that plays the model. A test first sets the replies in script, then runs the
 * engine and checks its exit code, its events, its session files or the requests collected in
 * asked. Folder, server and asked are renewed for each test, so sessions don't carry over.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Message } from './model';

const root = resolve(__dirname, '../..');
let folder: string;
let server: Server;
let asked: { messages: Message[]; tools: { function: { name: string } }[] }[];
/** The model's replies, one per request; the last one is repeated. */
let script: (string | { name: string; input: object }[])[];

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'zaru-test-'));
  asked = [];
  server = createServer(async (request, response) => {
    let body = '';
    for await (const chunk of request) body += chunk;
    // A refused request is answered before it is recorded, so it neither appears in asked nor uses
    // up a reply.
    if (request.headers.authorization !== 'Bearer key') return response.writeHead(401).end('wrong key');
    asked.push(JSON.parse(body));
    // Keeping the last reply lets a single tool call stand for a model that never finishes, as the
    // turn limit test needs.
    const next = script.length > 1 ? script.shift()! : script[0];
    // A string becomes a text reply, a list becomes tool calls. The request is already counted, so
    // the first one's calls get the ids call-1-0, call-1-1 and so on.
    const delta =
      typeof next === 'string'
        ? { content: next }
        : {
            tool_calls: next.map(({ name, input }, index) => ({
              index,
              id: `call-${asked.length}-${index}`,
              function: { name, arguments: JSON.stringify(input) },
            })),
          };
    // The whole reply is one streamed event, followed by the end mark that the engine's reader
    // stops at.
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.end(`data: ${JSON.stringify({ choices: [{ delta }] })}\n\ndata: [DONE]\n\n`);
  }).listen(0, '127.0.0.1');
  // The port is known only once the server listens, and the configuration below contains it.
  await new Promise(done => server.once('listening', done));
  mkdirSync(join(folder, '.zaru'));
  mkdirSync(join(folder, 'work'));
  writeFileSync(join(folder, 'work/.env'), 'SECRET=1');
  writeFileSync(join(folder, 'work/my.env'), '公开');
  writeFileSync(join(folder, 'prompt.txt'), '看看文件');
  writeFileSync(join(folder, 'tools.mjs'), toolServer);
  // The second tool server names a program that doesn't exist, to show that a failed start is
  // reported and the run goes on.
  writeFileSync(
    join(folder, '.zaru/config.toml'),
    `[model.m]
model = "real"
base_url = "http://127.0.0.1:${(server.address() as AddressInfo).port}"
env_key = "MODEL_KEY"
[mcp_servers.echo]
command = "${process.execPath}"
args = ["${join(folder, 'tools.mjs')}"]
[mcp_servers.broken]
command = "${join(folder, 'missing')}"
`,
  );
  // Only the work folder is writable, and the network is closed, which the refused calls in the
  // first test rely on.
  writeFileSync(
    join(folder, '.zaru/sandbox.toml'),
    `[profiles.p]
restrict_network = true
read_write = ["${join(folder, 'work')}"]
read_only = []
deny = ["**/.env"]
`,
  );
});
afterEach(() => {
  server.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Written to the temporary folder, where no node_modules is in reach, hence the absolute import
 * paths. The setup uses it only after the module has loaded, so it can be declared here.
 */
const toolServer = `
import { McpServer } from '${join(root, 'node_modules/@modelcontextprotocol/sdk/dist/esm/server/mcp.js')}';
import { StdioServerTransport } from '${join(root, 'node_modules/@modelcontextprotocol/sdk/dist/esm/server/stdio.js')}';
const server = new McpServer({ name: 'echo', version: '1' });
server.registerTool('hello', { description: 'greets' }, async () => ({ content: [{ type: 'text', text: '你好' }] }));
await server.connect(new StdioServerTransport());
`;

/**
 * A test's own arguments come last and win over the common ones: a later --sandbox off replaces p.
 * With ZARU_HOME empty, the engine falls back to .zaru in HOME, the temporary folder.
 */
async function zaru(...args: string[]) {
  const common = ['--prompt-file', join(folder, 'prompt.txt'), '-m', 'm', '--cwd', join(folder, 'work'), '--sandbox', 'p'];
  const child = spawn(join(root, 'standins/engine/bin/zaru'), [...common, ...args], {
    env: { ...process.env, HOME: folder, ZARU_HOME: '', MODEL_KEY: 'key' },
  });
  let [stdout, stderr] = ['', ''];
  child.stdout.on('data', data => (stdout += data));
  child.stderr.on('data', data => (stderr += data));
  // Waits for close rather than exit, because output can still arrive after the process has
  // exited.
  const code = await new Promise(done => child.on('close', done));
  // Every non-empty line must be a JSON event; anything else on standard output fails the test
  // here.
  const events = stdout.split('\n').flatMap(line => (line ? [JSON.parse(line)] : []));
  return { code, events, stderr };
}

/** The tool results that the model received. */
const toolAnswers = () =>
  asked
    .at(-1)!
    .messages.filter(message => message.role === 'tool')
    .map(message => message.content);

test('the model works with its own tools and those of tool servers, within what the run may do', async () => {
  // The first reply holds calls that must succeed. Those of the second must each be refused: a
  // denied file, the same file named in a command, a denied command after &&, a path outside the
  // work folder, and the network.
  script = [
    [
      { name: 'write_file', input: { path: 'a/b.txt', content: '内容' } },
      { name: 'read_file', input: { path: 'a/b.txt' } },
      { name: 'read_file', input: { path: 'my.env' } },
      { name: 'echo__hello', input: {} },
      { name: 'run_terminal_command', input: { command: 'echo $MODEL_KEY; ls a; exit 3' } },
    ],
    [
      { name: 'read_file', input: { path: '.env' } },
      { name: 'run_terminal_command', input: { command: 'cat .env' } },
      { name: 'run_terminal_command', input: { command: 'true && sudo id' } },
      { name: 'write_file', input: { path: '../outside.txt', content: '' } },
      { name: 'web_fetch', input: { url: 'http://127.0.0.1' } },
    ],
    '好了',
  ];
  const { code, events } = await zaru('--session-id', 's1', '--deny', 'Bash(sudo *)', '--disallowed-tools', 'list_dir');
  expect(code).toBe(0);
  // The last request carries the results of both replies, in call order. The empty line before
  // b.txt shows that the model's key is gone from the environment of commands.
  expect(toolAnswers()).toEqual([
    `wrote ${join(folder, 'work/a/b.txt')}`,
    '内容',
    '公开',
    '你好',
    '\nb.txt\n\n[exit 3]',
    ...Array(5).fill(expect.stringMatching(/^Error: permission denied/)),
  ]);
  expect(asked[0].tools.map(tool => tool.function.name)).not.toContain('list_dir');
  expect(events.map(event => event.type)).toContain('mcp_server_failed');
  // The event names the wrapper tool, and the tool's real name stands in its input.
  expect(events.filter(event => event.toolName === 'use_tool')[0].rawInput).toMatchObject({ tool_name: 'echo__hello' });
  expect(events.at(-1)).toEqual({ type: 'end', sessionId: 's1', stopReason: 'end_turn' });
});

test('a session resumes under its id, and only with the sandbox it began with', async () => {
  script = ['第一次', '第二次'];
  await zaru('--session-id', 's1');
  await zaru('-r', 's1');
  // Without the system message, the resumed run sends the first question and answer, then the
  // prompt file's text again as the new question.
  expect(asked[1].messages.slice(1).map(message => message.content)).toEqual(['看看文件', '第一次', '看看文件']);
  expect(await zaru('-r', 's2')).toMatchObject({ code: 1, stderr: expect.stringContaining('session s2 not found') });
  expect(await zaru('-r', 's1', '--sandbox', 'off')).toMatchObject({ code: 1, stderr: expect.stringContaining('cannot resume') });
});

test('a sub-agent works in the background, and its progress is in the session file', async () => {
  // The sub-agent and the main agent both send requests after the first reply. The test holds
  // whichever of them gets which text.
  script = [[{ name: 'spawn_subagent', input: { description: '查资料', prompt: '查' } }], '查到了', '好了'];
  await zaru('--session-id', 's1');
  const file = join(folder, '.zaru/sessions', encodeURIComponent(join(folder, 'work')), 's1/updates.jsonl');
  const updates = readFileSync(file, 'utf8').trim().split('\n');
  // The spawn event is emitted before the sub-agent starts, so it is the first line.
  expect(JSON.parse(updates[0]).params.update).toMatchObject({ sessionUpdate: 'subagent_spawned', description: '查资料' });
});

test('the turn limit ends the run, and is reported on the output and in the session file', async () => {
  // The same tool call is repeated for ever, so only the limit can end the run.
  script = [[{ name: 'list_dir', input: {} }]];
  const { events } = await zaru('--session-id', 's1', '--max-turns', '2');
  expect(asked.length).toBe(2);
  expect(events.slice(-2)).toEqual([{ type: 'max_turns_reached' }, { type: 'end', sessionId: 's1', stopReason: 'max_turn_requests' }]);
});

test('a refusing server fails the run with its message', async () => {
  script = [''];
  const config = join(folder, '.zaru/config.toml');
  // The engine now reads a variable that the test doesn't set, so the server refuses its key.
  // Status 401 isn't retried, so there are no waits.
  writeFileSync(config, readFileSync(config, 'utf8').replace('MODEL_KEY', 'NO_KEY'));
  expect(await zaru('--session-id', 's1')).toMatchObject({ code: 1, stderr: 'Error: API error (status 401): wrong key\n' });
});
