// What a site's answer to a submission says. Most business systems refuse one with the HTTP status 200, in their data or with a message on the page.
import { type Acceptance, addressFamily, codesOf, haveSameCodes, type PageEffect } from './acceptance';
import type { SiteMessage } from './pageOperations';
import { complains, complaint, failure, praise, submits, tellsDone } from './siteWords';
import { isRecord, textOf } from './values';

/** A refusal, told by the site itself, or a doubt, which the user has to settle. */
export interface SiteVerdict {
  is: 'refused' | 'doubtful';
  text: string;
  /** Whether the text isn't the site's: the page may still tell the reason. */
  isUnexplained?: boolean;
}
/** What one request says. With `isLost`, the site may have done it before it failed. */
type RequestVerdict = SiteVerdict & { isLost?: boolean };

/** Whether a message says that something has been done. */
export const praises = ({ kind, tone, text }: SiteMessage) => kind === 'notice' && (tone === 'success' || praise.test(text));

/** What the user reads when a site gives no reason. */
const expired = '登录已过期或没有权限';
const unexplained = '网站没有说明原因';
const withoutReason = (is: SiteVerdict['is'], text = unexplained): SiteVerdict => ({ is, text, isUnexplained: true });
const notGoneOn = '网页没有像演示时那样继续';

const codeNames = ['code', 'errcode', 'errCode', 'errorCode', 'error_code', 'errno', 'resultCode', 'respCode', 'retCode', 'ret'];
const messageNames = [
  'msg',
  'message',
  'errmsg',
  'errMsg',
  'errorMsg',
  'errorMessage',
  'error_description',
  'desc',
  'info',
  'detail',
  'title',
];
/** 1 is a success for some sites and a failure for others. */
const successCodes = /^(0+|1|20+\d?|10000|ok|success|succeed|true|done|a?0+)$/i;
const failureCodes = /^(-\d+|[45]\d{2,5}|err(or)?|fail(ed|ure)?|false)$/i;

function messageOf(answer: Record<string, unknown>): string {
  const { error, errors } = answer;
  const own = messageNames.map(name => answer[name]).find(value => typeof value === 'string' && value.trim());
  const [first] = [errors].flat();
  const inner = [error, first].map(one => (isRecord(one) ? messageOf(one) : typeof one === 'string' ? one : '')).find(Boolean);
  return textOf(own ?? inner)
    .trim()
    .slice(0, 120);
}

/** The message of an answer, also one that lies deeper or is all of it. */
function anyMessageOf(answer: unknown): string {
  if (typeof answer === 'string') return answer.trim().slice(0, 120);
  if (!isRecord(answer)) return '';
  const named = Object.fromEntries(Object.entries(answer).map(([name, value]) => [name[0]?.toLowerCase() + name.slice(1), value]));
  const inner = Object.values(named).map(value => [value].flat()[0]);
  return messageOf(named) || inner.map(value => (isRecord(value) ? anyMessageOf(value) : '')).find(Boolean) || '';
}

function parse(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch {
    return undefined;
  }
}

