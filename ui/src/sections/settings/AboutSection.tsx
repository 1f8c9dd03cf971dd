/*
 * Builds the About page from the product name and version, feedback and agreement rows, and cards
 * for updates, the cache and debugging. useClientFacts loads the data on mounting and owns the
 * update and cache state; the two cards receive these values with their setters and write new
 * results back. The desktop bridge qiwu may be absent. The last three cards are then left out, and
 * agreements open in a browser window.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import logo from '../../../../assets/icon.svg';
import type { AppInfo, CacheTotals, UpdateInfo } from '../../../../common/bridge';
import { readPublic } from '../../api';
import { qiwu } from '../../host/desktop';
import { Box, Button, Chip, fontSizes, OverlayFrame, outsideLink, PageHeader, SectionCard, sentenceOf, toast, uiColors } from '../../kit';
import { UpdateControl } from '../../shared/update/UpdateControl';
import { AboutRow } from './AboutRow';
import { FeedbackEntry } from './feedback/FeedbackEntry';

interface AgreementConfig {
  privacyAgreementUrl?: string;
  userAgreementUrl?: string;
}
/**
 * Sent on window after a successful clearing and carries no details.
 */
const cacheClearedEvent = 'qiwu-local-cache-cleared';
const emptyCache: CacheTotals = { count: 0, bytes: 0, resourceCount: 0, conversationCount: 0 };

/**
 * The early return keeps power at 1 or more, so the unit index is valid. For 1536 bytes, log2 is
 * about 10.58, power is 1 and the result is 1.5 KB. Sizes beyond the last unit stay in GB: 1024 to
 * the fourth power gives 1024.0 GB.
 */
export function formatBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  const units = ['KB', 'MB', 'GB'];
  const power = Math.min(units.length, Math.floor(Math.log2(bytes) / 10));
  return `${(bytes / 1024 ** power).toFixed(1)} ${units[power - 1]}`;
}

/** Version, agreements, updates and caches of this client. */
export function AboutSection({ autoCheckUpdateRequest = 0 }: { autoCheckUpdateRequest?: number }) {
  const { info, update, setUpdate, cache, setCache, agreements } = useClientFacts();
  // The dash shows until the version arrives, and remains if there is no bridge or the request
  // fails.
  const version = info ? `版本 ${info.version}${info.buildEnv === 'dev' ? ' · dev' : ''}` : '版本 —';
  return (
    <Box sx={{ display: 'grid', gap: 2 }}>
      <PageHeader heading="h2" title="关于栖梧AI" />
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 2 }}>
        <Box component="img" src={logo} alt="" sx={{ width: 64, height: 64 }} />
        <Box sx={{ minWidth: 0 }}>
          <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
            <Box component="span" sx={{ fontSize: fontSizes.heading, fontWeight: 600, color: uiColors.textStrong }}>
              栖梧AI 企业版
            </Box>
            <Chip label={version} />
          </Box>
          <Box sx={{ mt: 0.25, color: uiColors.muted }}>快速定制你的企业AI</Box>
        </Box>
      </Box>
      <SectionCard>
        <FeedbackEntry />
        <AgreementRow title="用户隐私协议" hint="查看个人信息与隐私保护说明" url={agreements.privacyAgreementUrl} />
        <AgreementRow title="会员服务协议" hint="查看产品服务使用规则" url={agreements.userAgreementUrl} last />
      </SectionCard>
      {qiwu && <UpdatePart update={update} setUpdate={setUpdate} request={autoCheckUpdateRequest} />}
      {qiwu && <CachePart cache={cache} setCache={setCache} />}
      {qiwu && <DebugPart />}
    </Box>
  );
}

