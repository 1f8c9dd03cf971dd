import { browserBridge } from '../../../common/bridge/browser';
import { type ComputerAccess, computerAccessOf } from '../../../common/skill/computerAccess';
import type { BrowserSkillSpec } from '../../../common/skill/spec';
import type { Ipc } from '../../ipc';
import { createTrustedAccess } from '../access/trusted';

/** What a user has confirmed, with the questions and answers of the product UI. */
export function openTrust(userDataDir: string, userId: () => string | undefined = () => 'owner') {
  const handlers = new Map<object, (given: unknown) => unknown>();
  const ipc = { handle: (method: object, handler: never) => handlers.set(method, handler) } as unknown as Ipc;
  const account = () => {
    const id = userId();
    return id === undefined ? undefined : { enterpriseId: 'team', userId: id };
  };
  const trustedAccess = createTrustedAccess({ ipc, userDataDir, account, log() {} });
  return {
    trustedAccess,
    /** What the user is asked before a run. */
    unconfirmed: (flow: BrowserSkillSpec) => handlers.get(browserBridge.unconfirmedAccess)?.(JSON.stringify(flow)) as ComputerAccess[],
    confirm: (flow: BrowserSkillSpec, access = computerAccessOf(flow)) =>
      void handlers.get(browserBridge.confirmAccess)?.({ specJson: JSON.stringify(flow), access }),
    /** The user saves a flow in the editor; `stored` are the versions that were there before. */
    edit: (flow: BrowserSkillSpec, ...stored: BrowserSkillSpec[]) =>
      void handlers.get(browserBridge.confirmEdits)?.({ specJson: JSON.stringify(flow), storedJson: JSON.stringify(stored) }),
  };
}
