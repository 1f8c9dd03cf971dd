/*
 * Reads a value from the page and stores it. `extract` clears the target variable and then takes
 * one of three ways: a scrape of the whole page, one element that is polled until it answers, or a
 * text handed to the model. Each way ends in `saveExtractValue`, which fills the variables and the
 * preview and, if the step asks for it, a file. `readingOf` and `waitForExtractValue` are
 * exported, so that a step that reads several fields can follow the same rules.
 */
import { clamp } from '../../../common/clamp';
import { isRecord, listOf, messageOf, recordOf } from '../../../common/looseValues';
import type { CutData } from '../../../common/scrape/browserDom';
import type { PageAnswer, PageOperation, StepLocator } from '../../../common/skill/pageOperations';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { fileErrorOf } from '../../fileErrors';
import { collectIntoFile, extractWritesFile, prepareCollection, rememberCollectedValue } from '../records/collections';
import { writeExtractionDiagnostics } from '../records/extractionDiagnostics';
import { createScrollSearch } from '../scrollSearch';
import { limitOf, settle } from '../settle';
import { whyNoData } from '../site/whyNoData';
import type { SkillRun } from '../skillRun';
import { waitMs } from '../waitTimes';
import { aiAnalyze } from './aiAnalyze';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

const unsaved = (error: unknown) => `已读取采集内容，但写入结果文件失败：${fileErrorOf(error)}`;

/** Reads one value: of an element, of a part of one, of the whole page, or what the model finds in a text. */
export const extract: PageStepHandler = async (step, run) => {
  // Clear the variable, so that a later step can't read a stale value from an earlier execution.
  const into = String(step.into ?? '').trim();
  if (into) delete run.vars[into];
  // Page mode wins over a locator; a step with neither goes to the model.
  if (step.sourceMode === 'page') return extractPage(step, run);
  return step.locator ? extractElement(step, run) : extractByModel(step, run);
};

const namesOf = ({ into = '', collectInto = '' }: BrowserSkillStep) => ({ into, collectInto });

async function extractElement(step: BrowserSkillStep, run: SkillRun) {
  const entry = entryOf(step);
  const fail = (error: string, reason: string) => entry({ ok: false, reason, ...namesOf(step), value: '', collected: 0, error });
  // `??` passes over only null and undefined, so a `waitForMs` of 0 still wins over `timeoutMs`.
  const answer = await waitForExtractValue(step, run, readingOf(step), step.waitForMs ?? step.timeoutMs);
  if (answer.status !== 'ok') {
    const pageError = 'error' in answer ? answer.error : '';
    return fail(pageError || '未找到要采集的字段，请重新选择元素或确认页面已打开到正确位置', answer.status);
  }
  const value = String(answer.value ?? '');
  try {
    await saveExtractValue(step, run, value);
  } catch (error) {
    if (run.signal.aborted) throw error;
    // The value was read, so the entry keeps it beside the write error, although it counts 0 as
    // collected.
    return { ...fail(unsaved(error), 'ok'), value };
  }
  return entry({ ok: true, reason: 'ok', ...namesOf(step), value, collected: 1, error: '' });
}

async function extractByModel(step: BrowserSkillStep, run: SkillRun) {
  const entry = entryOf(step);
  const page = run.page();
  const { listItem } = run;
  // While the run has a current list item, the model sees only that item's text, not the whole
  // page.
  const source = listItem ? await run.operate(page, { kind: 'itemText', item: listItem }) : await run.operate(page, { kind: 'pageText' });
  if (source.status === 'no-page') return entry({ path: 'ai', ok: false, reason: source.status, error: source.error });
  run.progress({ stage: 'analyze', stepId: step.id, intent: step.intent });
  const text = 'text' in source ? source.text : '';
  // Any rejection, be it a missing token, the time limit or an abort, becomes an empty value, so
  // nothing is stored and the step isn't ok.
  const value = await run.withRunAbort(aiAnalyze(text, step.intent || '提取信息', run)).catch(() => '');
  await run.gate();
  let error = '';
  try {
    if (value) await saveExtractValue(step, run, value);
  } catch (failure) {
    if (run.signal.aborted) throw failure;
    error = unsaved(failure);
  }
  const ok = value !== '' && !error;
  return entry({ path: 'ai', ok, ...namesOf(step), value, collected: ok ? 1 : 0, error });
}

// ---- whole pages

