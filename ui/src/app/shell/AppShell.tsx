/*
 * Lays out the window around the current section and holds the state of what lies over it. The
 * menu's anchor element and one overlay value decide which of the personal menu, notice list and
 * dialogs shows, and the team switch is created once here so that the menu, the notices and the
 * new-account dialog share it. Failed queries are refetched along two routes from the offline
 * line: when the recovery count rises, and after a short outage noticed through a query's first
 * error.
 */
import { type Query, type QueryClient, useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react';
import { type DesktopNavItem, type EnterpriseSession, isUnanswered, type NoticeTarget } from '../../api';
import { untilReachable, useOnline, useRecoveries } from '../../host/connection';
import { orderNavEntries } from '../../host/menu/navigation';
import { type DesktopNotice, noticeStore } from '../../host/notices/store';
import { useNotices } from '../../host/notices/useNotices';
import { builtinSections, findSection, type Section, sections } from '../../host/sections';
import { watchHostOverlays } from '../../host/webViews/hostOverlays';
import { AppUnreadNoticesContext, Box, fontSizes, isDesktop, OfflineIcon, semanticTones, useLatest } from '../../kit';
import { NotificationCenter } from '../notices/NotificationCenter';
import { NewAccountDialog } from '../signIn/NewAccountDialog';
import { useAmbassadorStatus } from '../useTeam';
import { AppSidebar } from './AppSidebar';
import { ProfileDialog } from './ProfileDialog';
import { ProfileMenu } from './ProfileMenu';
import { useNoticeOpening } from './useNoticeOpening';
import { reloadIntoChat, useTeamSwitch } from './useTeamSwitch';

interface AppShellProps {
  session: EnterpriseSession;
  active: string;
  /** Absent while the menu is not known. */
  customNavItems?: DesktopNavItem[];
  desktopNavOrder: string[];
  hiddenBuiltinNavKeys: string[];
  /**
   * While true, the menu and the overlays are hidden but their state is kept, so one that was open
   * shows again when this turns false.
   */
  forceUpdateOpen: boolean;
  /**
   * Called for each section on every render of the shell.
   */
  isOpen(section: Section): boolean;
  onNavigate(sectionId: string): void;
  onOpenNotificationTarget(target: NoticeTarget): void;
  onMarkNotificationRead(notice: DesktopNotice): void;
  onMarkNotificationsRead(): void;
  onLogout(): void;
  onSessionUpdate(session: EnterpriseSession): void;
  onAmbassadorAccessChange(status: string): void;
  children: ReactNode;
}

/**
 * One value for all three, so opening one replaces another; the personal menu has its own state
 * beside it.
 */
type Overlay = 'notices' | 'profile' | 'newAccount';

/** The frame around every section: navigation, personal menu, notices and team switching. */
export function AppShell(props: AppShellProps) {
  const { session, active, onNavigate, forceUpdateOpen } = props;
  // The avatar button that was pressed; the menu is open while this is set.
  const [anchor, setAnchor] = useState<HTMLElement>();
  const [overlay, setOverlay] = useState<Overlay>();
  const close = useCallback(() => setOverlay(undefined), []);
  const notices = useNotices();
  const unread = notices.filter(notice => !notice.read).length;
  // Recomputed whenever the list changes.
  const unreadByApp = useMemo(noticeStore.countAppUnreadNotices, [notices]);
  const { switchingTo, switchEnterpriseAndReload } = useTeamSwitch(session.enterpriseId);
  const { openingId, resolveAndOpenNoticeTarget } = useNoticeOpening({
    teamId: session.enterpriseId,
    onFound: close,
    onOpen: props.onOpenNotificationTarget,
    onMarkRead: props.onMarkNotificationRead,
    switchTeam: switchEnterpriseAndReload,
  });
  useAmbassadorStatus(props.onAmbassadorAccessChange);
  useEffect(() => (isDesktop ? watchHostOverlays(active) : undefined), [active]);
  // Read at call time, so enterNewTeam runs the switch of the latest render without listing it as
  // a dependency.
  const latestSwitch = useLatest(switchEnterpriseAndReload);
  const enterNewTeam = useCallback((enterpriseId: string) => latestSwitch.current({ enterpriseId }), [latestSwitch]);

  // Typed as strings because menu item ids are looked up too; an item whose id is no section is
  // therefore not closed.
  const closed = new Set<string>(sections.filter(section => !props.isOpen(section)).map(({ id }) => id));
  // An unknown menu counts as empty here, and the sidebar shows skeletons instead because ready is
  // then false.
  const items = orderNavEntries(props.customNavItems ?? [], props.desktopNavOrder)
    .filter(({ key, item }) => !props.hiddenBuiltinNavKeys.includes(key) && !closed.has(item.id))
    .map(entry => entry.item);

  return (
    <AppUnreadNoticesContext value={unreadByApp}>
      <Box sx={{ display: 'flex', flex: 1, minWidth: 0, height: '100%' }}>
        <AppSidebar
          items={items}
          active={findSection(active)?.keptAs ?? active}
          ready={props.customNavItems !== undefined}
          skeletonCount={builtinSections.length}
          userAvatar={session.user.avatarUrl}
          displayName={session.user.displayName}
          unread={unread}
          footItems={sections.filter(({ id, unlisted }) => unlisted === 'foot' && !closed.has(id))}
          onNavigate={onNavigate}
          onOpenProfile={setAnchor}
        />
        <Box sx={{ display: 'flex', flexDirection: 'column', flex: 1, minWidth: 0, height: '100%' }}>
          <OfflineLine />
          <Box component="main" sx={{ position: 'relative', flex: 1, minHeight: 0 }}>
            {props.children}
          </Box>
        </Box>
      </Box>
      {anchor && !forceUpdateOpen && (
        <ProfileMenu
          anchor={anchor}
          session={session}
          unread={unread}
          ambassadorActive={!closed.has('ambassador')}
          switchingTo={switchingTo}
          onClose={() => setAnchor(undefined)}
          onOpenNotices={() => setOverlay('notices')}
          onEditProfile={() => setOverlay('profile')}
          onNewAccount={() => setOverlay('newAccount')}
          onOpenWallet={() => onNavigate('wallet')}
          onOpenAmbassador={() => onNavigate('ambassador')}
          onSwitchTeam={switchEnterpriseAndReload}
          onLogout={props.onLogout}
        />
      )}
      <NotificationCenter
        open={overlay === 'notices' && !forceUpdateOpen}
        openingId={openingId}
        onClose={close}
        onOpenTarget={resolveAndOpenNoticeTarget}
        onMarkRead={props.onMarkNotificationRead}
        onMarkAllRead={props.onMarkNotificationsRead}
      />
      <ProfileDialog
        open={overlay === 'profile' && !forceUpdateOpen}
        session={session}
        canJoinEnterprise
        onClose={close}
        onSaved={props.onSessionUpdate}
        onEnterpriseJoined={() => reloadIntoChat()}
      />
      <NewAccountDialog
        open={overlay === 'newAccount' && !forceUpdateOpen}
        userId={session.user.id}
        onClose={close}
        onCreated={enterNewTeam}
      />
    </AppUnreadNoticesContext>
  );
}

const outageMs = 3000;
/**
 * Also matches a query whose background refetch failed and which still holds its earlier data.
 */
const isFailed = ({ state }: Query) => state.status === 'error';

/**
 * An outage of a few seconds can fall between the requests that `connection` watches. So the first time a list gets no response, the server
 * is asked until it responds, and failed lists are refetched.
 */
function followShortOutages(client: QueryClient): () => void {
  // Set before the first await, so when three lists fail together the first error starts the wait
  // and the other two start none; the refetch still reaches them through isFailed.
  let isAsking = false;
  // Lets the wait stop after unmounting: untilReachable takes it as a callback, and refetch checks
  // it again before asking for data.
  let hasEnded = false;
  async function refetch() {
    isAsking = true;
    await new Promise(done => setTimeout(done, outageMs));
    await untilReachable(() => hasEnded);
    isAsking = false;
    if (hasEnded) return;
    // Narrower than the refetch after a recovery, which also takes failed queries that no mounted
    // component uses.
    await client.refetchQueries({ type: 'active', predicate: isFailed });
  }
  const stop = client.getQueryCache().subscribe(event => {
    // Attempts that will still be retried send another action type, so what passes here is a query
    // that has given up.
    if (event.type !== 'updated' || event.action.type !== 'error' || isAsking) return;
    const { error, errorUpdateCount } = event.query.state;
    // The count grows over the query's life and a success does not reset it, so a later failure of
    // the same query starts no new round.
    if (errorUpdateCount === 1 && isUnanswered(error)) void refetch();
  });
  return () => {
    hasEnded = true;
    stop();
  };
}

/** Shows that the server is unreachable, and refetches failed lists once it is back. */
function OfflineLine() {
  const online = useOnline();
  const recoveries = useRecoveries();
  const client = useQueryClient();
  useEffect(() => {
    // Zero means no recovery yet, so mounting alone refetches nothing.
    if (recoveries > 0) void client.refetchQueries({ predicate: isFailed });
  }, [recoveries, client]);
  useEffect(() => followShortOutages(client), [client]);
  // Must stay below the hooks, which have to run in the same order on each render; both effects
  // keep working while nothing is drawn.
  if (online) return null;
  return (
    <Box
      role="status"
      sx={{
        display: 'flex',
        alignItems: 'center',
        justifyContent: 'center',
        gap: 1,
        minHeight: 32,
        px: 2,
        fontSize: fontSizes.caption,
        color: semanticTones.warning.main,
        backgroundColor: semanticTones.warning.light,
      }}
    >
      <OfflineIcon aria-hidden sx={{ fontSize: 16 }} />
      连接不上服务器，显示的是上次的内容。连接恢复后会自动更新。
    </Box>
  );
}
