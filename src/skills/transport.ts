import type { WebContents, WebFrameMain } from 'electron';
import { blankFrameSelector } from '../../common/locator';
import type { PageAnswer, PageOperation, PageOperationKind } from '../../common/skill/pageOperations';
import { callInFrame } from '../callInPage';
import { pageCall } from '../pageScript';
import { TimeoutError, withTimeout } from '../withTimeout';
import { type RunControl, stoppedSentence } from './runControl';

const operationMs = 15_000;

const withoutQuery = (address: string) => address.split('?')[0];
function originOf(address: string): string | undefined {
  try {
    const { origin, protocol, host } = new URL(address);
    return origin === 'null' ? host && `${protocol}//${host}` : origin;
  } catch {
    return undefined; // a relative address belongs to no site
  }
}

/** The frame that shows a recorded address; undefined if that is the main frame. */
function frameFor(page: WebContents, frameUrl?: string): WebFrameMain | undefined {
  if (!frameUrl) return undefined;
  try {
    const main = page.mainFrame;
    const frames = main.framesInSubtree;
    const origin = originOf(frameUrl);
    const found =
      frames.find(({ url }) => url === frameUrl) ??
      frames.find(({ url }) => withoutQuery(url) === withoutQuery(frameUrl)) ??
      (origin ? frames.find(frame => frame !== main && originOf(frame.url) === origin) : undefined);
    return found === main ? undefined : found;
  } catch {
    return undefined; // the page is being replaced
  }
}

/** The frame whose element matches a selector. Rejects unless exactly one matches, so that text never goes to the wrong editor. */
async function frameByElement(page: WebContents, selector: string): Promise<WebFrameMain> {
  const frames = page.mainFrame.framesInSubtree.filter(({ parent }) => parent);
  const question = `window.frameElement?.matches(${JSON.stringify(selector)}) === true`;
  const answers = await Promise.all(frames.map(frame => withTimeout(callInFrame(page, question, { frame }), 2000).catch(() => false)));
  const found = frames.filter((_, place) => answers[place]);
  if (found.length !== 1) throw new Error('找不到录制时的内嵌编辑区');
  return found[0];
}

/** Empty once the page is closed. */
export const addressOf = (page: WebContents | null) => (page && !page.isDestroyed() ? page.getURL() : '');

/** Runs a query or an action in a page. Rejects only if the run is stopped. */
export async function runOp<Kind extends PageOperationKind>(
  page: WebContents,
  operation: PageOperation<Kind>,
  control?: Pick<RunControl, 'withRunAbort'>,
): Promise<PageAnswer<Kind>> {
  const { locator } = operation as { locator?: { inFrame?: boolean; frameUrl?: string } | null };
  try {
    // Call the frame directly: a call to the page waits for the load to finish, so a click could happen long after its step has failed.
    const frameUrl = locator?.inFrame ? locator.frameUrl : undefined;
    const selector = blankFrameSelector(frameUrl);
    const frame = selector ? await frameByElement(page, selector) : frameFor(page, frameUrl);
    const answer = callInFrame<PageAnswer<Kind>>(page, pageCall('pageOperation', operation), { frame, userGesture: true });
    const work = withTimeout(answer, operationMs);
    return (await (control ? control.withRunAbort(work) : work)) ?? { status: 'error', error: '页面没有返回结果' };
  } catch (error) {
    const { message } = error as Error;
    if (message === stoppedSentence) throw error;
    return error instanceof TimeoutError ? { status: 'timeout', error: '' } : { status: 'error', error: message };
  }
}
