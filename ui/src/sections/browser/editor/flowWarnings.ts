import { nestedLoop } from '../../../../../common/skill/actions';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { undefinedValuesIn } from './valueUses';

/** Whether a list's steps include another list, at which a run would stop. */
function hasNestedLoop({ steps }: BrowserSkillSpec): boolean {
  const loops = steps.filter(({ action, enabled }) => action === 'forEach' && enabled !== false);
  return loops.some(({ body }) => loops.some(({ id }) => body?.includes(id)));
}

/** What is wrong with a flow that can still be saved. */
export const warningsOf = (spec: BrowserSkillSpec, valuesText: string): string[] =>
  [undefinedValuesIn(spec, valuesText), hasNestedLoop(spec) ? `${nestedLoop}，否则运行到那里会停止。` : ''].filter(Boolean);
