/*
 * Shows pages from outside the app: on the desktop they go to NativeWebViewHost, and in an
 * ordinary browser a card offers to open them in a tab of their own. The wrappers for the desktop
 * pair a view id and a source address with a callback, so the address to load is asked for only
 * when the host calls it. Catalog applications take the same path through a rounded frame. In the
 * browser, openInBrowserTab opens a blank tab first, then asks for the address and either sends
 * the tab there or closes it with a message.
 */
import { useCallback, useState } from 'react';
import type { NavTarget } from '../../../../common/api/apps';
import { type DesktopNavItem, enterpriseApi } from '../../api';
import { Box, Button, fontSizes, isDesktop, OpenInNewIcon, outsideLink, radii, sentenceOf, toast, uiColors } from '../../kit';
import { NativeWebViewHost } from './NativeWebViewHost';

/** A web address that the team has put into its menu. */
export function NavEntryView({ item }: { item: DesktopNavItem }) {
  return isDesktop ? <NavEntryWebView item={item} /> : <WebFallbackCard item={item} />;
}

function NavEntryWebView({ item: { id, name, url } }: { item: DesktopNavItem }) {
  // Keeps its identity while the id stays the same, so a mere re-render does not hand the host a
  // new function.
  const resolveTarget = useCallback(() => enterpriseApi.resolveDesktopNavTarget(id), [id]);
  return <NativeWebViewHost viewId={id} name={name} sourceUrl={url} resolveTarget={resolveTarget} />;
}

interface FramedWebViewProps {
  viewId: string;
  name: string;
  sourceUrl: string;
  frameRadius?: number;
  resolveTarget(): Promise<NavTarget>;
  /**
   * May yield undefined, and an open page is shown even if this never settles.
   */
  readVersion?(): Promise<string | undefined>;
}

/** A native page inside a rounded frame of one pixel. */
export function FramedWebView({ frameRadius = 8, ...host }: FramedWebViewProps) {
  // The page's corners lie one pixel inside the frame, so a frame radius of 8 gives 7, and 0 stays
  // 0 instead of becoming -1. With the deferral, the host claims the view only after openNavView
  // has answered.
  return <NativeWebViewHost {...host} borderRadius={Math.max(0, frameRadius - 1)} deferAttachUntilLoaded />;
}

interface ApplicationWebViewProps {
  application: { appKey: string; name: string; entryPage: string };
  /**
   * Takes the place of entryPage. An empty string counts as not given.
   */
  requestedUrl?: string;
  frameRadius?: number;
}

/** The web page of a catalog application. */
export function ApplicationWebView({ application: { appKey, name, entryPage }, requestedUrl, frameRadius }: ApplicationWebViewProps) {
  const resolveTarget = useCallback(() => enterpriseApi.resolveCatalogCustomApplicationUrl(appKey, requestedUrl), [appKey, requestedUrl]);
  // The prefix sets these ids apart from those of menu entries, which are used as they are. The
  // requested address is not part of the id, so different addresses of one application share a
  // view id.
  const viewId = `application:${appKey}`;
  return (
    <FramedWebView
      viewId={viewId}
      name={name}
      sourceUrl={requestedUrl || entryPage}
      frameRadius={frameRadius}
      resolveTarget={resolveTarget}
    />
  );
}

/** In an ordinary browser, such a page opens in a separate tab. */
function WebFallbackCard({ item: { id, name } }: { item: DesktopNavItem }) {
  // True from the click until openInBrowserTab calls done, so that a second click cannot open a
  // second tab.
  const [opening, setOpening] = useState(false);
  const open = () => {
    setOpening(true);
    void openInBrowserTab(
      name,
      () => enterpriseApi.resolveDesktopNavTarget(id),
      () => setOpening(false),
    );
  };
  return (
    <Box sx={{ display: 'grid', placeItems: 'center', height: '100%', p: 3 }}>
      <Box sx={{ display: 'grid', justifyItems: 'center', gap: 1.5, maxWidth: 480, textAlign: 'center' }}>
        <Box
          aria-hidden
          sx={{
            display: 'grid',
            placeItems: 'center',
            width: 64,
            height: 64,
            borderRadius: `${radii.overlay}px`,
            border: `1px solid ${uiColors.border}`,
            backgroundColor: uiColors.surface,
            color: uiColors.subtle,
          }}
        >
          <OpenInNewIcon sx={{ fontSize: 28 }} />
        </Box>
        <Box component="h1" sx={{ m: 0, fontSize: fontSizes.heading, fontWeight: 600 }}>
          {name}
        </Box>
        <Box sx={{ color: uiColors.muted }}>
          网页版无法直接在栖梧AI中打开外部应用，请使用浏览器新选项卡访问。登录和扫码等功能将在完整网页环境中正常运行。
        </Box>
        <Button variant="contained" size="large" disabled={opening} endIcon={<OpenInNewIcon />} onClick={open}>
          {opening ? '正在打开…' : '用浏览器打开'}
        </Button>
      </Box>
    </Box>
  );
}

/**
 * Opens the tab during the click, before the address is known, because the browser would block it later. Returns false if it is blocked
 * anyway.
 */
export async function openInBrowserTab(name: string, resolveTarget: () => Promise<NavTarget>, done?: () => void): Promise<boolean> {
  // Opened without the noopener feature, because window.open would then return null and the tab
  // could be neither written to nor sent on.
  const tab = window.open('about:blank');
  if (!tab) {
    toast.error('浏览器阻止了新选项卡，请允许本站打开弹窗后重试');
    // This exit lies before the try whose finally calls done, so it has to make the call itself.
    done?.();
    return false;
  }
  try {
    tab.document.title = `正在打开${name}`;
    Object.assign(tab.document.body.style, {
      display: 'grid',
      placeItems: 'center',
      height: '100vh',
      margin: '0',
      font: '14px sans-serif',
      background: uiColors.canvas,
    });
    tab.document.body.textContent = `正在打开${name}…`;
    // Cut while the tab is still blank, because the page loaded into it later could otherwise
    // reach this window through window.opener.
    tab.opener = null;
  } catch {
    // the tab works without the text
  }
  try {
    // For an address such as javascript:alert(1) there is no link. The error thrown then takes the
    // same way as a failed request: the tab is closed and a toast gives the reason.
    const link = outsideLink((await resolveTarget()).url);
    if (!link) throw new Error('打开外部应用失败');
    // The user may have closed the tab during the wait. Using replace leaves no blank page behind
    // in the tab's history.
    if (!tab.closed) tab.location.replace(link.href);
  } catch (error) {
    if (!tab.closed) tab.close();
    toast.error(sentenceOf(error, '打开外部应用失败'));
  } finally {
    done?.();
  }
  // True says only that the tab was not blocked; a target that could not be resolved also ends
  // here, after its toast.
  return true;
}
