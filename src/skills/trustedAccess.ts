import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { browserBridge } from '../../common/bridge/browser';
import { type ComputerAccess, computerAccessOf } from '../../common/skill/computerAccess';
import type { BrowserSkillSpec } from '../../common/skill/spec';
import type { Ipc } from '../ipc';
import { openStateFile } from '../stateFile';

interface Deps {
  ipc: Pick<Ipc, 'handle'>;
  userDataDir: string;
  /** The signed-in account, if any. */
  account(): { enterpriseId: string; userId: string } | undefined;
  log(message: string): void;
}

const maxKept = 5000;
export const unconfirmedAccess = '需要你确认脚本和文件位置：请在自动化技能里手动执行一次，核对后确认';

/**
 * What each user of this computer has allowed flows to do on it. Colleagues can write and change shared skills, so their scripts, and the places
 * for files that they name, are refused until the user has seen them.
 */
export function createTrustedAccess({ ipc, userDataDir, account, log }: Deps) {
  const file = openStateFile(join(userDataDir, 'browser-skill-trust.json'), message => log(`已确认的脚本：${message}`));
  let trusted = new Set(file.read(value => Array.isArray(value)) as string[] | undefined);

  /** A place for files is confirmed for one skill: another one could send the files elsewhere. */
  function digestOf({ kind, text }: ComputerAccess, { meta }: BrowserSkillSpec): string {
    const { enterpriseId = '', userId = '' } = account() ?? {};
    const about = [enterpriseId, userId, kind, text, kind === 'script' ? '' : String(meta?.skillId ?? '')];
    return createHash('sha256').update(JSON.stringify(about)).digest('base64url');
  }
  const unconfirmed = (spec: BrowserSkillSpec) =>
    computerAccessOf(spec).filter(access => !account() || !trusted.has(digestOf(access, spec)));

  ipc.handle(browserBridge.unconfirmedAccess, text => unconfirmed(JSON.parse(text)));
  ipc.handle(browserBridge.confirmAccess, text => {
    const spec: BrowserSkillSpec = JSON.parse(text);
    const digests = unconfirmed(spec).map(access => digestOf(access, spec));
    if (digests.length === 0 || !account()) return;
    trusted = new Set([...trusted, ...digests].slice(-maxKept));
    file.write([...trusted]);
  });

  return {
    /**
     * Throws a user-facing error if the flow does something on this computer that the user hasn't confirmed; with `access`, only if it is this,
     * which a step is about to do.
     */
    assertTrusted(spec: BrowserSkillSpec, access?: ComputerAccess) {
      const isMeant = ({ kind, text }: ComputerAccess) => !access || (kind === access.kind && text === access.text);
      if (unconfirmed(spec).some(isMeant)) throw new Error(unconfirmedAccess);
    },
  };
}
