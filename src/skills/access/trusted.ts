import { createHash } from 'node:crypto';
import { basename, dirname, join, resolve } from 'node:path';
import { browserBridge } from '../../../common/bridge/browser';
import { accessWithout, type ComputerAccess, chosenTexts, computerAccessOf, uniqueAccess } from '../../../common/skill/computerAccess';
import { separateFlows } from '../../../common/skill/skillPackage';
import type { BrowserSkillSpec } from '../../../common/skill/spec';
import { isRecord } from '../../../common/skill/values';
import type { Ipc } from '../../ipc';
import { openStateFile } from '../../stateFile';
import { skillsWithSecrets } from './planSecrets';
import { tasksKnownHere } from './tasksKnownHere';

interface Deps {
  ipc: Pick<Ipc, 'handle'>;
  userDataDir: string;
  /** The signed-in account, if any. */
  account(): { enterpriseId: string; userId: string } | undefined;
  log(message: string): void;
}

const maxKept = 5000;
const howToConfirm = '请在自动化技能里再手动执行一次，开始前会请你核对';
export const unconfirmedAccess = `需要你确认脚本和文件位置：${howToConfirm}`;
export const unconfirmedSite = (origin: string) => `密码将填写到 ${origin}，需要你确认：${howToConfirm}`;
export const unconfirmedFiles = (origin: string) => `文件将上传到 ${origin}，需要你确认：${howToConfirm}`;
export const unconfirmedOpening = (origin: string) => `这个技能将打开 ${origin}，需要你确认：${howToConfirm}`;
const sentences: Partial<Record<ComputerAccess['kind'], (origin: string) => string>> = {
  secret: unconfirmedSite,
  files: unconfirmedFiles,
  site: unconfirmedOpening,
};
const sentenceOf = ({ kind, text }: ComputerAccess) => sentences[kind]?.(text) ?? unconfirmedAccess;

/** Noted once the tasks that were known here before their sites were confirmed are taken over; `sites` was the mark of an older version. */
const takenOver = 'files';
const takenOverBefore = 'sites';

/** What programs keep for themselves: keys, cookies, what starts with the system. */
const isOfPrograms = (path: string) => /^(\..+|AppData|Library)$/i.test(basename(path));
/** A file or folder with the folders that it lies in. Nobody who confirms their home folder means what programs keep in it. */
function withFolders(path: string): string[] {
  const outer = dirname(path);
  return outer === path || isOfPrograms(path) ? [path] : [path, ...withFolders(outer)];
}
/** A site stays the same when it moves from http to https. */
const withHttp = (origin: string) => [origin, origin.replace(/^https:/, 'http:')];
const isPlace = (kind: ComputerAccess['kind']) => kind === 'upload' || kind === 'save' || kind === 'path';

/** The texts that cover an entry once they are confirmed: a folder covers what lies in it. */
function covering({ kind, text }: ComputerAccess): string[] {
  if (kind === 'script') return [text];
  return isPlace(kind) ? [text, ...withFolders(resolve(text))] : withHttp(text);
}

/**
 * What each user of this computer lets flows do on it, and which sites may get their passwords and files. Colleagues can write and change shared
 * skills, so whatever their authors decide is refused until the user has seen it.
 */
