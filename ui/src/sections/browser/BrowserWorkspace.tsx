/*
 * Puts the built-in browser, its assistant chat and the skill library on one screen, and falls
 * back to the library or a notice when the desktop bridge is absent. The hooks are joined here: a
 * recording or an edit request becomes a chat message, a started run closes teaching, and a
 * changed run card reloads the chat. Requests from elsewhere in the app arrive through
 * `usePlaceRequest` and start the same runs, lessons and edits as the controls on screen. Progress
 * of a run is kept apart in `LiveBar`, which reads it from its own hook.
 */
import { useRef, useState } from 'react';
import { recordOf } from '../../../../common/skill/values';
import type { ReportedRunResult } from '../../api/browser';
import { qiwu } from '../../host/desktop';
import { useAppRoot, usePlaceRequest } from '../../host/root';
import type { SectionProps } from '../../host/sections';
import { Box, EmptyState, GlobeIcon, Stack, sentenceOf, toast, uiColors } from '../../kit';
import { AssistantChatWorkspace, type ChatHandle } from '../../shared/chat';
import { AssistantBar } from './AssistantBar';
import { AutomationLibrary } from './automation/AutomationLibrary';
import { BrowserView } from './BrowserView';
import { type ChatMessage, editMessage, recordingMessage } from './chatMessages';
import { type BrowserControls, useTabs } from './controls';
import type { NamedSkill } from './run/runController';
import { useRecordings } from './useRecordings';
import { useRunLine } from './useRunLine';
import { chatSessionKey, useRuns } from './useRuns';
import { useTeaching } from './useTeaching';

const chatWidth = 380;

/** The built-in browser with its assistant chat, and the skill library. */
export default function BrowserWorkspace({ section, shown }: SectionProps) {
  const { session, open } = useAppRoot();
  // Used as the React key below, so a change of user or enterprise discards all state in
  // `Workspace` and mounts a fresh one. The recording and run hooks get the same string.
  const owner = `${session.user.id}:${session.enterpriseId}`;
  // Dialogs, results and the last batch belong to one account in one team.
  if (qiwu) return <Workspace key={owner} browser={qiwu.browser} owner={owner} section={section} shown={shown} />;
  // Takes the place of the run and AI edit actions when `qiwu` is missing, so the library can
  // still be opened there.
  const needsDesktop = () => void toast.info('这个操作需要在栖梧AI桌面端中进行');
  if (section === 'automation')
    return (
      shown && (
        <AutomationLibrary
          presentation="page"
          onClose={() => open({ section: 'browser' })}
          onRunPreparedSkill={needsDesktop}
          onAiEditSkill={needsDesktop}
        />
      )
    );
  return (
    <Box sx={{ display: 'grid', placeItems: 'center', height: '100%' }}>
      <EmptyState
        icon={<GlobeIcon />}
        title="AI浏览器需要桌面端"
        description="网页版里无法显示内置浏览器。请在栖梧AI桌面端中打开这里，浏览网页并录制操作。"
      />
    </Box>
  );
}

