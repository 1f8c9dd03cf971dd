import type { BridgeAnswers } from '../../common/bridge/contract';
import type { BrowserSkillSchedule, qiwuBridge } from '../../common/bridge/index';
import type { BridgeContext } from '../device';

// What the shell uses of the other rooms.

export interface BuiltInBrowser
  extends Pick<BridgeContext, 'browserExecutionOutcome' | 'browserExecutionErrorOutcome' | 'browserFileTransfer'> {
  browserView: BridgeContext['browserView'] & {
    isActiveSection(): boolean;
    reloadActive(): void;
    hostReloaded(): void;
    getActiveTabUrl(): string;
  };
  browserExecutionWindow: {
    openForTask(options: ExecutionWindowOptions): Promise<unknown>;
    updateProgress(event: Record<string, unknown>): void;
    finishTask(outcome: { taskId: string; status?: string; success?: boolean; message?: string }): void;
    dispose(): void;
  };
  /** Opens an http(s) address in the in-app link window. */
  openLink(url: string): void;
}
export interface ExecutionWindowOptions {
  taskId: string;
  skillName: string;
  initialUrl: string;
  /** Number of steps, where it is known. */
  total?: number;
  /** The task finds its page through the built-in browser, which therefore leads it to this window. */
  actsThroughBrowser?: boolean;
  skillId?: string;
  canManageSkill?: boolean;
  sourceKind?: string;
  sourceLabel?: string;
  privacyMode?: string;
  recordedViewportWidth?: number;
  recordedZoomFactor?: number;
  returnFocusToConversation?: boolean;
}

export interface SkillRunner {
  browserSkillRunner: BridgeContext['browserSkillRunner'] & {
    pause(taskId: string): boolean;
    resume(taskId: string): boolean;
    /** The web agent of a running task goes along to another tab. */
    migrateTendril(taskId: string, page: unknown, tab: { id: string; title: string; url: string; reason: string }): unknown;
  };
  browserSkillScheduler: {
    setContext(context: { enterpriseId?: string; userId?: string }): BrowserSkillSchedule[];
    list(): BrowserSkillSchedule[];
    get(skillId: string): BrowserSkillSchedule | null;
    upsert(input: Partial<BrowserSkillSchedule>): BrowserSkillSchedule;
    setEnabled(skillId: string, enabled: boolean): BrowserSkillSchedule | null;
    remove(skillId: string): { removed: boolean };
    reconcile(skillIds: string[]): { removed: number; schedules: BrowserSkillSchedule[] };
    complete(skillId: string, status: string, runId?: string): BrowserSkillSchedule | null;
    dispose(): void;
  };
}

/** `stopAll` of the scrape runner gives the number of ended sidecars. */
export type WebAgent = Pick<BridgeContext, 'browserAgent' | 'scrapeRunner'>;

const sentence = '该功能尚不可用';
const failed = () => ({ ok: false, error: sentence });
const none = () => [];

/** How the bridge's methods say "not available", each in its own form. The methods that are not here reject with `reason`. */
export const unavailableAnswers = {
  reason: sentence,
  answers: {
    browser: {
      getState: () => ({ activeId: null, tabs: [], zoomFactor: 1 }),
      closeTab: failed,
      activateTab: failed,
      reorderTab: failed,
      setBounds: failed,
      setViewOwner: failed,
      openNavView: failed,
      restoreNavView: failed,
      reloadNavView: failed,
      closeNavView: failed,
      pickStart: failed,
      pickStop: () => ({ ...failed(), selections: [] }),
      openWorkflowEditor: failed,
      closeWorkflowEditor: failed,
      notifyWorkflowEditorSaved: failed,
      runWorkflowEditorSpec: failed,
      stopAiTask: () => ({ stopped: false }),
      recordStart: failed,
      runSkill: failed,
      runSkillInWindow: failed,
      showExecutionWindow: () => ({ shown: false }),
      executionTasks: none,
      localRunHistory: none,
      skillPause: failed,
      skillResume: failed,
      skillStop: failed,
      busyState: () => ({ skill: false, agent: false, busy: false }),
    },
  } satisfies BridgeAnswers<typeof qiwuBridge>,
};
