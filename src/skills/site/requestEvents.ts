import type { Debugger, WebContents } from 'electron';
import { attachDebugger } from '../../withDebugger';
import { attachFrames } from '../debuggerSearch';
import { beginRequest, endRequest, leaveRequests, noteAnswer, noteData, type RequestLog, readBody, see } from './requestLog';

/** A page begins to load another document, or data, shortly after the action that causes it. */
export const effectsBegun = 'new Promise(done => setTimeout(() => setTimeout(done)))';
const effects = { expression: effectsBegun, awaitPromise: true };

/** Enough to read what a site has answered to a submission. */
const answerBuffers = { maxTotalBufferSize: 4_000_000, maxResourceBufferSize: 500_000 };

/** Makes the debugger report the requests of a page, or of a frame's session. */
const reportRequests = (port: Debugger, session?: string) =>
  Promise.all([
    port.sendCommand('Network.enable', answerBuffers, session),
    port.sendCommand('Target.setAutoAttach', attachFrames, session),
  ]);

interface NetworkEvent {
  requestId: string;
  type?: string;
  frameId?: string;
  request?: { method: string; url: string };
  response?: { status: number; mimeType?: string };
  canceled?: boolean;
  /** Of a frame that has come or gone. */
  sessionId?: string;
}

export interface RequestEvents {
  /** Settles when all that the last action has requested is in the log. */
  report(): Promise<unknown>;
  end(): void;
  /** Settles when requests are being reported. */
  ready: Promise<unknown>;
}

/**
 * Writes a page's requests into its log. The debugger reports them in their order with the answers to its commands; the session's request events can
 * arrive much later.
 */
export function followRequests(page: WebContents, log: RequestLog, onEnd: () => void): RequestEvents {
  const port = page.debugger;
  const release = attachDebugger(page);
  /** Frames of other sites have sessions of their own. */
  const sessions = new Set<string | undefined>([undefined]);
  const watch = (session?: string) => {
    sessions.add(session);
    return reportRequests(port, session);
  };
  let mainFrame = '';
  const onMessage = (_event: unknown, method: string, params: NetworkEvent, reported?: string) => {
    const { requestId: id, request, type = '', sessionId } = params;
    const session = reported || undefined; // the page's own is reported as '', which is refused as a name
    if (method === 'Target.attachedToTarget')
      watch(sessionId).catch(() => {}); // the frame has already gone
    else if (method === 'Target.detachedFromTarget' && sessionId) {
      sessions.delete(sessionId);
      leaveRequests(log, sessionId);
    } else if (method === 'Network.requestWillBeSent' && request)
      beginRequest(log, id, { ...request, type, isInMainFrame: params.frameId === mainFrame, session });
    else if (method === 'Network.responseReceived') noteAnswer(log, id, params.response?.status);
    else if (method === 'Network.dataReceived') noteData(log, id);
    else if (method === 'Network.loadingFinished') {
      readBody(log, id, () => port.sendCommand('Network.getResponseBody', { requestId: id }, session));
      endRequest(log, id, true);
    } else if (method === 'Network.loadingFailed') {
      if (!params.canceled) noteAnswer(log, id, 0);
      endRequest(log, id, false);
    }
  };
  const onLoaded = () => see(log.load);
  const end = () => {
    onEnd();
    leaveRequests(log);
    port.off('message', onMessage);
    port.off('detach', end);
    page.off('did-stop-loading', onLoaded);
    release();
  };
  port.on('message', onMessage);
  port.on('detach', end);
  page.on('did-stop-loading', onLoaded);
  const named = port.sendCommand('Target.getTargetInfo').then(({ targetInfo }) => {
    mainFrame = targetInfo.targetId;
  });
  return {
    ready: Promise.all([named, watch()]),
    report: async () => Promise.allSettled([...sessions].map(session => port.sendCommand('Runtime.evaluate', effects, session))),
    end,
  };
}
