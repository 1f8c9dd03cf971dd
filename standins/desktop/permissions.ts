/*
 * Routes permission requests from a page's scripts to the handler of its session. An injected
 * script calls a binding with a random name; the handler's decision returns as an event, also
 * randomly named, in the execution context that asked.
 */
import { randomBytes } from 'node:crypto';
import type { DevtoolsSession } from './devtools';
import { withSettings } from './preload';
import type { WebContents } from './webContents';

export type PermissionHandler = (
  page: WebContents,
  permission: string,
  answer: (allowed: boolean) => void,
  details: { requestingUrl: string; isMainFrame: boolean; mediaTypes?: string[] },
) => void;

/** Lets the session's rule decide what this page gets when it asks for a device, a place or the clipboard. */
export function guardPermissions(page: WebContents, session: DevtoolsSession) {
  const binding = `ask${randomBytes(8).toString('hex')}`;
  const answer = randomBytes(8).toString('hex');
  // Must come before the script, which takes the binding from window as soon as it runs.
  session.tell('Runtime.addBinding', { name: binding });
  session.tell('Page.addScriptToEvaluateOnNewDocument', { source: withSettings('permissions', { binding, answer }) });
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    const frame = page.frames.ofContext(executionContextId);
    // The event also reports calls of other bindings, and the frame may be gone by now.
    if (name !== binding || !frame) return;
    const { id, permission, details } = JSON.parse(payload) as { id: number; permission: string; details: { mediaTypes?: string[] } };
    const decide = (allowed: boolean) =>
      session.tell('Runtime.evaluate', {
        contextId: executionContextId,
        expression: `document.dispatchEvent(new CustomEvent('${answer}', { detail: [${id}, ${Boolean(allowed)}] }))`,
      });
    // Read at each request, so a handler set or removed later takes effect.
    const { permissionHandler } = page.session;
    if (!permissionHandler) return decide(true);
    permissionHandler(page, permission, decide, { ...details, requestingUrl: frame.url, isMainFrame: frame.parent === null });
  });
}
