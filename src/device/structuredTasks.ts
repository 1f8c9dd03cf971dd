import type { ServerMessageOf } from '../../common/device/messages';
import { isRecord, recordOf } from '../../common/looseValues';
import type { ServerRequest } from './accountTime';
import type { BridgeContext } from './context';
import { publishDebugSnapshot, publishRunSnapshots } from './snapshots';
import type { Upload } from './upload';

type Execute = ServerMessageOf<'execute'>;
type Payload = Record<string, unknown>;

/** Channels that run concurrently with any task: run history, workflow checks and the debugger. Each returns its result data. */
export function createStructuredTasks({ browserSkillRunner: runner, ensureBrowserVisible }: BridgeContext, upload: Upload) {
  const pictures =
    ({ accountEnded }: ServerRequest) =>
    (bytes: Uint8Array, name: string, hint: string) =>
      upload(bytes, name, { contentType: 'image/jpeg', hint, signal: accountEnded });

  /** A debug session persists between messages; one started by the server ends when the account signs out. */
  let isDebugging = false;

  const channels: Record<string, (message: Execute, request: ServerRequest) => unknown> = {
    async 'browser-skill-history'({ task }, request) {
      const query = readPayload(task);
      const runs = await runner.listLocalRuns(query);
      return { runs: query.includeSnapshots === true ? await publishRunSnapshots(runs, pictures(request), runner.isSnapshot) : runs };
    },
    'browser-probe-workflow'({ task }) {
      const payload = readPayload(task);
      const spec = Array.isArray((payload.spec as Payload | undefined)?.steps) ? payload.spec : payload;
      return runner.probeWorkflow(spec, {
        navigatePages: payload.navigatePages === true,
        offlineRunId: typeof payload.offlineRunId === 'string' ? payload.offlineRunId : '',
      });
    },
    async 'browser-debug-start'({ taskId, channel, task }, request) {
      await ensureBrowserVisible?.({ taskId, channel, task });
      const { spec, ...options } = readPayload(task);
      request.accountEnded.throwIfAborted();
      isDebugging = true;
      const state = await runner.startDebugSession(withoutChoices(spec), { ...options, onProgress: request.progress });
      return publishDebugSnapshot(state, pictures(request));
    },
    'browser-debug-inspect': async (_message, request) => publishDebugSnapshot(await runner.inspectDebugSession(), pictures(request)),
    'browser-debug-continue': () => runner.continueDebugSession(),
    'browser-debug-step': async (_message, request) => publishDebugSnapshot(await runner.stepDebugSession(), pictures(request)),
    'browser-debug-set-variables': ({ task }) => runner.setDebugVariables(readPayload(task).variables ?? {}),
    'browser-debug-stop': () => runner.stopDebugSession(),
  };

  return {
    stop() {
      if (isDebugging) runner.stopDebugSession();
      isDebugging = false;
    },
    has: (channel: string) => Object.hasOwn(channels, channel),
    async run(message: Execute, request: ServerRequest) {
      try {
        request.result(JSON.stringify((await channels[message.channel](message, request)) ?? null));
      } catch (error) {
        request.error(error);
      }
    },
  };
}

/**
 * A flow that the server has sent: nobody has chosen its values on this computer, whatever it says. `runtime.defaults` would make them look chosen.
 */
export const withoutChoices = <Flow>(flow: Flow): Flow =>
  isRecord(flow) && isRecord(flow.runtime) ? { ...flow, runtime: { ...flow.runtime, defaults: undefined } } : flow;

/** A structured task comes as a record or as its JSON text. */
export function readPayload(task: unknown): Payload {
  return recordOf<Payload>(typeof task === 'string' ? JSON.parse(task) : task);
}
