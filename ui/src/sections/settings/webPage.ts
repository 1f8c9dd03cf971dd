import type { WebPageSettings } from '../../../../common/api/apps';

export const plainWebPage: WebPageSettings = { ssoProvider: '', ssoClientId: '', hideSiteNav: false, hideRules: [] };

export const isWebUrl = (url: string): boolean => /^https?:\/\//i.test(url.trim());

/** The platform's sign-on needs the App ID of one of its applications. */
export const lacksAppId = ({ ssoProvider, ssoClientId }: WebPageSettings): boolean =>
  ssoProvider === 'qiwu' && !ssoClientId.trim().startsWith('qiwu_app_');
