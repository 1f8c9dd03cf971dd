import type { ContainerAction } from '../../../common/skill/actions';
import type { TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep, StepAction } from '../../../common/skill/spec';
import type { SkillRun } from '../skillRun';
import { resolveStepInputs } from '../variables';
import { assign } from './assign';
import { browser } from './browser';
import { check } from './check';
import { download } from './download';
import { entryOf } from './entry';
import { extract } from './extract';
import { extractRecord } from './extractRecord';
import type { ListItem, PageStepHandler, StepHandler } from './handler';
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

/** Runs one non-container step. `item` is set inside a list loop. */
export async function execStep(stored: BrowserSkillStep, run: SkillRun, item?: ListItem): Promise<TraceEntry> {
  await run.gate();
  const step = resolveStepInputs(stored, run.vars);
  if (step.enabled === false) return skippedEntry(step);
  const handler = handlerOf<StepHandler>(actions, step.action);
  if (handler) return handler(step, run, item);
  const page = run.page();
  const pageHandler = handlerOf(pageActions, step.action);
  if (pageHandler) return pageHandler(step, run, page);
  return entryOf(step)({ ok: false, error: `不支持的确定性步骤类型：${step.action}` });
}
