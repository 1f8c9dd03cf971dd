/*
 * Decides what the main window shows and gives the sections their common state. AppRoot follows
 * the sign-in and renders the login page, a loading state or SignedIn, which lives as long as one
 * user stays in one team. SignedIn combines rights, navigation, the team's menu and onboarding,
 * chooses the section to show, and passes everything down through AppRootContext. Two effects
 * beside it tie notices to the signed-in user and turn requests from outside the page into the
 * same `open` calls that the sections use.
 */
import { useEffect, useState } from 'react';
import { collaborationApi, type EnterpriseSession, type NoticeTarget } from '../api';
import { qiwu } from '../host/desktop';
import { type DesktopNotice, noticeStore, serverNoticeId } from '../host/notices/store';
import type { Place } from '../host/places';
import { AppRootContext, type AppRootValue } from '../host/root';
import { findSection, isSectionOpen, type Section } from '../host/sections';
import {
  Box,
  Button,
  CheckIcon,
  ConfirmDialog,
  isPersonalSession,
  isTeamAdmin,
  jsonStorage,
  KitProviders,
  PageErrorBoundary,
  RegionalLoading,
  toast,
  uiColors,
} from '../kit';
import { KnowledgeUploadPanel, KnowledgeUploadProvider } from '../shared/knowledgeUpload';
import { ForcedUpdateDialog, useForcedUpdate } from './ForcedUpdateDialog';
import { followScheduledRuns, followTeamNotices, teamOf } from './notices/polls';
import { useOnboarding } from './onboarding';
import { SectionArea } from './SectionArea';
import { useScheduledSkills } from './scheduledSkills';
import { AppShell } from './shell/AppShell';
import { WindowFrame } from './shell/WindowFrame';
import { signOut } from './signIn/accountChange';
import { LoginPage } from './signIn/LoginPage';
import { ReplacedSignIn, SignInAgain } from './signIn/SignInAgain';
import { useSignIn } from './signIn/useSignIn';
import { forgetPlace, pendingTargetKey, placeOfNotice, useNavigation } from './useNavigation';
import { useCodeAccess, useCodeProjects, useDesktopMenu, useMarketplaceEnabled, useRoleChanges } from './useTeam';

/** The main window: the sign-in page, or the shell with its sections. */
export function AppRoot() {
  const signIn = useSignIn();
  const forcedUpdate = useForcedUpdate();
  const { session, state } = signIn;
  // Gets no session once the sign-in has expired or been replaced, although the session itself may
  // still be on display.
  useScheduledSkills(signIn.expired || signIn.replacedBy ? undefined : session);
  // The work is handed to signOut as a callback. In it the remembered place is dropped before the
  // sign-in is left.
  const logout = () =>
    signOut(() => {
      forgetPlace();
      return signIn.leave();
    });
  // An expired or replaced sign-in does not unmount SignedIn as long as there is a session: the
  // dialog appears beside it, and the state of the pages is kept. A replaced sign-in takes
  // precedence over an expired one. The login page offers a retry only when the server was
  // unreachable.
  return (
    <KitProviders session={session}>
      <WindowFrame>
        {session ? (
          <SignedIn
            key={`${session.user.id} ${session.enterpriseId}`}
            session={session}
            forceUpdateOpen={forcedUpdate !== undefined}
            onSessionUpdate={signIn.update}
            onLogout={logout}
          />
        ) : state === 'checking' ? (
          <RegionalLoading minHeight="100vh" label="正在登录" />
        ) : (
          <LoginPage onAuthenticated={signIn.enter} onRetry={state === 'unreachable' ? signIn.retry : undefined} />
        )}
      </WindowFrame>
      {signIn.replacedBy ? <ReplacedSignIn by={signIn.replacedBy} /> : signIn.expired && <SignInAgain onAuthenticated={signIn.enter} />}
      <ForcedUpdateDialog update={forcedUpdate} />
    </KitProviders>
  );
}

interface SignedInProps {
  session: EnterpriseSession;
  forceUpdateOpen: boolean;
  /**
   * Takes a changed session, such as one with a new role. If its user or team differs, the key in
   * AppRoot changes and SignedIn starts afresh.
   */
  onSessionUpdate(session: EnterpriseSession): void;
  onLogout(): void;
}

