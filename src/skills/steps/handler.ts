import type { WebContents } from 'electron';
import type { TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import type { SkillRun } from '../skillRun';

/**
 * Runs one kind of step, with its placeholders filled in. A failure is returned as a result with a user-facing message; only stopping the
 * run throws.
 */
export type StepHandler = (step: BrowserSkillStep, run: SkillRun) => Promise<TraceEntry>;
/** For steps that need a page, as the table of actions says; the run fails before them when there is none. */
export type PageStepHandler = (step: BrowserSkillStep, run: SkillRun, page: WebContents) => Promise<TraceEntry>;
