/*
 * Connects the toolbar of each task's window, and the main window's task list, to the sessions. A
 * toolbar request carries no task id: the session is found by the window that sent it, and the
 * action then goes to `TaskControls`, to the session's tabs or to the main window. Requests for
 * the task list do name a task or ask for all, so they are filtered by the signed-in account
 * instead. The map of sessions is only read here, although stopping a task changes the state of
 * its session.
 */
import type { WebContents } from 'electron';
import { type Account, isOwnedBy } from '../../common/account';
import { browserBridge, type ExecutionTask } from '../../common/bridge/browser';
import { executionWindowBridge } from '../../common/browser/executionWindow';
import type { Ipc } from '../ipc';

import { canEdit, change, isDebugging, type Session, show, toolbarState } from './executionSession';

/** The actions behind the buttons of a task's window. The task itself runs in another module. */
export interface TaskControls {
  /**
   * The boolean returned by these three is the reply that the toolbar gets.
   */
  pause(taskId: string): boolean;
  resume(taskId: string): boolean;
  stop(taskId: string): boolean;
  /** The user or a page switched tabs; the running task should follow. */
  onTabActivated(taskId: string, page: WebContents, tab: { id: string; title: string; url: string; reason: string }): void;
  inspectDebugSession(): unknown;
  setDebugVariables(values: Record<string, unknown>): unknown;
  stepDebugSession(): unknown;
  continueDebugSession(): unknown;
  stopDebugSession(): unknown;
}

type Sessions = ReadonlyMap<string, Session>;

export function handleToolbar(ipc: Ipc, sessions: Sessions, controls: TaskControls, showMainWindow: () => void) {
  // Tests for a destroyed window first, as its `webContents` can no longer be used.
  const ofCaller = (caller: WebContents) =>
    [...sessions.values()].find(({ window }) => !window.isDestroyed() && window.webContents === caller);
  const table = executionWindowBridge;
  // Replies false, without calling `act`, if the sender has no session or its task has ended.
  const forTask = (act: (taskId: string) => boolean) => (caller: WebContents) => {
    const session = ofCaller(caller);
    return Boolean(session?.state.running && act(session.state.taskId));
  };
  ipc.handleFrom(table.getState, caller => {
    const session = ofCaller(caller);
    return session ? toolbarState(session) : null;
  });
  ipc.handleFrom(table.pause, forTask(controls.pause));
  ipc.handleFrom(table.resume, forTask(controls.resume));
  ipc.handleFrom(
    table.stop,
    forTask(taskId => {
      const session = sessions.get(taskId);
      // Set before the stop is requested, so the toolbar can show it while the task winds down.
      // `running` stays true here.
      if (session) change(session, { status: 'stopping', stepText: '正在停止…' });
      // A debugging task is stopped through its debug session, which has no boolean to pass on,
      // hence the fixed `true`.
      if (!isDebugging(taskId)) return controls.stop(taskId);
      controls.stopDebugSession();
      return true;
    }),
  );
  ipc.handleFrom(table.edit, caller => {
    const session = ofCaller(caller);
    // Checked again here because the toolbar's copy of the state may be out of date.
    if (!session || !canEdit(session.state)) return;
    const { taskId, skillId, skillName, result } = session.state;
    showMainWindow();
    ipc.push('main', browserBridge.onSeparateRunAiEdit, { taskId, skillId, skillName, result });
  });
  ipc.handleFrom(table.activateTab, (caller, id) => {
    const session = ofCaller(caller);
    // Searches only the tabs of the sender's own window.
    const page = session?.tabs.find(id);
    if (page) session?.tabs.activate(page);
  });
  ipc.handleFrom(table.closeTab, async (caller, id) => {
    await ofCaller(caller)?.facade.closeAutomationTab(id);
  });
  ipc.listenFrom(table.setHeight, (caller, height) => {
    // Drops zero, negative values and NaN; the upper limit is applied by `setToolbarHeight`.
    if (height > 0) ofCaller(caller)?.setToolbarHeight(height);
  });
  ipc.handle(table.debugInspect, controls.inspectDebugSession);
  ipc.handle(table.debugStep, controls.stepDebugSession);
  ipc.handle(table.debugContinue, controls.continueDebugSession);
  ipc.handle(table.debugSetVariables, controls.setDebugVariables);
}

export function handleTaskList(ipc: Ipc, sessions: Sessions, account: () => Account | undefined) {
  // A task begun with nobody signed in has no owner and is compared as an empty record.
  const isOwn = ({ owner }: Session) => isOwnedBy(account(), owner ?? {});

  ipc.handle(browserBridge.showExecutionWindow, taskId => {
    const session = sessions.get(taskId ?? '');
    // A task of another account gets the same reply as an unknown one, so the reply does not
    // reveal that it exists.
    if (!session || !isOwn(session)) return { shown: false };
    show(session);
    return { shown: true };
  });
  // Newest first: `startedAt` is an ISO string in UTC, so comparing text also compares time.
  ipc.handle(browserBridge.executionTasks, () =>
    [...sessions.values()]
      .filter(isOwn)
      .map(({ state, window, facade }): ExecutionTask => {
        const { taskId, running, status, skillName, skillId, stepText, index, total, startedAt, result } = state;
        const task = { taskId, running, status, skillName, skillId, stepText, index, total, startedAt, result };
        // For 'status-only' tasks the tab list is withheld, since it would tell which pages the
        // task visits.
        return { ...task, visible: window.isVisible(), tabs: state.privacyMode === 'status-only' ? [] : facade.listAutomationTabs() };
      })
      .toSorted((one, other) => other.startedAt.localeCompare(one.startedAt)),
  );
}
