/*
 * Carries out one task: reads options, prompt and configuration, then either hands over to a scene
 * found for the prompt or runs the agent loop with the model and tools. Events go out through one
 * emit function, which splits them between standard output and the session. After the loop,
 * background tasks are stopped and tool servers closed before the final events are written. An
 * error on the way ends in one line on standard error and exit code 1.
 */
import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { runAgent, spawnSubagentTool } from './agent';
import { createBackgroundTasks } from './backgroundTasks';
import { readCommandLine } from './commandLine';
import { readConfiguration } from './configuration';
import { createPermissions } from './permissions';
import { findScene } from './scenes';
import { openSession } from './session';
import { startToolServers } from './toolServers';
import { ownTools } from './tools';

/** Runs one task, from the prompt file to the last event; returns the exit code. */
async function run(): Promise<number> {
  const options = readCommandLine(process.argv.slice(2));
  const prompt = readFileSync(options.promptFile, 'utf8');
  // A virus scanner can hold up an engine's start.
  await sleep(Number(process.env.ZARU_START_DELAY_MS) || 0);
  const { configuration, profile, skills } = readConfiguration(options.sandbox);
  const scene = findScene(prompt);
  const session = openSession(options);
  const emit = (event: { type: string; [field: string]: unknown }) => {
    // For example, { type: 'subagent_finished', status: 'completed' } is stored as {
    // sessionUpdate: 'subagent_finished', status: 'completed' }.
    const { type, ...fields } = event;
    // Sub-agent events go to the session's file; all other events go to standard output.
    if (type.startsWith('subagent_')) session.update({ sessionUpdate: type, ...fields });
    else process.stdout.write(`${JSON.stringify(event)}\n`);
  };
  // A scene replaces the whole model run, so it needs no model entry, key or running tool server.
  if (scene) {
    const drained = async () => void (await Promise.all([flushed(process.stdout), flushed(process.stderr)]));
    const taskTools = configuration.mcp_servers?.['qiwu-code-interaction']?.env ?? {};
    return scene({ session, emit, isResumed: !!options.resume, fail: writeError, drained, taskTools });
  }

  emit({ type: 'available_commands', commands: [] });
  // The command line wins over the configured default. The alias is only a key into the
  // configuration; the server gets the entry's own model name.
  const alias = options.model ?? configuration.models?.default ?? '';
  const model = configuration.model?.[alias];
  if (!model) throw new Error(`unknown model "${alias}"`);
  const settings = { model: model.model, baseUrl: model.base_url, key: process.env[model.env_key] ?? '' };
  // Must come after settings has taken the key, and before the tool servers start.
  delete process.env[model.env_key]; // commands run by the model don't need the key

  const tasks = createBackgroundTasks(emit);
  const permissions = createPermissions({ ...options, profile });
  // A server that fails to start is reported as an event, and the run continues with the remaining
  // tools.
  const servers = await startToolServers(configuration.mcp_servers ?? {}, (name, message) =>
    emit({ type: 'mcp_server_failed', name, message }),
  );
  // A server's tool can be disallowed by its full name or by its serverTool value.
  const isAllowed = ({ name, serverTool }: { name: string; serverTool?: string }) =>
    !options.disallowedTools.has(name) && !options.disallowedTools.has(serverTool ?? '');
  const hasNetwork = !profile?.restrict_network;
  const tools = [...ownTools({ ...options, permissions, tasks, hasNetwork }), ...servers.tools].filter(isAllowed);
  // Shared by the main run and its sub-agents. Its tools lack spawn_subagent, which is added for
  // the main run only, so sub-agents can't start further ones.
  const agent = { settings, tools, maxTurns: options.maxTurns, emit };

  // Read before the question is stored, so that the question is not part of the history it
  // follows.
  const history = session.history();
  const question = { role: 'user', content: prompt } as const;
  session.remember(question);
  session.lifecycle({ type: 'turn_started' });
  const skillList = skills.map(({ name, description, file }) => `- ${name}: ${description} (${file})`).join('\n');
  // The system message isn't remembered but built anew for each run, so a resumed session gets the
  // current rules and skills.
  const { hitTurnLimit } = await runAgent({
    ...agent,
    tools: options.allowSubagents ? [...tools, spawnSubagentTool(agent, tasks)] : tools,
    messages: [
      { role: 'system', content: `${options.rules}\n\nSkills, read with read_file before use:\n${skillList}` },
      ...history,
      question,
    ],
    remember: session.remember,
  });
  // Sub-agents and commands still running are given up here; an answer that the model didn't wait
  // for is lost.
  tasks.stopAll();
  await servers.close();
  const stopReason = hitTurnLimit ? 'max_turn_requests' : 'end_turn';
  // Spreading false adds nothing, so the context appears only when the limit was hit.
  session.lifecycle({ type: 'turn_ended', ...(hitTurnLimit && { cancellation_context: { reason: 'max_turns_reached' } }) });
  if (hitTurnLimit) emit({ type: 'max_turns_reached' });
  emit({ type: 'end', sessionId: session.id, stopReason });
  return 0;
}

const writeError = (text: string) => void process.stderr.write(`${text}\n`);
/**
 * Writes are handled in order, so the callback of an empty write comes after all earlier output.
 */
const flushed = (stream: NodeJS.WriteStream) => new Promise<void>(resolve => stream.write('', () => resolve()));

run()
  .catch(error => {
    writeError(`Error: ${error instanceof Error ? error.message : error}`);
    return 1;
  })
  .then(async code => {
    // process.exit drops output that is still pending in a pipe, so both streams are emptied
    // first.
    await Promise.all([flushed(process.stdout), flushed(process.stderr)]);
    process.exit(code);
  });
