/*
 * Opens a hosted application in the way its source and the platform call for. Custom ones load
 * their entry page in a native view; the others first ask the server for a session address through
 * `resolveHostedTarget`. On the desktop `FramedWebView` receives that function, and in a browser
 * `ApplicationFrame` calls it and puts the result in an iframe. A new identity of the function
 * starts a new launch, so its dependencies decide when an application starts again.
 */
import { useCallback, useEffect, useState } from 'react';
import type { AiApplication, AppRuntimeSession, NavTarget } from '../../../../common/api/apps';
import { ApiError, enterpriseApi } from '../../api';
import { ApplicationWebView, FramedWebView } from '../../host/webViews/NavEntryView';
import { warnOfSsoFallback } from '../../host/webViews/ssoFallback';
import {
  Box,
  Button,
  cardTokens,
  EmptyState,
  isDesktop,
  NoticeAlert,
  outsideLink,
  RegionalLoading,
  radii,
  sentenceOf,
  toast,
  useWorkspaceWording,
} from '../../kit';
import { viewIdOf } from '../../shared/applications/hostedViews';
import { type DeepLink, requestedAddress } from './deepLink';
import { DesktopIcon } from './icons';

/**
 * `||` makes an empty setting fall back too, to the `/download` path on the page's own origin.
 */
const downloadPage: string = import.meta.env.VITE_DOWNLOAD_PAGE_URL || `${location.origin}/download`;

interface HostedPanelProps {
  application: AiApplication;
  link: DeepLink;
}

