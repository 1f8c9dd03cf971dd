/*
 * Holds the rules for a sidebar entry on its way from the form to the server. The dialog starts
 * from `newItem`, checks the draft with `problemsOf` and completes it with `toItem`; `toSent`
 * comes later, when the whole menu is saved. The functions build new objects and leave their
 * arguments unchanged.
 */
import type { AiApplication, DesktopNavItem, SsoProvider } from '../../../../../common/api/apps';
import { isWebUrl, lacksAppId, plainWebPage } from '../webPage';

/**
 * Serves as the blank entry and as the source of defaults under a stored one. The empty `id` marks
 * an entry that has not been created yet.
 */
export const newItem: DesktopNavItem = {
  id: '',
  name: '',
  iconKey: '',
  iconUrl: '',
  targetType: 'url',
  url: '',
  applicationKey: '',
  hideBrowserChrome: true,
  enabled: true,
  ...plainWebPage,
};

const isWeb = ({ targetType }: DesktopNavItem) => targetType !== 'application';

/**
 * Gives `false` for a check that passes and a pair of field and message for one that fails. The
 * address and the App ID are checked for web pages only, the application key for applications
 * only.
 */
export const problemsOf = (item: DesktopNavItem, applications: AiApplication[]) => [
  !item.name.trim() && (['name', '请填写菜单名称'] as const),
  isWeb(item) && !isWebUrl(item.url) && (['url', '地址必须以 http:// 或 https:// 开头'] as const),
  !isWeb(item) &&
    !applications.some(({ appKey }) => appKey === item.applicationKey) &&
    (['applicationKey', '请选择当前团队已开通的 AI 应用'] as const),
  isWeb(item) && lacksAppId(item) && (['ssoClientId', '请填写有效的联合登录 App ID'] as const),
];

/** Clears the fields of the other target type, and a sign-on provider that is no longer offered. */
export function toItem(item: DesktopNavItem, providers: SsoProvider[]): DesktopNavItem {
  const web = isWeb(item);
  const ssoProvider = web && providers.includes(item.ssoProvider) ? item.ssoProvider : '';
  // An existing id must be kept, because the menu order refers to the entry by it.
  // `crypto.randomUUID` is missing in pages outside a secure context, hence the fallback made of
  // the time and random characters.
  return {
    ...item,
    id: item.id || (crypto.randomUUID?.() ?? `nav-${Date.now()}-${Math.random().toString(36).slice(2)}`),
    name: item.name.trim(),
    url: web ? item.url.trim() : '',
    applicationKey: web ? '' : item.applicationKey,
    ssoProvider,
    ssoClientId: ssoProvider === 'qiwu' ? item.ssoClientId.trim() : '',
  };
}

/** Applies a chosen application to the item. Its name replaces the item's, unless the user has typed one. */
export function withApplication(item: DesktopNavItem, chosen: AiApplication, applications: AiApplication[]): Partial<DesktopNavItem> {
  // A typed name is recognised by comparison. If the previous application is called 'CRM', the
  // name 'CRM' gives way to the new one, while 'Our CRM' stays. A blank name is replaced too.
  const usesDefaultName = !item.name.trim() || item.name === applications.find(({ appKey }) => appKey === item.applicationKey)?.name;
  return {
    applicationKey: chosen.appKey,
    iconKey: chosen.iconKey ?? '',
    iconUrl: chosen.iconUrl ?? '',
    name: usesDefaultName ? chosen.name : item.name,
  };
}

/**
 * Other fields are sent even when falsy, so `enabled: false` is sent while an empty `iconUrl` is
 * left out.
 */
const leftOutWhenEmpty = ['id', 'iconKey', 'iconUrl', 'applicationKey', 'ssoProvider', 'ssoClientId'];

export function toSent(item: DesktopNavItem): DesktopNavItem {
  const fields = Object.entries({ targetType: 'url', ...item }).filter(([name, value]) => value || !leftOutWhenEmpty.includes(name));
  return Object.fromEntries(fields) as unknown as DesktopNavItem;
}
