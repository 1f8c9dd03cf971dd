import { entryOf } from './entry';
import type { StepHandler } from './handler';

/** `break` and `continue`: the enclosing loop reads the marker. */
export const leaveLoop: StepHandler = async step =>
  entryOf(step)({ path: 'control', ok: true, control: step.action === 'break' ? 'break' : 'continue' });
