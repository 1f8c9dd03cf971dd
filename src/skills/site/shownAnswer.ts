import { messageDigest, type PageEffect, uncounted } from '../../../common/skill/acceptance';
import type { PageAnswer, PageOperation, SiteMessage, StepLocator } from '../../../common/skill/pageOperations';
import { complains, failure } from '../../../common/skill/siteWords';
import { withoutQuery } from '../transport';
import type { Submission } from './requestLog';

// What a page shows of its site's answer, in a run and while a task is taught.

export type Shown = Extract<PageAnswer<'siteMessages'>, { status: 'ok' }> & {
  address: string;
  /** The open dialogs that lie behind the topmost one, which `dialog` names. */
  behind: string[];
};
type Ask = (operation: PageOperation<'siteMessages'>) => Promise<PageAnswer<'siteMessages'>>;

/** Looks at the page, and at the frame in which something is done. The texts are needed only to compare it with a demonstration. */
export async function lookAtPage(
  ask: Ask,
  address: string,
  { locator, withTexts }: { locator?: StepLocator | null; withTexts: boolean },
): Promise<Shown | undefined> {
  const [page, frame] = await Promise.all([
    ask({ kind: 'siteMessages', withTexts }),
    locator?.inFrame ? ask({ kind: 'siteMessages', locator, withTexts }) : undefined,
  ]);
  if (page.status !== 'ok') return undefined;
  const inFrame = frame?.status === 'ok' && frame.document !== page.document ? frame : undefined;
  const [dialog, ...behind] = (inFrame?.dialog || page.dialog).split(' ');
  if (!inFrame) return { ...page, address, dialog, behind };
  return {
    ...inFrame,
    ...{ address, dialog, behind },
    document: page.document + inFrame.document,
    texts: [...page.texts, ...inFrame.texts],
    messages: [...page.messages, ...inFrame.messages],
  };
}

/** What a site has said since an action. A message counts although it has vanished. */
export interface Said {
  alerts: string[];
  /** What a page has said that was nothing but a message. */
  pageMessage?: string;
  messages: Map<string, SiteMessage>;
}

/** What an `alert` has said is a message like those of the page. */
export const toMessage = (text: string): SiteMessage => ({ id: '', kind: 'notice', text, tone: complains(text) ? 'error' : '' });
export const messagesIn = ({ alerts, pageMessage, messages }: Said): SiteMessage[] => [
  ...[...alerts, ...(pageMessage ? [pageMessage] : [])].map(toMessage),
  ...messages.values(),
];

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

const nothingKnown: ReadonlySet<string> = new Set();

/**
 * What a page tells that it hasn't told before, digits aside: an element or a text that wasn't there or, in another document, a text that the last one
 * didn't have. A form that comes back still shows what has refused it earlier.
 */
export function newMessagesOf(before: Shown | undefined, now: Shown, refusals = nothingKnown): SiteMessage[] {
  const isSameDocument = now.document === before?.document;
  const signOf = ({ id, text }: SiteMessage) => `${isSameDocument ? id : ''} ${uncounted(text)}`;
  const known = new Set(before?.messages.map(signOf));
  return now.messages.filter(one => !known.has(signOf(one)) || (!isSameDocument && refusals.has(uncounted(one.text))));
}

/** What stands on a form's page that wasn't there before, digits aside, or that has refused the form earlier. */
function newTextsOf(before: Shown, now: Shown, effects: PageEffect[], refusals = nothingKnown): string[] {
  if (effects.includes('left') || effects.includes('closed')) return [];
  const known = new Set(before.texts.map(uncounted));
  return now.texts.filter(text => !known.has(uncounted(text)) || refusals.has(uncounted(text)));
}

/**
 * Whether a form still stands there as it was filled in. Nothing else on its page has gone but what had come up `earlier`. One that comes back empty may
 * be the next one.
 */
export function isFormKept(before: Shown, now: Shown, earlier: ReadonlySet<string>): boolean {
  const shown = new Set(now.texts.map(uncounted));
  const isSamePage = now.dialog === before.dialog && before.texts.map(uncounted).every(text => shown.has(text) || earlier.has(text));
  const entered = Object.entries(before.entered).filter(([, text]) => text);
  const isFilled = entered.every(([name]) => now.entered[name]); // some that are accepted keep a few of their fields
  const same = entered.filter(([name, text]) => now.entered[name] === text); // an amount may be written otherwise
  return isSamePage && isFilled && 2 * same.length > entered.length;
}

/** The name before a value, as in 客户名称：张三. What pages say to their user may begin with such a word too. */
const labelOf = (text: string) => /^(?!.*(?:提示|消息|信息|说明|注意|结果|状态).*[：:])[^：:]{1,12}[：:]/.exec(text)?.[0];

/**
 * Whether the next record's form has followed: what only the last one had is gone, not just what came up `earlier`. Either its address names another
 * record than the last form's, or than what that was sent to, or other values stand where the last one's stood.
 */
export function isNextRecord(before: Shown, now: Shown, { sent }: Submission, earlier: ReadonlySet<string>): boolean {
  const [known, shown] = [before, now].map(({ texts }) => new Set(texts.map(uncounted)));
  const gone = [...known].filter(text => !shown.has(text) && !earlier.has(text));
  const last = [before.address, ...sent.map(({ address }) => address.slice(address.indexOf(' ') + 1))];
  const isOther = !last.includes(now.address) && last.map(uncounted).includes(uncounted(now.address));
  if (isOther || gone.length === 0) return gone.length > 0;
  const added = [...shown].filter(text => !known.has(text));
  const labels = new Set(added.map(labelOf));
  // A single text may be the place where the page answers.
  return (gone.length > 1 && added.length >= gone.length) || gone.some(text => labelOf(text) !== undefined && labels.has(labelOf(text)));
}

/** What the page says if it is another one and nothing but a message. */
const pageMessageOf = (before: Shown, now: Shown) => (now.isMessage && now.document !== before.document ? now.headline : undefined);

/** What the page that has followed a form says of a failure, in its title, in its headings or as an error. */
function failuresOnNextPage(before: Shown, now: Shown, effects: PageEffect[]): string[] {
  if (!effects.includes('left') || now.document === before.document) return [];
  const errors = newMessagesOf(before, now).filter(({ kind, tone, isOfRecord }) => kind !== 'text' && tone === 'error' && !isOfRecord);
  return [...errors.map(({ text }) => text), now.headings, now.title].filter(text => failure.test(text));
}

/** All that has come of an action since the page was looked at `before` it. */
export function changesSince(before: Shown, now: Shown, submission: Submission, refusals?: ReadonlySet<string>) {
  const effects = effectsOf(before, now, submission);
  return {
    effects,
    messages: newMessagesOf(before, now, refusals),
    texts: newTextsOf(before, now, effects, refusals),
    pageMessage: pageMessageOf(before, now),
    failures: failuresOnNextPage(before, now, effects),
  };
}

/** A digest of a message without what was typed into the form. */
export const digestFor = (before: Shown) => (text: string) => messageDigest(text, Object.values(before.entered));