async function extractPage(step: BrowserSkillStep, run: SkillRun) {
  const entry = entryOf(step);
  const intent = step.intent || '自动采集整页数据';
  const base = { stepId: step.id, action: 'extract', intent };
  run.progress({ stage: 'scrape-page', ...base });
  // Held between 1000 and 240,000 ms: 500 becomes 1000. A missing, zero or non-numeric setting
  // takes `waitMs.target`.
  const timeoutMs = clamp(Math.floor(Number(step.waitForMs ?? step.timeoutMs)) || waitMs.target, 1000, 240_000);
  try {
    const problem = await whyNoData(run);
    if (problem) return entry({ path: 'scrapling', ok: false, reason: 'no-data', error: problem.sentence });
    // Ask for the folder first: what was read for minutes must not depend on the answer.
    await openCollection({ ...step, outputFormat: 'json' }, run);
    // Between 1 and 50 pages: 80 becomes 50, while 0 or an unreadable setting gives 20.
    const maxPages = clamp(Math.floor(Number(step.maxPages)) || 20, 1, 50);
    const answer = await run.services.steps.scrape(
      { action: 'extract', paginate: step.paginate === true, maxPages, timeoutMs },
      {
        browserView: run.browser,
        signal: run.signal,
        timeoutMs,
        onProgress: event => run.progress({ stage: 'scrape-progress', ...base, event }),
        onDiagnostic: diagnostic =>
          run.collections.extractionDiagnostics.push({ stepId: String(step.id), stepName: intent, ...diagnostic }),
      },
    );
    const value = parsePage(answer);
    const collected = collectedPageDataCount(value);
    const { engine = 'scrapling', pages = 1 } = (value ?? {}) as { engine?: string; pages?: number };
    // Returning here keeps an empty result out of the variables and the file.
    if (collected === 0) {
      return entry({ path: engine, ok: false, value, collected, pages, error: '采集器已执行完成，但没有读取到可保存的数据' });
    }
    await saveExtractValue({ ...step, outputFormat: 'json' }, run, value);
    run.progress({ stage: 'collection-complete', ...base, engine, collected, pages });
    const { isCut, leftOut } = recordOf<CutData>(value);
    const isWanted = Boolean(step.maxPages) && pages === maxPages; // the user has chosen to read no more
    // A `leftOut` is reported in any case, a bare `isCut` only if the user didn't ask for that
    // limit. With `maxPages` set to 5 and 5 pages read, `isCut` is dropped; with 3 pages read it
    // is kept.
    const cut = leftOut ? { leftOut } : isCut && !isWanted ? { isCut } : {};
    return entry({ path: engine, ok: true, value, collected, pages, ...cut, ...namesOf(step), error: '' });
  } catch (error) {
    return entry({ path: 'scrapling', ok: false, error: messageOf(error) });
  } finally {
    // Runs after early returns and errors too, so that the diagnostics gathered until then are
    // still written.
    await writeExtractionDiagnostics(run);
  }
}

/**
 * Text that isn't JSON is wrapped as `content`, where `collectedPageDataCount` finds it and counts
 * it as 1 unless it is blank.
 */
function parsePage(answer: unknown): unknown {
  if (typeof answer !== 'string') return answer;
  try {
    return JSON.parse(answer);
  } catch {
    return { content: answer };
  }
}

/**
 * Anything but an array counts as 0, so missing parts need no check of their own.
 */
const lengthOf = (value: unknown) => (Array.isArray(value) ? value.length : 0);
const sum = (values: unknown, countOf: (value: unknown) => number) =>
  (Array.isArray(values) ? values : []).reduce<number>((total, value) => total + countOf(value), 0);

/** The number of rows, entries or texts extracted from a whole page. */
function collectedPageDataCount(value: unknown): number {
  if (typeof value !== 'object' || value === null) return String(value ?? '').trim() ? 1 : 0;
  if (!isRecord(value)) return 0;
  const { rows, tables, lists, pageData, content, text } = value;
  // The kinds of data are ranked, not added up: `rows` first, then tables and lists together, then
  // the data of single pages, then text. Without `rows`, two tables of 3 and 2 rows and a list of
  // 4 give 9, and any text beside them is ignored.
  if (lengthOf(rows) > 0) return lengthOf(rows);
  const parts = sum(tables, table => lengthOf(isRecord(table) ? table.rows : table)) + sum(lists, lengthOf);
  if (parts > 0) return parts;
  // Each page's data is counted by the same ranking.
  if (Array.isArray(pageData)) return sum(pageData, collectedPageDataCount);
  return String(content || text || '').trim() ? 1 : 0;
}

// ---- elements

type Reading = PageOperation<'extractDom' | 'extractRegion'>;
type Value = PageAnswer<'extractDom'>;

/** The page operation that reads a field. */
export function readingOf(field: BrowserSkillStep, takesRegion = true): Reading {
  const { attribute = '', regex = '', regexFlags = '', group = 0 } = field;
  const locator = dynamicExtractLocator(field.locator);
  // With `takesRegion` false, a region is honoured only in a `loopItem` locator; otherwise the
  // element itself is read. The attribute goes only with a reading of the element.
  const { region } = locator;
  const rules = { locator, regex, regexFlags, group };
  return region && (takesRegion || locator.scope === 'loopItem')
    ? { kind: 'extractRegion', ...rules, region }
    : { kind: 'extractDom', ...rules, attribute };
}