/** Holds the state of one user in one team; it is remounted when either changes. */
function SignedIn({ session, forceUpdateOpen, onSessionUpdate, onLogout }: SignedInProps) {
  const manager = isTeamAdmin(session);
  // A platform administrator counts as admin without being a manager of this team.
  const admin = manager || session.isPlatformAdmin === true;
  const personal = isPersonalSession(session);

  const { active, setActive, requests, open, leaveSection } = useNavigation();
  const menu = useDesktopMenu();
  const [codeAccess, setCodeAccess] = useCodeAccess();
  useRoleChanges(session, onSessionUpdate);
  const projects = useCodeProjects(active, codeAccess?.effectiveMode);
  const applicationMarketplaceEnabled = useMarketplaceEnabled();
  // AppShell reports the real state through onAmbassadorAccessChange; until it is 'active', the
  // ambassador right is withheld.
  const [ambassador, setAmbassador] = useState('loading');
  const [accessDenied, setAccessDenied] = useState(false);
  const ambassadorActive = ambassador === 'active';
  const rights = { admin, manager, personal, codeAccess, ambassadorActive };
  // The menu, the section area and the fallback below share this one test, so they agree on what
  // is open.
  const isOpen = (section: Section) => isSectionOpen(section, rights);
  const onboarding = useOnboarding({
    session,
    active,
    open,
    codeMode: codeAccess?.effectiveMode,
    projects,
  });

  useNoticeFollowing(session);
  useRequestsFromOutside(session.enterpriseId, open);

  // A team's own entries are addressed by prefix: the item 'shop' is active as 'custom:shop'.
  const customItem = menu.items?.find(({ id }) => active === `custom:${id}`);
  const section = findSection(active);
  // While the menu is still loading, a custom entry gets the benefit of the doubt, so a remembered
  // page does not jump to the assistant. Once the items are there, 'custom:shop' without a
  // matching item is unknown.
  const isKnown = section ? isOpen(section) : active.startsWith('custom:') && (!menu.items || customItem !== undefined);
  // Only the display falls back; `active` keeps its value, so the section returns as soon as it is
  // allowed.
  const shown = isKnown ? active : 'wubao';
  // An entry that stands for an application is shown inside the apps section, under its own menu
  // entry.
  const directApplicationKey = customItem?.targetType === 'application' ? customItem.applicationKey : '';

  // Handles three kinds of entry: one that stands for an application opens it in the apps section,
  // a built-in section opens itself, and any other custom entry just becomes active.
  const navigate = (id: string) => {
    const item = menu.items?.find(entry => id === `custom:${entry.id}`);
    const place =
      item?.targetType === 'application' && item.applicationKey ? { section: 'apps' as const, appKey: item.applicationKey } : undefined;
    const entered = findSection(id);
    if (place) open(place);
    else if (entered) open({ section: entered.id });
    // Comes last, so that an application's own entry, and not the apps section opened for it, ends
    // up as the active one.
    setActive(id);
  };
  // Serves both closing and confirming, so the user leaves the refused task for the apps section
  // either way.
  const closeAccessDenied = () => {
    setAccessDenied(false);
    open({ section: 'apps' });
  };

  const root: AppRootValue = {
    ...rights,
    session,
    updateSession: onSessionUpdate,
    setCodeAccess,
    hasCodeProjects: projects.has,
    applicationMarketplaceEnabled,
    customNavItems: menu.items,
    directApplicationKey: directApplicationKey || undefined,
    open,
    requests,
    // Lets a section deep in the tree raise the dialog, which is rendered here and so outlives a
    // change of section.
    reportTaskAccessDenied: () => setAccessDenied(true),
    initialSend: onboarding.initialSend,
    initialSendConsumed: onboarding.initialSendConsumed,
    projectCreated: onboarding.projectCreated,
  };

  // A click on the entry already shown navigates directly; any other goes through leaveSection,
  // which receives the move as a callback. The error boundary is reset when the section or the
  // application changes, so one broken page does not block the next. Uploads are keyed by user and
  // team, like SignedIn itself.
  return (
    <AppRootContext value={root}>
      <KnowledgeUploadProvider key={`${session.user.id}:${session.enterpriseId}`}>
        <AppShell
          session={session}
          active={shown}
          customNavItems={menu.items}
          desktopNavOrder={menu.order}
          hiddenBuiltinNavKeys={menu.hidden}
          forceUpdateOpen={forceUpdateOpen}
          isOpen={isOpen}
          onNavigate={id => (id === shown ? navigate(id) : leaveSection(() => navigate(id)))}
          onOpenNotificationTarget={target => open(placeOfNotice(target))}
          onMarkNotificationRead={markReadOnServer}
          onMarkNotificationsRead={() => void collaborationApi.markNotificationsRead().catch(ignore)}
          onLogout={onLogout}
          onSessionUpdate={onSessionUpdate}
          onAmbassadorAccessChange={setAmbassador}
        >
          <PageErrorBoundary
            resetKey={`${shown}:${directApplicationKey}`}
            onRequestUpdate={() => open({ section: 'settings', page: 'about', checkUpdate: true })}
          >
            <SectionArea shown={directApplicationKey ? 'apps' : shown} customNavItems={menu.items} isOpen={isOpen} />
          </PageErrorBoundary>
        </AppShell>
        <KnowledgeUploadPanel />
      </KnowledgeUploadProvider>
      <ConfirmDialog
        open={accessDenied}
        title="暂无权限查看该任务"
        message={`该任务不存在、${personal ? '当前账号' : '当前企业'}未开通对应应用，或你没有查看权限。`}
        confirmText="知道了"
        hideCancel
        onConfirm={closeAccessDenied}
        onClose={closeAccessDenied}
      />
      <FirstSteps {...onboarding} />
    </AppRootContext>
  );
}

