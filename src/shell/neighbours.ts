import { shell } from 'electron';
import type { BridgeAnswers } from '../../common/bridge/contract';
import type {
  BindingRecord,
  BrowserSkillSchedule,
  DeviceStatus,
  qiwuBridge,
  SecurityPatch,
  SecuritySettings,
  StartedBinding,
  SyncAuthResult,
} from '../../common/bridge/index';
import { ENV } from '../env';

// What the shell uses of the other rooms. `unavailable` stands in for a room that is not there yet.

export interface DeviceBridge {
  getStatus(): DeviceStatus;
  /** Refreshes who is signed in; the news come with the next status. */
  fetchMe(): Promise<unknown>;
  syncAuth(userToken: string): Promise<SyncAuthResult>;
  startBinding(): Promise<StartedBinding>;
  pollBinding(bindingId: string): Promise<BindingRecord>;
  unbind(): unknown;
  connect(): unknown;
  start(): unknown;
  /** Tells the server the current safe folders, when connected. */
  publishReadyContext(): unknown;
  stopCurrentTask(taskId?: string): boolean;
  dispose(): unknown;
}

export interface EngineRunner {
  getSecuritySettings(): SecuritySettings;
  saveSecuritySettings(patch: SecurityPatch): SecuritySettings;
  stopAllZaruProcesses(): unknown;
}

export interface ToolServers {
  computerUseBridge: { start(): Promise<unknown>; stop(): unknown };
  mediaCaptureBridge: { start(): Promise<unknown>; stop(): unknown };
}

export interface BuiltInBrowser {
  browserView: {
    isActiveSection(): boolean;
    reloadActive(): void;
    hostReloaded(): void;
    getActiveTabUrl(): string;
    lockFitWidth(width: number): unknown;
  };
  browserExecutionWindow: { openForTask(options: ExecutionWindowOptions): Promise<unknown>; dispose(): void };
  /** Opens an http(s) address in the in-app link window. */
  openLink(url: string): void;
}
export interface ExecutionWindowOptions {
  taskId: string;
  skillName: string;
  initialUrl: string;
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
  browserSkillRunner: { stop(taskId?: string): boolean };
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

export interface WebAgent {
  browserAgent: { stopTask(): boolean };
  /** `stopAll` gives the number of ended sidecars. */
  scrapeRunner: { stopAll(): number };
}

export interface CodeRunner {
  stopAllTasks(): unknown;
  stopPreview(): unknown;
}

const sentence = '该功能尚不可用';
const refuse = (): never => {
  throw new Error(sentence);
};
const nothing = () => undefined;

const device: DeviceBridge = {
  getStatus: () => ({
    bound: false,
    online: false,
    userDisplayName: '',
    userAvatarUrl: '',
    enterpriseName: '',
    taskRunning: false,
    capabilities: { screenshot: false, input: false },
  }),
  fetchMe: async () => undefined,
  syncAuth: async () => ({ ok: false, error: sentence }),
  startBinding: async () => refuse(),
  pollBinding: async () => refuse(),
  unbind: nothing,
  connect: nothing,
  start: nothing,
  publishReadyContext: () => false,
  stopCurrentTask: () => false,
  dispose: nothing,
};

const engine: EngineRunner = {
  getSecuritySettings: () => ({
    allowedDirs: ENV.SECURITY.ALLOWED_DIRS,
    allowShell: ENV.SECURITY.ALLOW_SHELL,
    allowNetwork: ENV.SECURITY.ALLOW_NETWORK,
    allowSubagents: ENV.SECURITY.ALLOW_SUBAGENTS,
    allowOpenApps: ENV.SECURITY.OPEN_APPS,
    allowComputerUse: ENV.COMPUTER_USE.ENABLED,
    sandboxBase: ENV.SECURITY.OPEN_APPS ? 'off' : 'strict',
    denyPaths: ENV.SECURITY.DENY_PATHS,
    denyRules: ENV.SECURITY.DENY_RULES,
  }),
  saveSecuritySettings: refuse,
  stopAllZaruProcesses: nothing,
};

const tools: ToolServers = {
  computerUseBridge: { start: async () => undefined, stop: nothing },
  mediaCaptureBridge: { start: async () => undefined, stop: nothing },
};

const browser: BuiltInBrowser = {
  browserView: {
    isActiveSection: () => false,
    reloadActive: nothing,
    hostReloaded: nothing,
    getActiveTabUrl: () => '',
    lockFitWidth: nothing,
  },
  browserExecutionWindow: { openForTask: async () => refuse(), dispose: nothing },
  openLink: url => void shell.openExternal(url),
};

const skills: SkillRunner = {
  browserSkillRunner: { stop: () => false },
  browserSkillScheduler: {
    setContext: () => [],
    list: () => [],
    get: () => null,
    upsert: refuse,
    setEnabled: () => null,
    remove: () => ({ removed: false }),
    reconcile: () => ({ removed: 0, schedules: [] }),
    complete: () => null,
    dispose: nothing,
  },
};

const agent: WebAgent = { browserAgent: { stopTask: () => false }, scrapeRunner: { stopAll: () => 0 } };
const code: CodeRunner = { stopAllTasks: nothing, stopPreview: nothing };

export const unavailable = { device, engine, tools, browser, skills, agent, code };

const failed = () => ({ ok: false, error: sentence });
const none = () => [];

/** How the bridge's methods say "not available", each in its own form. The methods that are not here reject with `reason`. */
export const unavailableAnswers = {
  reason: sentence,
  answers: {
    conversationLocalResource: () => ({ available: false }),
    revealLocalFile: () => ({ revealed: false, error: sentence }),
    openLocalFile: () => ({ opened: false, error: sentence }),
    localArtifactStatus: () => ({ existing: [], checked: [] }),
    copyLocalArtifacts: () => ({ copied: false, count: 0, error: sentence }),
    getUpdateInfo: () => null,
    getForcedUpdate: () => null,
    cacheSize: () => ({ count: 0, bytes: 0, resourceCount: 0, conversationCount: 0 }),
    cacheClear: () => ({ count: 0, bytes: 0, resourceCount: 0, conversationCount: 0 }),
    skills: {
      list: () => ({ skills: [], mcpServers: [] }),
      platformCatalog: () => ({ skills: [], mcpServers: [] }),
    },
    code: {
      hasPublishedIntroduction: () => false,
      getTaskState: () => null,
      acknowledgeTask: () => ({ acknowledged: false }),
      stopTask: () => ({ stopped: false }),
      stopProjectTasks: () => ({ stopped: false }),
      resolveInteraction: () => ({ resolved: false }),
      cancelSubagent: () => ({ queued: false }),
      appendCanvasLog: () => ({ appended: false }),
      stopPreview: () => ({ stopped: false }),
    },
    browser: {
      getState: () => ({ activeId: null, tabs: [] }),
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
      pickElement: failed,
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