/** Drops a field's text from its locator if anything else identifies it: the text changes after the field was picked. */
function dynamicExtractLocator(locator?: StepLocator | null): StepLocator {
  // The three named fields are taken out to keep them out of `place`. As `place` is a copy, the
  // delete below doesn't change the step's own locator.
  const { text, textStable, domText, ...place } = { ...locator };
  // Without any of these four the text may be all that identifies the field, so the locator is
  // kept whole.
  if (!(place.css || place.xpath || place.placeholder || place.labelText)) return { ...locator };
  const sample = place.sampleText || text;
  // A label equal to the sample is the same changing text again: with the sample "12 元", a label
  // "12 元" is dropped, while a different label stays.
  if (sample && place.ariaLabel === sample) delete place.ariaLabel;
  return place;
}

/** Older locators don't record whether they are in a frame, so both the page and the frame are searched. */
async function runExtractAttempt(run: SkillRun, reading: Reading): Promise<Value> {
  const page = run.page();
  const answer = await run.operate(page, reading);
  const { locator } = reading;
  // The frame is tried only after a failure, and only if the locator has a frame address and isn't
  // already marked as inside the frame.
  if (answer.status === 'ok' || !locator?.frameUrl || locator.inFrame) return answer;
  return run.operate(page, { ...reading, locator: { ...locator, inFrame: true } });
}

/** Reads until the field appears. Errors that waiting can't fix are returned immediately. */
export async function waitForExtractValue(step: BrowserSkillStep, run: SkillRun, reading: Reading, limit: unknown): Promise<Value> {
  const timeoutMs = limitOf(limit);
  const page = run.page();
  // The field is there but holds nothing. It may be filled later, so this is kept apart from a
  // field that is absent.
  const isEmpty = (answer: Value) => answer.status === 'miss' && answer.reason === 'empty-field';
  // Shared by the callbacks below, and read after them to tell why the time ran out.
  let last: Value = { status: 'miss' };
  const scrolling = createScrollSearch(run, page, reading.locator);
  const found = await settle(run, {
    limitMs: timeoutMs,
    everyMs: waitMs.look,
    async look() {
      last = await runExtractAttempt(run, reading);
      if (last.status === 'ok' || last.status === 'error' || last.status === 'no-page') return { found: last };
      // Until its data is there, a field would be taken for an empty one.
      if (!isEmpty(last) || run.requests.isIncomplete(page)) return undefined;
      // Emptiness counts only if it lasts. Until requests have been quiet for `waitMs.lateData`,
      // the infinite time keeps it from being accepted; after that it must hold for
      // `waitMs.emptyField`.
      return { found: nothing, stableMs: run.requests.quietMs(page) < waitMs.lateData ? Number.POSITIVE_INFINITY : waitMs.emptyField };
    },
    isUnderWay: () => (isEmpty(last) && run.requests.isIncomplete(page)) || scrolling.isUnderWay(),
    async onWait(isFirst) {
      if (isFirst) run.progress({ stage: 'waiting-for-data', stepId: step.id, intent: step.intent ?? '', timeoutMs });
      // Scrolling looks for a field that is absent. An empty one has been found already, and while
      // requests are pending the field may still appear by itself.
      if (last.status === 'miss' && !isEmpty(last) && !run.requests.isPending(page)) await scrolling.goOn();
    },
  });
  // When time runs out, an empty field still succeeds with an empty value, while an absent one
  // keeps its failing answer.
  const answer = found ?? (isEmpty(last) ? nothing : last);
  // A pattern may cut a piece out of a text that holds a secret. The text is read once more
  // without the pattern, so that `run.conceal` gets both the piece and the whole.
  if (answer.status === 'ok' && reading.regex && run.secretNames.size > 0) {
    const whole = await runExtractAttempt(run, { ...reading, regex: '' });
    if (whole.status === 'ok') run.conceal.learnPart(answer.value, whole.value);
  }
  return answer;
}
/**
 * The status is `ok`, so callers store an empty string and report no failure.
 */
const nothing: Value = { status: 'ok', value: '', empty: true };

/** Stores a value in the variables, the run's preview and the step's file. Rejects if the file can't be written. */
async function saveExtractValue(step: BrowserSkillStep, run: SkillRun, value: unknown) {
  const { into, collectInto } = step;
  // Variables are set before the file is written, so they keep the value even if the write then
  // fails.
  if (into) run.vars[into] = value;
  if (collectInto) run.vars[collectInto] = [...listOf(run.vars[collectInto]), value];
  rememberCollectedValue(step, run, value);
  if (extractWritesFile(step)) await collectIntoFile(step, run, collectionKey(step), value, { format: formatOf(step) });
}

/**
 * Steps with the same `outputKey` share a key; without one, the step's id is used.
 */
const collectionKey = ({ outputKey, id }: BrowserSkillStep) => String(outputKey || id || 'extracted-content');
const formatOf = ({ outputFormat }: BrowserSkillStep) => (outputFormat === 'csv' || outputFormat === 'json' ? outputFormat : 'txt');

/**
 * Uses the same key and format as `saveExtractValue`, so that the collection prepared here is the
 * one written later.
 */
async function openCollection(step: BrowserSkillStep, run: SkillRun) {
  if (extractWritesFile(step)) await prepareCollection(step, run, collectionKey(step), { format: formatOf(step) });
}
