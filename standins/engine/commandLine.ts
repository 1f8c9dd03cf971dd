/*
 * Parses the engine's arguments into one options object, filling in defaults for absent flags, so
 * that the rest of the engine doesn't deal with flag names.
 */
import { parseArgs } from 'node:util';

export type CommandLine = ReturnType<typeof readCommandLine>;

/** Reads the engine's command line; throws for an argument the engine does not know. */
export function readCommandLine(args: string[]) {
  // Parsing is strict by default: a flag must be listed here to be accepted, and stray positional
  // arguments throw too.
  const { values } = parseArgs({
    args,
    options: {
      'prompt-file': { type: 'string' },
      model: { type: 'string', short: 'm' },
      cwd: { type: 'string' },
      'output-format': { type: 'string' },
      yolo: { type: 'boolean' },
      'max-turns': { type: 'string' },
      sandbox: { type: 'string' },
      'no-auto-update': { type: 'boolean' },
      rules: { type: 'string' },
      resume: { type: 'string', short: 'r' },
      'session-id': { type: 'string' },
      'disallowed-tools': { type: 'string' },
      'no-subagents': { type: 'boolean' },
      deny: { type: 'string', multiple: true },
    },
  });
  // An empty path is refused as well. Below, a --max-turns of 0 or "abc" becomes 40, as neither
  // gives a usable number, and --disallowed-tools "a,b" becomes a set of two names.
  if (!values['prompt-file']) throw new Error('--prompt-file is required');
  return {
    promptFile: values['prompt-file'],
    model: values.model,
    cwd: values.cwd ?? process.cwd(),
    maxTurns: Number(values['max-turns']) || 40,
    sandbox: values.sandbox ?? 'off',
    rules: values.rules ?? '',
    resume: values.resume,
    sessionId: values['session-id'],
    disallowedTools: new Set(values['disallowed-tools']?.split(',')),
    allowSubagents: !values['no-subagents'],
    deny: values.deny ?? [],
  };
}