/** Reads the data with which a site has answered a submission; undefined if it says nothing about the result. */
export function readAnswer(body = ''): SiteVerdict | 'done' | undefined {
  const answer = parse(body);
  if (answer === undefined) return /type=["']?password/i.test(body) ? { is: 'refused', text: expired } : undefined;
  if (!isRecord(answer)) return answer === false ? withoutReason('doubtful') : undefined;
  const text = messageOf(answer);
  const flags = ['success', 'ok', 'isSuccess', 'succeed'].map(name => answer[name]).filter(value => value !== undefined && value !== null);
  const refusal = (otherwise?: string) => (text ? ({ is: 'refused', text } as const) : withoutReason('refused', otherwise));
  if (flags.some(flag => flag === false || flag === 'false')) return refusal();
  if (flags.some(flag => flag === true || flag === 'true')) return 'done';
  const isCode = (value: unknown) => typeof value === 'number' || (typeof value === 'string' && value !== '');
  // The status of a record is not that of its request.
  const code = textOf(codeNames.map(name => answer[name]).find(isCode) ?? ('id' in answer || !isCode(answer.status) ? '' : answer.status));
  if (failureCodes.test(code) && !praise.test(text)) return refusal(/^40?[13]/.test(code) ? expired : `返回码 ${code}`);
  if (successCodes.test(code)) return complains(text) ? { is: 'doubtful', text } : 'done';
  if (code) return complains(text) ? { is: 'doubtful', text } : undefined;
  const hasErrors =
    isRecord(answer.error) || (typeof answer.error === 'string' && answer.error !== '') || [answer.errors].flat().some(isRecord);
  return hasErrors ? refusal() : undefined;
}

interface Answer {
  address: string;
  state: string;
  status?: number;
  body?: string;
}

/** Whether a request has failed. A record that has just been deleted is no longer found. */
export const hasFailed = ({ state, status = 0 }: Answer) => state === 'unanswered' || (status >= 400 && status !== 404);

/** What one request says about its submission. */
function readRequest(request: Answer): RequestVerdict | 'done' | undefined {
  const { state, status = 0, body } = request;
  if (state === 'unanswered') return { is: 'doubtful', text: '网站没有回应', isLost: true };
  const told = readAnswer(body);
  if (!hasFailed(request)) return told;
  const data = parse(body ?? '');
  const reason = isRecord(data) ? messageOf(data) : '';
  const refusal = isVerdict(told) ? told : reason ? { text: reason } : undefined;
  const isLost = status >= 500 || status === 408 || status === 429;
  return { ...(refusal ?? withoutReason('doubtful', `网站返回了错误 ${status}`)), is: refusal && !isLost ? 'refused' : 'doubtful', isLost };
}
const isVerdict = (one: RequestVerdict | 'done' | undefined): one is RequestVerdict => typeof one === 'object';

/** What a request says together with what the page tells of it. */
function explain({ isLost, ...verdict }: RequestVerdict, told?: string): SiteVerdict {
  return told ? { is: isLost ? verdict.is : 'refused', text: told } : verdict;
}

export interface SiteAnswer {
  /** What the action was done to. */
  name: string;
  /** The requests by which it has submitted something, in their order. */
  sent: Answer[];
  /** Whether it has had any other effect: the page has requested something, or shows another dialog or document. */
  hasEffect: boolean;
  /** What the page has told its user since. */
  messages: SiteMessage[];
  /** What the document says to which it has led, if it is another one. */
  headline?: string;
  /** Whether that document shows the form again that was filled in. */
  isFormAgain?: boolean;
}

/**
 * Whether a site has accepted an action. What refuses plainly is a failure. Doubts are rare on purpose: a false one makes people submit something
 * twice.
 */
export function judgeAnswer({ name, sent, hasEffect, messages, headline, isFormAgain }: SiteAnswer): SiteVerdict | undefined {
  // Where a request is sent again, for example with a new session, the last answer counts.
  const answers = sent.filter(({ address }, at) => !sent.slice(at + 1).some(later => later.address === address)).map(readRequest);
  const verdict = answers.at(-1);
  const isSent = sent.length > 0;
  const isOtherPage = headline !== undefined;
  const notice = messages.find(message => {
    const { kind, tone, text } = message;
    if (kind !== 'notice' || praises(message)) return false;
    // Pages also have notices of their own, which say nothing about an action.
    if (isOtherPage) return isSent && tone === 'error' && complains(text);
    return complains(text) || (tone === 'error' && verdict !== 'done');
  });
  if (isVerdict(verdict)) return explain(verdict, notice?.text);
  if (notice) {
    // Another part of the page may have failed.
    const isOwn = verdict !== 'done' && (isSent || submits(name));
    return { is: isOwn ? 'refused' : 'doubtful', text: notice.text };
  }
  const earlier = answers.filter(isVerdict).find(one => one.is === 'refused');
  if (earlier && verdict !== 'done') return { is: 'doubtful', text: earlier.text };
  if (isOtherPage) {
    if ([headline, ...messages.map(({ text }) => text)].some(tellsDone)) return undefined;
    if ((isSent || submits(name)) && failure.test(headline)) return { is: 'refused', text: headline };
    const wrong =
      isFormAgain &&
      isSent &&
      submits(name) &&
      messages.find(({ kind, isOfRecord, text }) => kind === 'field' && !isOfRecord && complains(text));
    return wrong ? { is: 'refused', text: wrong.text } : undefined;
  }
  const field = messages.find(({ kind }) => kind === 'field');
  return field && !isSent && !hasEffect && submits(name) ? { is: 'refused', text: field.text } : undefined;
}

export interface TaughtAnswer extends Pick<SiteAnswer, 'sent' | 'messages'> {
  taught: Acceptance;
  /** What the page has done since. */
  effects: PageEffect[];
  /** Whether the site has said the same as in the demonstration, as far as page or dialog were nothing but a message. */
  saysTaught: boolean;
  /** A text that was shown in the demonstration, too, but counts a failure now. */
  countsFailure?: string;
  /** Whether another document shows the form again. */
  isFormAgain: boolean;
  /** Whether the form still stands there as it was filled in, on a page that is otherwise the same and says nothing of what it said then. */
  isFormKept: boolean;
  /** Whether the page has had its time to do more. */
  isOver: boolean;
}

/** Whether a page has sent nothing where it did in the demonstration. */
export const isUnsent = ({ taught, sent }: Pick<TaughtAnswer, 'taught' | 'sent'>) =>
  sent.length === 0 && Object.keys(taught.answers).length > 0;

/** What the user should read of all that the page has told. */
export const decisive = (messages: SiteMessage[]) =>
  messages.find(({ kind, text }) => kind !== 'done' && complains(text)) ??
  messages.find(({ tone }) => tone === 'error') ??
  messages.find(message => message.kind !== 'done' && !praises(message));

/** Compares the data of the site's answers with those in the demonstration. */
function compareData({ taught, sent }: TaughtAnswer) {
  const last = new Map(sent.map(one => [addressFamily(one.address), one]));
  const shown = Object.keys(taught.answers);
  const isComplete = shown.every(address => last.has(address));
  const own = shown.some(address => last.has(address)) ? shown.flatMap(address => last.get(address) ?? []) : [...last.values()];
  const codes = own.map(({ address, body }) => haveSameCodes(taught.answers[addressFamily(address)], codesOf(body)));
  const others = own.filter((_, at) => codes[at] === false);
  const failed = own.find(hasFailed);
  // What was accepted in the demonstration didn't read like a refusal.
  const verdict = (failed ? [failed] : own.filter((_, at) => !codes[at])).map(readRequest).find(isVerdict);
  return {
    /** Whether everything has been sent that was sent in the demonstration. */
    isComplete,
    isSame: isComplete && others.length === 0 && codes.includes(true),
    isOther: others.length > 0,
    refusal: failed || verdict?.is === 'refused' ? verdict : undefined,
    text: others.map(({ body }) => anyMessageOf(parse(body ?? ''))).find(Boolean) ?? '',
  };
}

/** Compares what the page has done with what it did in the demonstration. */
function comparePage({ taught, effects, messages, saysTaught, isFormAgain, isFormKept }: TaughtAnswer) {
  // Some pages load their records again whatever the site has answered.
  const ofForm = taught.effects.filter(effect => effect !== 'loaded');
  const expected = ofForm.length > 0 ? ofForm : taught.effects;
  // What loads another page needn't load more.
  const does = (effect: PageEffect) => effects.includes(effect) || (effect === 'loaded' && effects.includes('left'));
  return {
    endsForm: ofForm.length > 0,
    doesNothing: !effects.some(effect => (expected.length > 0 ? expected.includes(effect) : effect !== 'loaded')),
    doesSame: taught.effects.every(does) && saysTaught && (taught.effects.length > 0 || taught.message !== undefined),
    isPraised: messages.some(one => praises(one) || one.kind === 'done'),
    /** Whether the form is kept for another try. */
    isReturned: isFormKept && ofForm.length > 0 && (isFormAgain || !effects.includes('loaded')),
  };
}

/**
 * Whether a site has accepted an action as it did in the demonstration, whatever its words; undefined as long as more may come. Words alone never
 * refuse: what is neither told by the data nor by what the page does is a doubt.
 */
export function judgeAsTaught(answer: TaughtAnswer): SiteVerdict | 'done' | undefined {
  const { taught, sent, messages, saysTaught, countsFailure, isFormAgain, isOver } = answer;
  const data = compareData(answer);
  const page = comparePage(answer);
  const told = decisive(messages)?.text;
  if (data.refusal) {
    const verdict = explain(data.refusal, told);
    return verdict.isUnexplained && !isOver ? undefined : verdict;
  }
  if (countsFailure) return { is: 'doubtful', text: countsFailure };
  if (data.isSame) {
    // The codes may only say that the site has understood the request. Then the form stays as it was filled in.
    const isKept = page.endsForm && page.doesNothing;
    if (!isKept || (page.isPraised && !messages.some(({ text }) => complaint.test(text)))) return 'done';
    return isOver ? { is: 'doubtful', text: told || messages.at(-1)?.text || notGoneOn } : undefined;
  }

  const isUnexpected = page.doesNothing && !page.isPraised;
  const wrong = messages.find(({ tone, isOfRecord }) => tone === 'error' && !isOfRecord);
  if (isFormAgain && wrong && isUnexpected) return { is: 'refused', text: wrong.text };
  if (!data.isOther && page.doesSame) return 'done';

  const isHeldBack = sent.length === 0 && messages.some(({ text }) => complains(text));
  if (!isOver && !isHeldBack) return undefined;
  const text = told || data.text;
  // Where the site's data say nothing, the form does, with the reason beside it.
  const isPlain = data.isOther || (!data.isComplete && text !== '') || (page.isReturned && told !== undefined);
  if (isPlain && isUnexpected && !(taught.message && saysTaught)) return text ? { is: 'refused', text } : withoutReason('refused');
  return { is: 'doubtful', text: text || (isUnsent(answer) ? '网页没有发送内容' : sent.length > 0 ? '网站的答复与演示时不同' : notGoneOn) };
}