/** A web application that is ready to open: in a native view on the desktop, else in a frame. */
export function HostedPanel({ application, link }: HostedPanelProps) {
  const { source, entryPage, appKey } = application;
  const frameRadius = link.directApplicationKey ? 0 : radii.panel;
  // A custom application needs the desktop and an http or https entry page. Otherwise the panel
  // stays empty.
  if (source === 'custom' && !(isDesktop && /^https?:\/\//i.test(entryPage))) return null;
  // The link may be meant for another application, whose address must not be opened here.
  const requestedUrl = link.requestedAppKey === appKey ? link.requestedApplicationUrl : undefined;
  return (
    <Box sx={{ height: '100%', overflow: 'hidden', borderRadius: `${frameRadius}px`, border: frameRadius ? cardTokens.border : undefined }}>
      {source === 'custom' ? (
        <ApplicationWebView application={application} requestedUrl={requestedUrl || undefined} frameRadius={frameRadius} />
      ) : (
        <SessionView application={application} link={link} frameRadius={frameRadius} />
      )}
    </Box>
  );
}

/** Code and marketplace applications are entered through a session that the server issues for each opening. */
function SessionView({ application, link: latestLink, frameRadius }: HostedPanelProps & { frameRadius: number }) {
  const { id, source, name, entryPage, displayVersion } = application;
  // A link to another application must not start this one again.
  const [link, setLink] = useState(latestLink);
  // Setting state while rendering makes React render again at once, before the children see the
  // old link. It ends after one round, because the versions then match. If version 3 is held and
  // version 4 names another application, 3 stays.
  if (latestLink.requestedAppKey === application.appKey && latestLink.taskRequestVersion !== link.taskRequestVersion) setLink(latestLink);
  const requestedUrl = requestedAddress(application, link);
  const linkVersion = link.taskRequestVersion;
  // `linkVersion` isn't read inside, but it makes a repeated link to the same address start a new
  // session.
  const resolveHostedTarget = useCallback(async (): Promise<NavTarget> => {
    const create = source === 'saas' ? enterpriseApi.createSaasRuntimeSession : enterpriseApi.createCodeRuntimeSession;
    const { url, ssoFallback }: AppRuntimeSession = await create(id, requestedUrl);
    // The entry page stands in when the server returns no address.
    return { url: url || entryPage, hideSiteNav: false, hideRules: [], ssoFallback };
  }, [id, source, entryPage, requestedUrl, linkVersion]);

  // Marketplace applications carry their version with them. For the others it is the id of the
  // project's active release, or undefined if none is active.
  const readVersion = useCallback(async () => {
    if (source === 'saas') return displayVersion;
    const { releases } = await enterpriseApi.listCodeReleases();
    return releases.find(({ projectId, status }) => projectId === id && status === 'active')?.id;
  }, [id, source, displayVersion]);

  // In a browser, an application without an entry page is turned down before any session is
  // requested.
  if (!isDesktop)
    return entryPage ? <ApplicationFrame application={application} resolveTarget={resolveHostedTarget} /> : <InvalidAddress />;
  return (
    <FramedWebView
      viewId={viewIdOf(application)}
      name={name}
      sourceUrl={requestedUrl ?? entryPage}
      frameRadius={frameRadius}
      resolveTarget={resolveHostedTarget}
      readVersion={readVersion}
    />
  );
}

/**
 * The host must be followed by a colon or a slash, so a longer name that merely begins with
 * `localhost` doesn't match.
 */
const onThisComputer = /^http:\/\/(127\.0\.0\.1|localhost)[:/]/i;
/** Only https, except for a development server on this computer, which serves the page and the applications over http. */
const isFramed = (url: string) => /^https:\/\//i.test(url) || (onThisComputer.test(location.href) && onThisComputer.test(url));

type Launch = { url: string } | { error: string } | 'launching' | 'desktopRequired';

function ApplicationFrame({ application, resolveTarget }: { application: AiApplication; resolveTarget(): Promise<NavTarget> }) {
  const fromMarketplace = application.source === 'saas';
  const [launch, setLaunch] = useState<Launch>('launching');

  useEffect(() => {
    let left = false;
    // Takes the previous frame or error off the screen while the next launch is under way.
    setLaunch('launching');
    resolveTarget().then(
      ({ url, ssoFallback }) => {
        // The cleanup sets `left` when the panel unmounts or a newer launch begins. The request
        // isn't cancelled, so its late answer must be dropped here, or it would replace the newer
        // one.
        if (left) return;
        warnOfSsoFallback(ssoFallback);
        setLaunch({ url });
      },
      failure => {
        if (left) return;
        // The server uses a separate code for each kind of application. This refusal leads to the
        // download notice, without the error toast.
        const desktopOnly = fromMarketplace ? 'SAAS_APP_DESKTOP_REQUIRED' : 'CUSTOM_APP_DESKTOP_REQUIRED';
        if (failure instanceof ApiError && failure.code === desktopOnly) return setLaunch('desktopRequired');
        const error = sentenceOf(failure, '应用启动失败');
        toast.error(error);
        setLaunch({ error });
      },
    );
    return () => {
      left = true;
    };
  }, [resolveTarget, fromMarketplace]);

  if (launch === 'desktopRequired') return <DesktopRequiredNotice fromMarketplace={fromMarketplace} />;
  if (launch === 'launching') return <RegionalLoading data-application-launch-loading="" minHeight="100%" label="正在打开应用" />;
  // The two string states must be handled before this line, because `in` throws on a string.
  if ('error' in launch)
    return (
      <NoticeAlert severity="error" sx={{ m: 2 }}>
        {launch.error}
      </NoticeAlert>
    );
  // Checks the address that will really be loaded, which may be the server's rather than the entry
  // page.
  if (!isFramed(launch.url)) return <InvalidAddress />;
  return (
    <Box
      component="iframe"
      data-code-application-frame=""
      title={application.name}
      src={launch.url}
      sandbox="allow-scripts allow-forms allow-same-origin allow-downloads allow-popups"
      allow="camera; microphone; clipboard-read; clipboard-write"
      referrerPolicy="no-referrer"
      sx={{ display: 'block', width: '100%', height: '100%', border: 0 }}
    />
  );
}

function InvalidAddress() {
  return (
    <NoticeAlert severity="warning" sx={{ m: 2 }}>
      应用托管地址无效，请联系平台管理员完成正式发布。
    </NoticeAlert>
  );
}

function DesktopRequiredNotice({ fromMarketplace }: { fromMarketplace: boolean }) {
  const { personal, accountContext } = useWorkspaceWording();
  const description = fromMarketplace
    ? `${personal ? '已安装的' : '团队安装的'}开发者应用仅允许在栖梧AI桌面端内打开。安装桌面端后，从${accountContext}的“AI应用”中进入。`
    : `${accountContext}未开放自建应用的浏览器访问。安装桌面端后，从“AI应用”中打开即可。`;
  return (
    <EmptyState
      icon={<DesktopIcon />}
      title="请在栖梧AI桌面端打开"
      description={description}
      action={
        <Button component="a" variant="contained" {...outsideLink(downloadPage)}>
          去官网下载
        </Button>
      }
      sx={{ minHeight: '100%' }}
    />
  );
}
