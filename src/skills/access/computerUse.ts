import { recordOf } from '../../../common/looseValues';
import { describeAction } from '../../../common/skill/actions';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import type { SkillRun } from '../skillRun';
import { permit } from './permission';
import { filesToUpload } from './uploadFiles';

/** What a step gets from the user's computer, by what the table of actions says it uses there. */
export interface FromComputer {
  nothing: undefined;
  /** Its folder is asked for when there is something to save, see `destinationFolder`. */
  'saves files': undefined;
  /** Their paths. Whether the page's site may get them is asked once it is known, see `refuseFiles`. */
  'takes files': string[];
  'runs code': string;
}
type Take<Taken> = (step: BrowserSkillStep, run: SkillRun) => Promise<Taken>;

const takers: { [Use in keyof FromComputer]: Take<FromComputer[Use]> } = {
  nothing: async () => undefined,
  'saves files': async () => undefined,
  'takes files': filesToUpload,
  async 'runs code'({ script, code: own }, run) {
    const code = String(recordOf(script).code || own || '');
    if (code.trim()) permit(run, { kind: 'script', text: code });
    return code;
  },
};

/** Takes what a step uses. Throws a user-facing error if that isn't there, or if the user doesn't let the flow run the code. */
export const takeFromComputer: Take<FromComputer[keyof FromComputer]> = (step, run) =>
  takers[describeAction(step.action).computer](step, run);
