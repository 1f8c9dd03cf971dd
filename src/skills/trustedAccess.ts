import { createHash } from 'node:crypto';
import { dirname, join, resolve } from 'node:path';
import { browserBridge } from '../../common/bridge/browser';
import { type ComputerAccess, chosenTexts, computerAccessOf } from '../../common/skill/computerAccess';
import type { BrowserSkillSpec } from '../../common/skill/spec';
import { isWithin } from '../insideFolder';
import type { Ipc } from '../ipc';
import { openStateFile } from '../stateFile';
import { skillsWithSecrets } from './planSecrets';

interface Deps {
  ipc: Pick<Ipc, 'handle'>;
  userDataDir: string;
  /** The signed-in account, if any. */
  account(): { enterpriseId: string; userId: string } | undefined;
  log(message: string): void;
}

const maxKept = 5000;
const howToConfirm = '请在自动化技能里手动执行一次，核对后确认';
export const unconfirmedAccess = `需要你确认脚本和文件位置：${howToConfirm}`;
export const unconfirmedSite = (origin: string) => `密码将填写到 ${origin}，需要你确认：${howToConfirm}`;
/** Noted once the sites of the skills that had saved passwords before sites were confirmed are taken over. */
const takenOver = 'sites';

/** A file or folder with all folders that it lies in. */
function withFolders(path: string): string[] {
  const outer = dirname(path);
  return outer === path ? [path] : [path, ...withFolders(outer)];
}

/**
 * What each user of this computer lets flows do on it, and to which sites they may give passwords. Colleagues can write and change shared skills,
 * so whatever their authors decide is refused until the user has seen it.
 */
export function createTrustedAccess({ ipc, userDataDir, account, log }: Deps) {
  const file = openStateFile({
    path: join(userDataDir, 'browser-skill-trust.json'),
    content: '已确认的脚本、位置和网站',
    onFailure: (_sentence, details) => log(details),
  });
  let trusted = new Set(file.read(value => Array.isArray(value)) as string[] | undefined);
  /** What runs were refused that couldn't be known before they started. The user is asked about it before the next run. */
  const refused = new Map<string, ComputerAccess[]>();

  const digestOf = (...about: string[]) => createHash('sha256').update(JSON.stringify(about)).digest('base64url');
  /** A place for files or a site is confirmed for one skill: another one could send the files elsewhere. */
  function digest(kind: string, text: string, { meta }: BrowserSkillSpec): string {
    const { enterpriseId = '', userId = '' } = account() ?? {};
    return digestOf(enterpriseId, userId, kind, text, kind === 'script' ? '' : String(meta?.skillId ?? ''));
  }

  function trust(digests: string[]) {
    if (digests.length === 0) return;
    trusted = new Set([...trusted, ...digests].slice(-maxKept));
    file.write([...trusted]);
  }
  if (!trusted.has(takenOver))
    trust([
      ...skillsWithSecrets(userDataDir).map(([enterpriseId, userId, skillId]) => digestOf(enterpriseId, userId, 'plan', '', skillId)),
      takenOver,
    ]);

  function confirm(access: ComputerAccess[], spec: BrowserSkillSpec) {
    if (account()) trust(access.map(({ kind, text }) => digest(kind, kind === 'upload' || kind === 'save' ? resolve(text) : text, spec)));
  }
  function isConfirmed({ kind, text }: ComputerAccess, spec: BrowserSkillSpec): boolean {
    // A confirmed folder covers what lies in it, and a site stays the same when it moves from http to https.
    const covering = {
      script: [],
      secret: [text.replace(/^https:/, 'http:')],
      upload: withFolders(resolve(text)),
      save: withFolders(resolve(text)),
    };
    return account() !== undefined && [text, ...covering[kind]].some(one => trusted.has(digest(kind, one, spec)));
  }
  function unconfirmed(spec: BrowserSkillSpec): ComputerAccess[] {
    const access = computerAccessOf(spec);
    const plan = digest('plan', '', spec);
    if (account() && trusted.delete(plan))
      confirm(
        access.filter(({ kind }) => kind === 'secret'),
        spec,
      );
    // Older versions have confirmed the flow's text instead of the folder.
    const confirmedBefore = access.filter(({ kind, written }) => written && trusted.has(digest(kind, written, spec)));
    if (confirmedBefore.some(one => !isConfirmed(one, spec))) confirm(confirmedBefore, spec);
    return access.filter(one => !isConfirmed(one, spec));
  }
  const errorOf = ({ kind, text }: ComputerAccess) => new Error(kind === 'secret' ? unconfirmedSite(text) : unconfirmedAccess);

  ipc.handle(browserBridge.unconfirmedAccess, text => {
    const spec: BrowserSkillSpec = JSON.parse(text);
    const key = digest('refused', '', spec);
    const found = [...unconfirmed(spec), ...(refused.get(key) ?? []).filter(one => !isConfirmed(one, spec))];
    refused.delete(key);
    return found.filter(({ kind, text }, at) => found.findIndex(other => other.kind === kind && other.text === text) === at);
  });
  ipc.handle(browserBridge.confirmAccess, ({ specJson, access }) => {
    const spec: BrowserSkillSpec = JSON.parse(specJson);
    confirm(access ?? computerAccessOf(spec), spec);
  });

  return {
    /** Throws a user-facing error if it is known before a run that it would do what the user hasn't confirmed. */
    assertTrusted(spec: BrowserSkillSpec) {
      const [first] = unconfirmed(spec);
      if (first) throw errorOf(first);
    },

    /**
     * Throws a user-facing error unless the user has confirmed what a run is about to do, or has chosen the file or folder for this run. `ownPlaces`
     * are those that the run may use anyway.
     */
    permit(spec: BrowserSkillSpec, access: ComputerAccess, ownPlaces: readonly string[] = []) {
      const { kind, text } = access;
      const isPlace = kind === 'upload' || kind === 'save';
      if (isPlace && (ownPlaces.some(place => isWithin(place, text)) || chosenTexts(spec).includes(text))) return;
      if (isConfirmed(access, spec)) return;
      const key = digest('refused', '', spec);
      const folder = dirname(resolve(text));
      const asked = kind === 'upload' && dirname(folder) !== folder ? { kind, text: folder } : access;
      refused.set(key, [...(refused.get(key) ?? []), asked]);
      throw errorOf(access);
    },
  };
}
export type TrustedAccess = ReturnType<typeof createTrustedAccess>;