function Workspace({ browser, owner, section, shown }: SectionProps & { browser: BrowserControls; owner: string }) {
  const { open } = useAppRoot();
  const isLibraryPage = section === 'automation';
  // Tabs, chat and teaching get this value and not `shown`, because `shown` is also true while the
  // library page covers the browser.
  const showsBrowser = shown && !isLibraryPage;
  const [chatOpen, setChatOpen] = useState(false);
  // Concerns the dialog form only. On the library page the panel appears whatever this flag says.
  const [libraryOpen, setLibraryOpen] = useState(false);
  const chat = useRef<ChatHandle>(null);
  const tabs = useTabs(browser, showsBrowser);
  // Without an active tab both are undefined. The chat then gets empty strings as its page
  // context, and the last argument of `useTeaching` is false.
  const { url, title } = tabs.tabs.find(({ id }) => id === tabs.activeId) ?? {};

  // Serves both forms of the library: for the dialog it is enough to clear the flag, while the
  // page also needs a change of section.
  function showBrowser() {
    setLibraryOpen(false);
    if (!showsBrowser) open({ section: 'browser' });
  }
  function say({ text, context }: ChatMessage) {
    setChatOpen(true);
    // The chat is mounted even while its column is hidden, so the handle can take the message
    // before the opened column has rendered.
    chat.current?.send(text, { context }).catch(error => toast.error(sentenceOf(error, '消息没能发给 AI 助手')));
  }
  function askForEdit(skill: NamedSkill, result?: ReportedRunResult) {
    showBrowser();
    say(editMessage(skill, result));
  }

  const teaching = useTeaching(browser, { url, title }, showsBrowser && url !== undefined);
  // Has to stand between the two other hooks: it reads `teaching.close`, and `useRecordings` needs
  // its `expectTrial`.
  const { controller, renderRunCard, dialog, expectTrial } = useRuns(browser, owner, {
    shown,
    say,
    onRunStarted: teaching.close,
    onRunCardChanged: () => chat.current?.reload(),
    onViewSkill: () => open({ section: 'automation' }),
  });
  const recordings = useRecordings(browser, owner, (recording, skill) => {
    // Registers the skill before the message goes out, so the run side already knows the id when
    // the assistant begins to answer.
    expectTrial(skill.id);
    say(recordingMessage(recording, skill));
  });
  usePlaceRequest('browser', ({ skillId, skillName = '', prompt, aiEdit }) => {
    // The checks are independent, so one request can trigger several of them. A skill with an id
    // is passed as an id and name pair, while a dry run has just a name and passes the bare
    // string.
    if (skillId) void controller.runSkill({ id: skillId, name: skillName });
    if (prompt?.kind === 'teach') teaching.startTeach(prompt.intentHint);
    if (prompt?.kind === 'dryRun' && prompt.name) void controller.runSkill(prompt.name);
    if (aiEdit) askForEdit({ id: aiEdit.skillId, name: aiEdit.skillName }, recordOf<ReportedRunResult>(aiEdit.result));
  });

  // The browser part is hidden with `display` and not unmounted, so the chat handle and the state
  // inside survive a visit to the library page.
  return (
    <>
      <Stack sx={{ display: isLibraryPage ? 'none' : 'flex', height: '100%' }}>
        <Stack direction="row" sx={{ flex: 1, minHeight: 0 }}>
          <BrowserView browser={browser} shown={showsBrowser} tabs={tabs} recordings={recordings} />
          <Box sx={{ display: chatOpen ? 'block' : 'none', width: chatWidth, flexShrink: 0, borderLeft: `1px solid ${uiColors.border}` }}>
            <AssistantChatWorkspace
              ref={chat}
              compact
              scene="browser"
              shown={showsBrowser && chatOpen}
              sessionStorageKey={chatSessionKey}
              getPageContext={() => ({ activePage: { url: url ?? '', title: title ?? '' } })}
              renderRunCard={renderRunCard}
              onCollapse={() => setChatOpen(false)}
              onBrowserSkillExecute={controller.runSkill}
            />
          </Box>
        </Stack>
        <LiveBar
          browser={browser}
          stopRun={controller.stopRun}
          chatOpen={chatOpen}
          teachingBlocked={recordings.isBusy}
          onStartTeach={() => teaching.startTeach()}
          onOpenAutomation={() => setLibraryOpen(true)}
          onToggleChat={() => setChatOpen(!chatOpen)}
        />
      </Stack>
      {shown && (isLibraryPage || libraryOpen) && (
        <AutomationLibrary
          presentation={isLibraryPage ? 'page' : 'dialog'}
          onClose={showBrowser}
          onAiEditSkill={askForEdit}
          onShowAsPage={() => {
            // Without this the dialog would be open again as soon as the user returns to the
            // browser section.
            setLibraryOpen(false);
            open({ section: 'automation' });
          }}
          onRunPreparedSkill={(run, request) => {
            setLibraryOpen(false);
            void controller.runPreparedSkill(run, request);
          }}
          onCreateAutomation={() => {
            // Leaves the library first, so the browser is on its way into view when the recording
            // starts.
            showBrowser();
            teaching.startQuickRecording();
          }}
        />
      )}
      {teaching.dialog}
      {dialog}
    </>
  );
}

/**
 * Lists what the parent decides. The remaining props of the bar come from `useRunLine` or are
 * built in `LiveBar`.
 */
type LiveBarProps = Pick<
  Parameters<typeof AssistantBar>[0],
  'chatOpen' | 'teachingBlocked' | 'onStartTeach' | 'onOpenAutomation' | 'onToggleChat'
> & {
  browser: BrowserControls;
  /**
   * Has to reject when stopping fails, since the rejection is what takes the bar out of its
   * stopping state.
   */
  stopRun(forAnalysis: boolean): Promise<void>;
};

/** Progress events arrive many times a second, so only the bar re-renders for them. */
function LiveBar({ browser, stopRun, ...bar }: LiveBarProps) {
  // The two functions are taken out so that `line` holds nothing but props for `AssistantBar`.
  const { setStopping, dismiss, ...line } = useRunLine(browser);
  function stop(how: 'stop' | 'analyze') {
    // Marked before the request so the bar reacts at once, and taken back if the request fails.
    // For example, 'analyze' calls `stopRun(true)` and 'stop' calls `stopRun(false)`.
    setStopping(how);
    stopRun(how === 'analyze').catch(error => {
      setStopping(undefined);
      toast.error(sentenceOf(error, '没能停止执行'));
    });
  }
  return <AssistantBar {...bar} {...line} onStop={() => stop('stop')} onStopAndAnalyze={() => stop('analyze')} onDismissDone={dismiss} />;
}
