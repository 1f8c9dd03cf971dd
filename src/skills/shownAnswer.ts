import { messageDigest, type PageEffect, uncounted } from '../../common/skill/acceptance';
import type { PageAnswer, PageOperation, SiteMessage, StepLocator } from '../../common/skill/pageOperations';
import { complains } from '../../common/skill/siteVerdict';
import type { Submission } from './requestLog';
import { withoutQuery } from './transport';

// What a page shows of its site's answer, in a run and while a task is taught.

export type Shown = Extract<PageAnswer<'siteMessages'>, { status: 'ok' }> & { address: string };
type Ask = (operation: PageOperation<'siteMessages'>) => Promise<PageAnswer<'siteMessages'>>;

/** Looks at the page, and at the frame in which something is done. */
export async function lookAtPage(ask: Ask, address: string, locator?: StepLocator | null): Promise<Shown | undefined> {
  const [page, frame] = await Promise.all([
    ask({ kind: 'siteMessages' }),
    locator?.inFrame ? ask({ kind: 'siteMessages', locator }) : undefined,
  ]);
  if (page.status !== 'ok') return undefined;
  if (frame?.status !== 'ok' || frame.document === page.document) return { ...page, address };
  return {
    ...frame,
    address,
    document: page.document + frame.document,
    dialog: frame.dialog || page.dialog,
    messages: [...page.messages, ...frame.messages],
  };
}

/** What an `alert` has said is a message like those of the page. */
export const toMessage = (text: string): SiteMessage => ({ id: '', kind: 'notice', text, tone: complains(text) ? 'error' : '' });

/** What the page has done since an action that was to submit something. */
export function effectsOf(before: Shown, now: Shown, { hasLoaded }: Submission): PageEffect[] {
  const isElsewhere = now.document !== before.document || uncounted(withoutQuery(now.address)) !== uncounted(withoutQuery(before.address));
  const entered = Object.entries(before.entered).filter(([, text]) => text);
  const kept = entered.filter(([name]) => name in now.entered);
  const emptied = kept.filter(([name]) => now.entered[name] === '');
  const effects: PageEffect[] = [];
  if (kept.length === 0 && isElsewhere) effects.push('left');
  else if (entered.length > 0 && kept.length === 0) effects.push('closed');
  else if (emptied.length > 0 && 2 * emptied.length >= kept.length) effects.push('emptied'); // a form may keep its date, and empties a code
  if (hasLoaded) effects.push('loaded');
  return effects;
}

/** What the page says if it is another one and nothing but a message. */
export const pageMessageOf = (before: Shown, now: Shown) => (now.isMessage && now.document !== before.document ? now.headline : undefined);

/** A digest of a message without what was typed into the form. */
export const digestFor = (before: Shown) => (text: string) => messageDigest(text, Object.values(before.entered));