/** Loads the section's data each time it opens. A failed request leaves its value unset. */
function useClientFacts() {
  const [info, setInfo] = useState<AppInfo>();
  const [update, setUpdate] = useState<UpdateInfo>();
  const [cache, setCache] = useState<CacheTotals>();
  const [agreements, setAgreements] = useState<AgreementConfig>({});
  useEffect(() => {
    // Set on unmounting, so an answer that arrives later is dropped.
    let closed = false;
    // Without the bridge the request is undefined and nothing happens. Rejections are swallowed
    // one by one, so a failed request does not disturb the others. The comma in the type parameter
    // keeps TSX from reading it as a tag.
    const take = <Value,>(request: Promise<Value> | undefined, put: (value: Value) => void) =>
      request?.then(
        value => !closed && put(value),
        () => {},
      );
    void take(qiwu?.getAppInfo(), setInfo);
    // Stores the answer only if it reports an update, and keeps a value already present, so a slow
    // first answer does not replace the result of a check made meanwhile.
    void take(qiwu?.getUpdateInfo(), next => next?.hasUpdate && setUpdate(known => known ?? next));
    void take(qiwu?.cacheSize(), setCache);
    void take(readPublic<{ config?: AgreementConfig }>('/api/agreement-config'), ({ config }) => setAgreements(config ?? {}));
    return () => {
      closed = true;
    };
  }, []);
  return { info, update, setUpdate, cache, setCache, agreements };
}

function AgreementRow({ title, hint, url, last = false }: { title: string; hint: string; url?: string; last?: boolean }) {
  // Without a usable link the row only warns. On the desktop the in-app browser comes first, and
  // openExternal takes over if that call rejects.
  const open = () => {
    const link = outsideLink(url);
    if (!link) toast.warning('协议链接未配置');
    else if (qiwu) qiwu.openInAppBrowser(link.href).catch(() => qiwu?.openExternal(link.href));
    else window.open(link.href, '_blank', 'noopener,noreferrer');
  };
  return <AboutRow title={title} hint={hint} last={last} onClick={open} />;
}

function Hint({ children }: { children: ReactNode }) {
  return <Box sx={{ mt: 1.25, fontSize: fontSizes.caption, lineHeight: 1.6, color: uiColors.muted }}>{children}</Box>;
}

interface UpdatePartProps {
  update?: UpdateInfo;
  setUpdate(update: UpdateInfo | undefined): void;
  /** Each new value above 0 runs one update check. */
  request: number;
}

function UpdatePart({ update, setUpdate, request }: UpdatePartProps) {
  const [checking, setChecking] = useState(false);
  const [notesOpen, setNotesOpen] = useState(false);
  // A ref changes at once, whereas the checking state changes with the next render. A second call
  // in between, from the button or the request effect, is therefore stopped.
  const busy = useRef(false);

  async function check() {
    if (busy.current || !qiwu) return;
    busy.current = true;
    setChecking(true);
    // Dropping the earlier result brings back the check button, which shows the progress. If the
    // check fails, that result stays cleared.
    setUpdate(undefined);
    try {
      const found = await qiwu.checkUpdate();
      setUpdate(found);
      // The order matters: a missing or unavailable answer must be ruled out before the client is
      // reported as up to date.
      if (found?.hasUpdate) toast.info(`发现新版本 ${found.latestVersion}`);
      else if (!found || found.unavailable) toast.info('暂时无法检查更新，请稍后再试');
      else toast.success('当前已是最新版本');
    } catch {
      toast.info('暂时无法检查更新，请稍后再试');
    } finally {
      // Released in finally, so that a failed check can be repeated.
      busy.current = false;
      setChecking(false);
    }
  }
  useEffect(() => {
    // Depends on the number alone, so other renders start no check. The default 0 does nothing,
    // while mounting with a value above 0 checks at once.
    if (request > 0) void check();
  }, [request]);

  return (
    <SectionCard title="版本更新">
      {update?.hasUpdate && update.downloadUrl ? (
        <UpdateControl update={update} onShowNotes={update.notes ? () => setNotesOpen(true) : undefined} />
      ) : (
        <Button variant="outlined" color="inherit" disabled={checking} onClick={check}>
          {checking ? '检查中…' : '检查更新'}
        </Button>
      )}
      <Hint>应用也会在启动后与每 4 小时自动检查一次，有新版本时通过通知提醒。</Hint>
      {notesOpen && update && (
        <OverlayFrame
          title={`v${update.latestVersion} 更新说明`}
          onClose={() => setNotesOpen(false)}
          footer={<Button onClick={() => setNotesOpen(false)}>关闭</Button>}
        >
          <Box sx={{ maxHeight: '60vh', overflowY: 'auto', whiteSpace: 'pre-wrap' }}>{update.notes || '暂无更新说明'}</Box>
        </OverlayFrame>
      )}
    </SectionCard>
  );
}

