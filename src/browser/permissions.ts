import type { BrowserWindow } from 'electron';
import { dialog, session, shell, systemPreferences, type WebContents } from 'electron';
import { BROWSER_PARTITION } from './pages';

export type Device = 'camera' | 'microphone';

/** Where a page lies. A hosted application was chosen by the team; during a task nobody may be there to ask. */
export type PagePlace = { kind: 'tab' | 'task' } | { kind: 'application'; navId: string };

interface Options {
  placeOf(page: WebContents): PagePlace;
  window(): BrowserWindow | undefined;
  /** A hosted application wants a device that the system withholds from this program. */
  onDeviceWithheld(navId: string, device: Device): void;
  now?(): number;
}

const harmless = ['fullscreen', 'pointerLock', 'clipboard-sanitized-write', 'storage-access', 'top-level-storage-access'];
/** What the user is asked about, once for each site. Everything else is refused. */
const questions: Record<string, string> = {
  camera: '使用摄像头',
  microphone: '使用麦克风',
  geolocation: '获取你的位置',
  'clipboard-read': '读取剪贴板',
  notifications: '显示通知',
  openExternal: '打开其他应用',
};
const reminderMs = 1500;
/** After a refusal a site is not heard for a moment: it may have asked for everything at once. */
const patienceMs = 10_000;
const privacyPanes = { camera: 'Privacy_Camera', microphone: 'Privacy_Microphone' };

/** Decides what browsed pages may do beyond showing themselves. */
export function guardPermissions({ placeOf, window, onDeviceWithheld, now = Date.now }: Options) {
  const answers = new Map<string, boolean | Promise<boolean>>();
  const reminded = new Map<string, number>();
  const pages = session.fromPartition(BROWSER_PARTITION);

  function isWithheld(device: Device) {
    return process.platform === 'darwin' && systemPreferences.getMediaAccessStatus(device) !== 'granted';
  }

  const refusals = new Map<string, number>();
  let questionsAsked: Promise<unknown> = Promise.resolve();

  function askUser(origin: string, wish: string): boolean | Promise<boolean> {
    const key = `${wish} ${origin}`;
    const known = answers.get(key);
    if (known !== undefined) return known;
    const answer = questionsAsked.then(async () => {
      if (now() - (refusals.get(origin) ?? -patienceMs) < patienceMs) {
        answers.delete(key);
        return false;
      }
      const isAllowed = await showQuestion(origin, wish);
      answers.set(key, isAllowed);
      if (!isAllowed) refusals.set(origin, now());
      return isAllowed;
    });
    questionsAsked = answer.catch(() => answers.delete(key));
    answers.set(key, answer);
    return answer;
  }

  async function showQuestion(origin: string, wish: string) {
    const box = {
      type: 'question' as const,
      title: '网页请求权限',
      message: `允许此网页${questions[wish]}？`,
      detail: origin,
      buttons: ['允许', '拒绝'],
      defaultId: 1,
      cancelId: 1,
    };
    const owner = window();
    const { response } = await (owner ? dialog.showMessageBox(owner, box) : dialog.showMessageBox(box));
    return response === 0;
  }

  async function decide(page: WebContents, permission: string, devices: Device[], origin: string) {
    if (harmless.includes(permission)) return true;
    const place = placeOf(page);
    if (place.kind === 'application') {
      const withheld = devices.filter(isWithheld);
      for (const device of withheld) {
        const key = `${place.navId} ${device}`;
        if (now() - (reminded.get(key) ?? -reminderMs) < reminderMs) continue;
        reminded.set(key, now());
        onDeviceWithheld(place.navId, device);
      }
      return withheld.length === 0;
    }
    const wishes = permission === 'media' ? devices : [permission];
    if (wishes.length === 0 || !wishes.every(wish => Object.hasOwn(questions, wish)) || origin === 'null') return false;
    for (const wish of wishes) {
      if (place.kind === 'task' ? answers.get(`${wish} ${origin}`) !== true : !(await askUser(origin, wish))) return false;
    }
    return true;
  }

  pages.setPermissionRequestHandler((page, permission, answer, details) => {
    const types = 'mediaTypes' in details ? (details.mediaTypes ?? []) : [];
    const devices = types.map((type): Device => (type === 'video' ? 'camera' : 'microphone'));
    decide(page, permission, devices, originOf(details.requestingUrl)).then(answer, () => answer(false));
  });
  pages.setPermissionCheckHandler((page, permission, origin, { mediaType }) => {
    if (harmless.includes(permission) || (page && placeOf(page).kind === 'application')) return true;
    const wish = permission === 'media' ? (mediaType === 'video' ? 'camera' : 'microphone') : permission;
    return answers.get(`${wish} ${originOf(origin)}`) === true;
  });

  const systemQuestions = new Map<Device, Promise<boolean>>();
  return {
    /** Asks the system to let this program use a device. After a refusal only the user can change it, in the settings. */
    async requestDevice(mediaType: unknown) {
      if (mediaType !== 'camera' && mediaType !== 'microphone') return { granted: false, mediaType: String(mediaType ?? '') };
      if (process.platform !== 'darwin') return { granted: true, mediaType };
      let question = systemQuestions.get(mediaType);
      if (!question) {
        question = systemPreferences.askForMediaAccess(mediaType).finally(() => systemQuestions.delete(mediaType));
        systemQuestions.set(mediaType, question);
      }
      const granted = await question;
      if (!granted) void shell.openExternal(`x-apple.systempreferences:com.apple.preference.security?${privacyPanes[mediaType]}`);
      return { granted, mediaType };
    },
  };
}

const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : 'null');
