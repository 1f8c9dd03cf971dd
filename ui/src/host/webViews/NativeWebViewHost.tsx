import { useEffect, useState } from 'react';
import type { NavTarget } from '../../../../common/api/apps';
import { Box, Button, NoticeAlert, RegionalLoading, Stack, sentenceOf, uiColors } from '../../kit';
import { untilReachable } from '../connection';
import { qiwu } from '../desktop';
import { MediaPermissionDialog } from './MediaPermissionDialog';
import { NativeArea } from './NativeArea';
import { warnOfSsoFallback } from './ssoFallback';

interface NativeWebViewHostProps {
  viewId: string;
  /** Shown in texts. */
  name: string;
  /** The configured address; an existing view with the same address is reused. */
  sourceUrl: string;
  borderRadius?: number;
  deferAttachUntilLoaded?: boolean;
  /** Returns the address to load, often with a single-use ticket. Keep the function's identity stable across renders. */
  resolveTarget(): Promise<NavTarget>;
  /** Returns the version that the application has now. An open page with an earlier one says so. Stable like `resolveTarget`. */
  readVersion?(): Promise<string | undefined>;
}

/** An open page isn't kept waiting longer than this by a slow server. */
const maxVersionMs = 2000;

/** The placeholder for an external page that the main process keeps alive. Unmounting only hides the page. */
export function NativeWebViewHost(props: NativeWebViewHostProps) {
  const { viewId, name, sourceUrl, borderRadius = 0, deferAttachUntilLoaded = false, resolveTarget, readVersion } = props;
  const owner = `nav:${viewId}`;
  const [loading, setLoading] = useState(true);
  const [error, setError] = useState('');
  const [isOutdated, setOutdated] = useState(false);
  useEffect(() => qiwu?.browser.onNavViewUpdated(navId => navId === viewId && setOutdated(false)), [viewId]);

  useEffect(() => {
    if (!qiwu) return;
    const { browser } = qiwu;
    let gone = false;

    async function open() {
      // Without an answer in time, the view is reused.
      const late = new Promise<undefined>(resolve => setTimeout(resolve, maxVersionMs));
      const version = readVersion && (await Promise.race([readVersion(), late]).catch(() => undefined));
      if (gone) return;
      const restored = await browser.restoreNavView(viewId, sourceUrl, version);
      let answer: { ok: boolean } = restored;
      if (!restored?.ok) {
        if (gone) return;
        const { url, hideSiteNav, hideRules, ssoFallback } = await resolveTarget();
        if (gone) return;
        warnOfSsoFallback(ssoFallback);
        const options = { url, sourceUrl, version, borderRadius, deferAttach: deferAttachUntilLoaded, hideSiteNav, hideRules };
        answer = await browser.openNavView(viewId, options);
      }
      if (gone) return; // the main process shows no view that was released while it opened
      setOutdated(restored?.isOutdated === true);
      if (!answer?.ok) setError('内嵌浏览器当前不可用');
      else if (deferAttachUntilLoaded) await browser.setViewOwner(owner);
    }

    async function openWhenReachable(): Promise<void> {
      setLoading(true);
      setError('');
      try {
        await open();
      } catch (failure) {
        if (gone) return;
        setError(sentenceOf(failure, '打开失败'));
        setLoading(false);
        const wasAway = await untilReachable(() => gone);
        if (wasAway && !gone) return openWhenReachable();
      }
      if (!gone) setLoading(false);
    }

    void openWhenReachable();
    return () => {
      gone = true;
      browser.setViewOwner(null, owner).catch(() => {}); // releases only this owner's view
    };
  }, [viewId, owner, sourceUrl, borderRadius, deferAttachUntilLoaded, resolveTarget, readVersion]);

  return (
    <Stack sx={{ height: '100%' }}>
      {isOutdated && (
        <NoticeAlert
          severity="info"
          action={
            <Button size="small" onClick={() => qiwu?.browser.reloadNavView(viewId)}>
              刷新
            </Button>
          }
        >
          有新版本，刷新后可以使用
        </NoticeAlert>
      )}
      <Box sx={{ flex: 1, minHeight: 0 }}>
        <NativeArea owner={owner}>
          {loading && <RegionalLoading minHeight="100%" label={`正在打开${name}`} />}
          {error && <Box sx={{ display: 'grid', placeItems: 'center', height: '100%', px: 3, color: uiColors.muted }}>{error}</Box>}
          <MediaPermissionDialog viewId={viewId} name={name} />
        </NativeArea>
      </Box>
    </Stack>
  );
}
