import type { WebContents } from 'electron';
import type { ActionWithoutPage, ComputerUseOf } from '../../../common/skill/actions';
import type { TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep, StepAction } from '../../../common/skill/spec';
import type { FromComputer } from '../access/computerUse';
import type { SkillRun } from '../skillRun';

/**
 * Runs one kind of step, with its placeholders filled in. A failure is returned as a result with a user-facing message; only stopping the
 * run throws.
 */
export type StepHandler = (step: BrowserSkillStep, run: SkillRun) => Promise<TraceEntry>;
/** For steps that need a page, as the table of actions says; the run fails before them when there is none. */
export type PageStepHandler = (step: BrowserSkillStep, run: SkillRun, page: WebContents) => Promise<TraceEntry>;
/** For one action: it is handed the page, and the files or the code, that the table of actions says it needs. */
export type HandlerOf<Action extends StepAction> = (
  step: BrowserSkillStep,
  run: SkillRun,
  page: Action extends ActionWithoutPage ? undefined : WebContents,
  taken: FromComputer[ComputerUseOf<Action>],
) => Promise<TraceEntry>;
