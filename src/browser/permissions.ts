import { BrowserWindow, type Session, shell, systemPreferences, type WebContents } from 'electron';
import { showMessageBox } from '../showMessageBox';

type Device = 'camera' | 'microphone';

interface Options {
  /** The id of the requesting hosted application, which is trusted because the team configured it; undefined for any other site. */
  applicationOf?(page: WebContents, origin: string): string | undefined;
  mainWindow?(): BrowserWindow | undefined;
  /** Called when a hosted application requests a device that the system denies to this program. */
  onDeviceWithheld?(navId: string, device: Device): void;
  now?(): number;
}

const harmless = ['fullscreen', 'pointerLock', 'clipboard-sanitized-write', 'storage-access', 'top-level-storage-access'];
/** Permissions that the user is asked about, once per site. All others are denied. */
const questions: Record<string, string> = {
  camera: '使用摄像头',
  microphone: '使用麦克风',
  geolocation: '获取你的位置',
  'clipboard-read': '读取剪贴板',
  notifications: '显示通知',
};
/** Schemes that run programs, open files or reach other computers. */
const dangerousSchemes = new Set(
  (
    'afp,data,file,hcp,jar,javascript,mk,ms-appinstaller,ms-help,ms-its,ms-msdt,ms-officecmd,nfs,res,search,search-ms,shell,smb,vbscript,' +
    'view-source'
  ).split(','),
);
/** A link to another program is asked about by its scheme: the answer for one program holds for no other. */
function schemeOf(link: string): string[] {
  const scheme = /^[a-z][a-z\d+.-]*:/i.exec(link)?.[0].toLowerCase();
  return scheme && !dangerousSchemes.has(scheme.slice(0, -1)) ? [scheme] : [];
}
const questionOf = (capability: string) =>
  capability.endsWith(':') ? `打开 ${capability} 链接` : Object.hasOwn(questions, capability) ? questions[capability] : undefined;
const reminderMs = 1500;
/** After a refusal, a site's requests are denied for this long: it may have requested several permissions at once. */
const refusalCooldownMs = 10_000;
const privacyPanes = { camera: 'Privacy_Camera', microphone: 'Privacy_Microphone' };

/** Handles the permission requests of a session's pages. Without a handler, a session grants everything. */
export function guardPermissions(
  pages: Session,
  { applicationOf = () => undefined, mainWindow, onDeviceWithheld, now = Date.now }: Options = {},
) {
  const answers = new Map<string, boolean | Promise<boolean>>();
  const reminded = new Map<string, number>();

  function isWithheld(device: Device) {
    return process.platform === 'darwin' && systemPreferences.getMediaAccessStatus(device) !== 'granted';
  }

  const refusals = new Map<string, number>();
  let questionsAsked: Promise<unknown> = Promise.resolve();

  function askUser(origin: string, capability: string, page: WebContents): boolean | Promise<boolean> {
    const key = `${capability} ${origin}`;
    const known = answers.get(key);
    if (known !== undefined) return known;
    const answer = questionsAsked.then(async () => {
      if (now() - (refusals.get(origin) ?? -refusalCooldownMs) < refusalCooldownMs) {
        answers.delete(key);
        return false;
      }
      const isAllowed = await showQuestion(origin, capability, page);
      answers.set(key, isAllowed);
      if (!isAllowed) refusals.set(origin, now());
      return isAllowed;
    });
    questionsAsked = answer.catch(() => answers.delete(key));
    answers.set(key, answer);
    return answer;
  }

  async function showQuestion(origin: string, capability: string, page: WebContents) {
    const box = {
      type: 'question' as const,
      title: '网页请求权限',
      message: `允许此网页${questionOf(capability)}？`,
      detail: origin,
      buttons: ['允许', '拒绝'],
      defaultId: 1,
      cancelId: 1,
    };
    const { response } = await showMessageBox(box, BrowserWindow.fromWebContents(page) ?? mainWindow?.());
    return response === 0;
  }

  async function decide(page: WebContents, permission: string, devices: Device[], origin: string, link: string) {
    if (harmless.includes(permission)) return true;
    const application = permission === 'media' ? applicationOf(page, origin) : undefined;
    if (application !== undefined) {
      const withheld = devices.filter(isWithheld);
      for (const device of withheld) {
        const key = `${application} ${device}`;
        if (now() - (reminded.get(key) ?? -reminderMs) < reminderMs) continue;
        reminded.set(key, now());
        onDeviceWithheld?.(application, device);
      }
      return withheld.length === 0;
    }
    const capabilities = permission === 'media' ? devices : permission === 'openExternal' ? schemeOf(link) : [permission];
    if (capabilities.length === 0 || !capabilities.every(questionOf) || origin === 'null') return false;
    for (const capability of capabilities) if (!(await askUser(origin, capability, page))) return false;
    return true;
  }

  pages.setPermissionRequestHandler((page, permission, answer, details) => {
    const types = 'mediaTypes' in details ? (details.mediaTypes ?? []) : [];
    const devices = types.map((type): Device => (type === 'video' ? 'camera' : 'microphone'));
    const link = 'externalURL' in details ? (details.externalURL ?? '') : '';
    decide(page, permission, devices, originOf(details.requestingUrl), link).then(answer, () => answer(false));
  });
  pages.setPermissionCheckHandler((page, permission, origin, { mediaType }) => {
    if (harmless.includes(permission)) return true;
    if (permission === 'media' && page && applicationOf(page, originOf(origin)) !== undefined) return true;
    const capability = permission === 'media' ? (mediaType === 'video' ? 'camera' : 'microphone') : permission;
    return answers.get(`${capability} ${originOf(origin)}`) === true;
  });
}

const systemQuestions = new Map<Device, Promise<boolean>>();

/** Requests access to a device from the system. After a refusal, only the user can grant it, in the system settings. */
export async function requestDevice(mediaType: unknown) {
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
}

const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : 'null');
