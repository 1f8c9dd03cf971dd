import { operation } from '../contract';

/** The single sign-on provider for a team's web page; empty for none. */
export type SsoProvider = '' | 'dudarez' | 'qiwu';

/** Single sign-on failed; the page opens without it. */
export interface SsoFallback {
  message: string;
  requestId: string;
}

export interface HideRegionSelection {
  selector: string;
  note: string;
}

/** An entry that a team adds to the menu of its desktops. */
export interface DesktopNavItem {
  id: string;
  name: string;
  iconKey: string;
  iconUrl: string;
  targetType?: 'url' | 'application';
  url: string;
  applicationKey: string;
  hideBrowserChrome: boolean;
  hideSiteNav: boolean;
  /** Without any, the regions are found automatically. */
  hideRules: HideRegionSelection[];
  ssoProvider: SsoProvider;
  ssoClientId: string;
  enabled: boolean;
}

export interface DesktopNav {
  items: DesktopNavItem[];
  /** Menu keys: `builtin:` and a section's id, or `custom:` and an item's id. */
  order: string[];
  hiddenBuiltinKeys: string[];
}

export interface DesktopNavConfig extends DesktopNav {
  canEdit: boolean;
  ssoAvailable: boolean;
  qiwuSsoAvailable?: boolean;
  maxItems?: number;
}

/** Where a web entry leads, with the sign-on applied when there is one. */
export interface NavTarget {
  url: string;
  hideSiteNav: boolean;
  hideRules: HideRegionSelection[];
  ssoFallback?: SsoFallback;
}

export const desktopMenuTable = {
  getDesktopNav: operation('GET /api/enterprise/desktop-nav').takes<undefined>().returns<DesktopNavConfig>(),
  updateDesktopNav: operation(
    'PUT /api/enterprise/desktop-nav',
    (items: DesktopNavItem[], order: string[], hiddenBuiltinKeys: string[]) => ({
      body: { items, order, hiddenBuiltinKeys },
    }),
  ).returns<DesktopNav>(),
  resolveDesktopNavTarget: operation('POST /api/enterprise/desktop-nav/items/:itemId/target')
    .takes<undefined>()
    .unkeyed()
    .returns<NavTarget>(),
};
