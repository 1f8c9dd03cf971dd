import type { TraceEntry } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';

/** Builds the results of one step. `path` defaults to `fast`. */
export const entryOf =
  ({ id, action }: BrowserSkillStep) =>
  (result: Partial<TraceEntry> & Pick<TraceEntry, 'ok'>): TraceEntry => ({ stepId: id, action, path: 'fast', ...result });