const ignore = () => {}; // the notice is still marked read locally

function markReadOnServer({ id }: DesktopNotice) {
  const serverId = serverNoticeId(id);
  // A notice without a server id exists only locally, so there is nothing to report.
  if (serverId) collaborationApi.markNotificationRead(serverId).catch(ignore);
}

/** Notices are stored per user; the team's notices are polled while the member is signed in. */
function useNoticeFollowing(session: EnterpriseSession) {
  // The effect depends on these three values, not on the session object: a session updated with a
  // new role does not restart the polls.
  const { userId, enterpriseId, enterpriseName } = teamOf(session);
  useEffect(() => {
    const team = { userId, enterpriseId, enterpriseName };
    // The owner is set before the polls start, so that what they bring in is stored for the right
    // user.
    noticeStore.setNoticeOwner(team);
    const stops = [followTeamNotices(team), followScheduledRuns()];
    // Stops the polls first and clears the owner last, so no poll is still running without an
    // owner.
    return () => {
      for (const stop of stops) stop();
      noticeStore.setNoticeOwner(undefined);
    };
  }, [userId, enterpriseId, enterpriseName]);
}

/** Navigation requests from outside the page: a target saved before a team switch, a system notification, the tray, other windows. */
function useRequestsFromOutside(teamId: string, open: (place: Place) => void) {
  useEffect(() => {
    const pending = jsonStorage.get<NoticeTarget | null>(pendingTargetKey, null);
    // A target for another team stays stored until that team is opened.
    if (pending?.enterpriseId === teamId) {
      // Removed before it is opened, so that a later mount cannot open it again.
      jsonStorage.remove(pendingTargetKey);
      open(placeOfNotice(pending));
    }
    // Outside the desktop application there is no bridge and the entries are undefined, which is
    // why the cleanup calls them optionally.
    const stops = [
      qiwu?.onNotificationNavigate(target => target && open(placeOfNotice(target as unknown as NoticeTarget))),
      qiwu?.browser.onServerPrompt(prompt => open({ section: 'browser', prompt })),
      qiwu?.browser.onSeparateRunAiEdit(aiEdit => open({ section: 'browser', aiEdit })),
      qiwu?.browser.onWorkflowEditorClosed(({ skillId }) => void mentionKeptDraft(skillId)),
      qiwu?.onTrayNavigate(section => {
        // The tray sends a plain name; only these three sections are accepted, and others are
        // ignored.
        if (section === 'wubao' || section === 'library' || section === 'browser') open({ section });
      }),
    ];
    // Runs whenever the team or `open` changes, so `open` needs a stable identity to avoid
    // subscribing anew on each render.
    return () => {
      for (const stop of stops) stop?.();
    };
  }, [teamId, open]);
}

async function mentionKeptDraft(skillId: string) {
  // Loaded on demand, so the main window does not need the editor's code at the start.
  const { readDraft } = await import('../sections/browser/editor/drafts');
  if (readDraft(skillId)) toast.info('未保存的修改已保留，再次打开这个技能的编辑器即可继续');
}

/**
 * Shows up to two dialogs from the onboarding state: the welcome after registration, which
 * disappears once there is an initial message to send, and the invitation to create a first
 * project. The welcome stays rendered while closed, hence the optional access to registration, and
 * ticks off the steps of the guide already visited.
 */
function FirstSteps({ registration, initialSend, firstProjectOpen, createFirstProject }: ReturnType<typeof useOnboarding>) {
  return (
    <>
      <ConfirmDialog
        open={registration !== undefined && !initialSend}
        title="注册成功，已经登录"
        message={
          <>
            {registration?.text}
            <Box component="ul" sx={{ display: 'grid', gap: 0.5, m: 0, mt: 1.5, p: 0, listStyle: 'none' }}>
              {registration?.guide?.items.map(({ key, title, visited }) => (
                <Box component="li" key={key} sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
                  <CheckIcon
                    sx={{ fontSize: 16, color: visited ? 'success.main' : uiColors.border }}
                    titleAccess={visited ? '已完成' : '未完成'}
                  />
                  {title}
                </Box>
              ))}
            </Box>
          </>
        }
        actions={
          <Button variant="contained" autoFocus onClick={registration?.ask}>
            {registration?.button}
          </Button>
        }
      />
      <ConfirmDialog
        open={firstProjectOpen}
        title="创建你的第一个项目"
        message="从一个模板开始，在 AI 编程中完成创建、编辑和预览。"
        confirmText="创建第一个项目"
        hideCancel
        onConfirm={createFirstProject}
      />
    </>
  );
}
