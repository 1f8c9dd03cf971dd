/*
 * Carries permission questions from a page's scripts to the session's handlers and the answers
 * back. A question arrives as a call of a DevTools binding, and its answer returns as a DOM event
 * in the same execution context, with the question's `id`. The handlers are looked up for each
 * question, so a replaced handler takes effect at the next one.
 */
import { randomBytes } from 'node:crypto';
import type { DevtoolsSession } from '../chromium/devtools';
import { withSettings } from '../page/scripts';
import type { WebContents } from '../page/webContents';

export type PermissionHandler = (
  page: WebContents,
  permission: string,
  answer: (allowed: boolean) => void,
  details: { requestingUrl: string; isMainFrame: boolean; mediaTypes?: string[] },
) => void;

export type PermissionCheck = (
  page: WebContents,
  permission: string,
  origin: string,
  details: { requestingUrl: string; isMainFrame: boolean; mediaType?: string },
) => boolean;

/** Lets the session's handler decide on this page's requests for devices, location or the clipboard. */
export function guardPermissions(page: WebContents, session: DevtoolsSession) {
  const binding = `ask${randomBytes(8).toString('hex')}`;
  const answer = randomBytes(8).toString('hex');
  session.trySend('Runtime.addBinding', { name: binding });
  // This reaches only documents created afterwards, so guarding must come before the page
  // navigates.
  session.trySend('Page.addScriptToEvaluateOnNewDocument', { source: withSettings('permissions', { binding, answer }) });
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    // Calls of other bindings and calls from contexts without a known frame get no answer.
    const frame = page.frames.ofContext(executionContextId);
    if (name !== binding || !frame) return;
    const { id, permission, details, isCheck } = JSON.parse(payload) as {
      id: number;
      permission: string;
      details: { mediaTypes?: string[] };
      isCheck: boolean;
    };
    // The handler may call this later. `Boolean` turns a missing argument into a refusal: for id 7
    // the detail is `[7, false]`.
    const decide = (allowed: boolean) =>
      session.trySend('Runtime.evaluate', {
        contextId: executionContextId,
        expression: `document.dispatchEvent(new CustomEvent('${answer}', { detail: [${id}, ${Boolean(allowed)}] }))`,
      });
    const { permissionHandler, permissionCheck } = page.session;
    const place = { requestingUrl: frame.url, isMainFrame: frame.parent === null };
    // Checks are answered at once, requests whenever the handler decides. Without the matching
    // handler, both are allowed.
    if (isCheck) decide(permissionCheck?.(page, permission, frame.origin, { ...place, mediaType: details.mediaTypes?.[0] }) ?? true);
    else if (permissionHandler) permissionHandler(page, permission, decide, { ...place, ...details });
    else decide(true);
  });
}
