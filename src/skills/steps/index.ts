import { type ContainerAction, nestedLoop } from '../../../common/skill/actions';
import type { TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep, StepAction } from '../../../common/skill/spec';
import type { SkillRun } from '../skillRun';
import { awaitPage } from '../transport';
import { resolveStepInputs } from '../variables';
import { awaitTypedSearch } from '../waits';
import { assign } from './assign';
import { browser } from './browser';
import { check } from './check';
import { download } from './download';
import { entryOf } from './entry';
import { extract } from './extract';
import { extractRecord } from './extractRecord';
import type { PageStepHandler, StepHandler } from './handler';
import { hover } from './hover';
import { interact } from './interact';
import { key } from './key';
import { leaveLoop } from './leaveLoop';
import { navigate } from './navigate';
import { drag, visualClick } from './pointer';
import { script } from './script';
import { scroll } from './scroll';
import { tab } from './tab';
import { upload } from './upload';
import { verify } from './verify';
import { wait } from './wait';
import { waitFor } from './waitFor';

/** These handlers get the page themselves if they need one. */
const actions = {
  assign,
  wait,
  waitFor,
  break: leaveLoop,
  continue: leaveLoop,
  extract,
  extractRecord,
  script,
} satisfies Partial<Record<StepAction, StepHandler>>;

/** All remaining actions except containers; a missing handler is a compile error. */
const pageActions: Record<Exclude<StepAction, keyof typeof actions | ContainerAction | 'subflow'>, PageStepHandler> = {
  verify,
  upload,
  download,
  drag,
  visualClick,
  hover,
  key,
  tab,
  browser,
  check,
  scroll,
  navigate: (step, run, page) => (step.url ? navigate : interact)(step, run, page),
  click: interact,
  input: interact,
  select: interact,
};

const handlerOf = <Handler>(table: Partial<Record<StepAction, Handler>>, action: StepAction) =>
  Object.hasOwn(table, action) ? table[action] : undefined;

export const skippedEntry = (step: BrowserSkillStep): TraceEntry =>
  entryOf(step)({ path: 'skipped', ok: true, skipped: true, reason: 'disabled' });

/** These don't look at the page, or find out themselves whether it is there. */
const withoutPage = new Set<string>(['navigate', 'tab', 'browser', 'assign', 'wait', 'break', 'continue', 'script'] satisfies StepAction[]);

/** These may leave a page that has yet to save what the last action started. */
const leavingPage = new Set<string>(['navigate', 'tab', 'browser'] satisfies StepAction[]);

/** What these work on may be found by a search for what was typed last. Clicks wait for it once their target is there. */
const worksOnResults = new Set<string>([
  'extract',
  'extractRecord',
  'check',
  'download',
  'drag',
  'hover',
  'visualClick',
] satisfies StepAction[]);

/** Runs one step that isn't a container. */
export async function execStep(stored: BrowserSkillStep, run: SkillRun): Promise<TraceEntry> {
  await run.gate();
  const step = resolveStepInputs(stored, run.vars);
  const entry = entryOf(step);
  if (step.enabled === false) return skippedEntry(step);
  const page = run.browser.getActiveWebContents();
  if (page && !withoutPage.has(step.action)) await run.requests.followLoad(page); // the last step may have opened it
  // The step must not work on the page that an earlier step is leaving.
  if (page && !withoutPage.has(step.action) && !(await awaitPage(page, run)))
    return entry({ ok: false, reason: 'no-page', error: '网页没有打开，网站没有响应' });
  if (page && worksOnResults.has(step.action)) await awaitTypedSearch(run, page);
  if (page && leavingPage.has(step.action)) await run.requests.settled(page);
  const handler = handlerOf<StepHandler>(actions, step.action);
  if (handler) return handler(step, run);
  const pageHandler = handlerOf(pageActions, step.action);
  if (pageHandler) return pageHandler(step, run, run.page());
  run.page(); // without a page, that is the reason
  if (step.action === 'forEach') return entry({ ok: false, error: nestedLoop });
  return entry({ ok: false, error: `不支持的确定性步骤类型：${step.action}` });
}