function CachePart({ cache, setCache }: { cache?: CacheTotals; setCache(cache: CacheTotals): void }) {
  const [clearing, setClearing] = useState(false);
  async function clear() {
    if (!qiwu) return;
    setClearing(true);
    try {
      // These figures describe what was removed and feed the message; a count of 0 means there was
      // nothing to clear.
      const { count, bytes } = await qiwu.cacheClear();
      // The totals are set to zero without measuring again, which also disables the button. If
      // clearing fails, this line is not reached and the old totals stay.
      setCache(emptyCache);
      window.dispatchEvent(new Event(cacheClearedEvent));
      toast.success(count === 0 ? '缓存已是空的' : `已清除 ${count} 项本地缓存，释放 ${formatBytes(bytes)}`);
    } catch (error) {
      toast.error(sentenceOf(error, '清除失败'));
    } finally {
      setClearing(false);
    }
  }
  // The test on cache?.count disables the button both while the totals are unknown and when they
  // are zero.
  return (
    <SectionCard title="本地缓存">
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
        <Button variant="outlined" color="inherit" disabled={clearing || !cache?.count} onClick={clear}>
          {clearing ? '清除中…' : '清除缓存'}
        </Button>
        <span>{cache ? `共 ${cache.count} 项 · ${formatBytes(cache.bytes)}` : '统计中…'}</span>
      </Box>
      <Hint>群聊头像、任务结果图和最近 100 个会话快照会缓存在本地，用于快速打开；清除后将在下次浏览时重新获取。</Hint>
    </SectionCard>
  );
}

/** Hidden until the user presses Ctrl or Command with Shift and D. */
function DebugPart() {
  const [shown, setShown] = useState(false);
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // Shift makes the key arrive as "D", so it is compared in lower case.
      if (!(event.metaKey || event.ctrlKey) || !event.shiftKey || event.key.toLowerCase() !== 'd') return;
      event.preventDefault();
      // Together with preventDefault, this keeps the shortcut from also triggering a browser
      // command or a handler deeper in the page.
      event.stopPropagation();
      setShown(was => !was);
    };
    // Listening in the capture phase lets the shortcut work even if a focused element would stop
    // the event. The removal must pass the same flag, or the listener would remain.
    window.addEventListener('keydown', onKey, true);
    return () => window.removeEventListener('keydown', onKey, true);
  }, []);
  // Returns only after the effect is declared, since the listener has to exist while the card is
  // hidden in order to reveal it.
  if (!shown) return null;
  return (
    <SectionCard title="调试">
      <Box sx={{ display: 'flex', gap: 1 }}>
        <Button variant="outlined" color="inherit" onClick={() => qiwu?.openDevTools()}>
          打开调试控制台
        </Button>
        <Button variant="outlined" color="inherit" onClick={() => qiwu?.openLogs()}>
          打开日志文件
        </Button>
      </Box>
      <Hint>
        遇到崩溃 / 白屏 / 报错时，可打开调试控制台查看，或打开日志文件把内容发给技术支持。（快捷键 F12 开控制台，Cmd/Ctrl+Shift+D
        隐藏本区块）
      </Hint>
    </SectionCard>
  );
}