export function createTrustedAccess({ ipc, userDataDir, account, log }: Deps) {
  const file = openStateFile({
    path: join(userDataDir, 'browser-skill-trust.json'),
    content: '已确认的脚本、位置和网站',
    onFailure: (_sentence, details) => log(details),
  });
  let trusted = new Set(file.read(value => Array.isArray(value)) as string[] | undefined);
  const refusedFile = openStateFile({
    path: join(userDataDir, 'browser-skill-refused.json'),
    content: '执行前要核对的内容',
    onFailure: (_sentence, details) => log(details),
  });
  /** What runs were refused that couldn't be known before they started. The user is asked about it before the next run by hand. */
  const refused = new Map(Object.entries((refusedFile.read(isRecord) ?? {}) as Record<string, ComputerAccess[]>));
  function noteRefused(key: string, access: ComputerAccess[]) {
    const before = refused.get(key) ?? [];
    if (access.length === before.length) return;
    if (access.length > 0) refused.set(key, access);
    else refused.delete(key);
    refusedFile.write(Object.fromEntries(refused));
  }
  /** The first runs of tasks that this computer knew before it asked about all this. They go on without new questions, and confirm what they do. */
  const firstRuns = new WeakSet<BrowserSkillSpec>();

  const sha256Of = (...about: string[]) => createHash('sha256').update(JSON.stringify(about)).digest('base64url');
  /** All but a script is confirmed for one skill: another one could send the files elsewhere. */
  function digest(kind: string, text: string, { meta }: BrowserSkillSpec, site?: string): string {
    const { enterpriseId = '', userId = '' } = account() ?? {};
    return sha256Of(enterpriseId, userId, kind, text, kind === 'script' ? '' : String(meta?.skillId ?? ''), ...(site ? [site] : []));
  }

  function change(added: string[], removed: string[] = []) {
    if (added.length === 0 && removed.length === 0) return;
    const kept = [...trusted, ...added].filter(one => one !== takenOver && !removed.includes(one));
    trusted = new Set([takenOver, ...kept.slice(-maxKept)]);
    file.write([...trusted]);
  }
  if (!trusted.has(takenOver)) {
    const withSecrets = trusted.has(takenOverBefore) ? [] : skillsWithSecrets(userDataDir);
    change([
      ...withSecrets.map(([enterpriseId, userId, skillId]) => sha256Of(enterpriseId, userId, 'plan', '', skillId)),
      ...tasksKnownHere(userDataDir, account()?.userId).map(task => sha256Of('known', ...task)),
      takenOverBefore,
    ]);
  }

  function confirm(access: ComputerAccess[], spec: BrowserSkillSpec) {
    if (account()) change(access.map(({ kind, text, site }) => digest(kind, isPlace(kind) ? resolve(text) : text, spec, site)));
  }
  function isConfirmed(access: ComputerAccess, spec: BrowserSkillSpec): boolean {
    const { kind, site } = access;
    const kinds = kind === 'site' ? [kind, 'secret'] : [kind];
    const sites = site ? withHttp(site) : [undefined];
    const isTrusted = (text: string) => kinds.some(kind => sites.some(site => trusted.has(digest(kind, text, spec, site))));
    return account() !== undefined && covering(access).some(isTrusted);
  }

  /** What an older version let a flow do, as it is confirmed now; nothing if that version would have refused it. */
  function allowedBefore(access: ComputerAccess, spec: BrowserSkillSpec): ComputerAccess[] {
    const { kind, text, written } = access;
    if (kind === 'script' || kind === 'save') return [];
    if (kind === 'secret') return trusted.has(digest('plan', '', spec)) ? [access] : [];
    if (kind !== 'upload') return [access];
    const chosen = chosenTexts(spec);
    const wasAllowed = (place: string) => chosen.includes(place) || trusted.has(digest(kind, place, spec));
    const place = written && wasAllowed(written) ? text : covering(access).find(wasAllowed);
    return place === undefined ? [] : [{ ...access, text: place }];
  }
  const knownTask = ({ meta }: BrowserSkillSpec) => sha256Of('known', account()?.userId ?? '', String(meta?.skillId ?? ''));

  function unconfirmed(spec: BrowserSkillSpec): ComputerAccess[] {
    const access = computerAccessOf(spec);
    // Older versions have confirmed the flow's text instead of the folder.
    const confirmedBefore = access.filter(({ kind, written, site }) => written && !site && trusted.has(digest(kind, written, spec)));
    if (confirmedBefore.some(one => !isConfirmed(one, spec))) confirm(confirmedBefore, spec);
    const found = access.filter(one => !isConfirmed(one, spec));
    return trusted.has(knownTask(spec)) && found.every(one => allowedBefore(one, spec).length > 0) ? [] : found;
  }

  ipc.handle(browserBridge.unconfirmedAccess, text => {
    const spec: BrowserSkillSpec = JSON.parse(text);
    const key = digest('refused', '', spec);
    const found = [...unconfirmed(spec), ...(refused.get(key) ?? []).filter(one => !isConfirmed(one, spec))];
    noteRefused(key, []);
    return uniqueAccess(found);
  });
  ipc.handle(browserBridge.confirmAccess, ({ specJson, access }) => confirm(access, JSON.parse(specJson)));
  ipc.handle(browserBridge.confirmEdits, ({ specJson, storedJson }) => {
    // A flow's own `runtime` must not hide anything: nobody has chosen values here.
    const accessOf = (flow: BrowserSkillSpec) => computerAccessOf({ ...flow, runtime: undefined });
    const spec: BrowserSkillSpec = JSON.parse(specJson);
    const stored: BrowserSkillSpec[] = JSON.parse(storedJson);
    const { own, embedded } = separateFlows(spec);
    const confirmed = embedded.flatMap(flow => accessOf(flow).filter(one => isConfirmed(one, flow)));
    confirm(accessWithout([...accessOf(own), ...confirmed], stored.flatMap(accessOf)), spec);
  });

  return {
    /**
     * Throws a user-facing error if it is known before a run that it would do what the user hasn't confirmed. `isPart`: only a part of the task is
     * tried.
     */
    assertTrusted(spec: BrowserSkillSpec, isPart = false) {
      const [first] = unconfirmed(spec);
      if (first) throw new Error(sentenceOf(first));
      if (!trusted.has(knownTask(spec))) return;
      firstRuns.add(spec);
      const found = computerAccessOf(spec).filter(one => !isConfirmed(one, spec));
      confirm(
        found.flatMap(one => allowedBefore(one, spec)),
        spec,
      );
      if (!isPart) change([], [knownTask(spec), digest('plan', '', spec)]);
    },

    /** Why a run may not do what it is about to do, as a sentence for the user; nothing if the user has confirmed it. */
    refuse(spec: BrowserSkillSpec, access: ComputerAccess): string | undefined {
      if (isConfirmed(access, spec)) return undefined;
      const taken = firstRuns.has(spec) ? allowedBefore(access, spec) : [];
      confirm(taken, spec);
      if (taken.length > 0) return undefined;
      const key = digest('refused', '', spec);
      const [, folder] = access.kind === 'upload' ? withFolders(resolve(access.text)) : [];
      const asked = folder && dirname(folder) !== folder ? { ...access, text: folder } : access;
      noteRefused(key, uniqueAccess([...(refused.get(key) ?? []), asked]));
      return sentenceOf(access);
    },
  };
}
export type TrustedAccess = ReturnType<typeof createTrustedAccess>;
