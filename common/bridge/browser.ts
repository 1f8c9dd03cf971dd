import type { Recording } from '../recording/format';
import type { ComputerAccess } from '../skill/computerAccess';
import { invoke, invokeValues, listen, pass, passOptional } from './contract';

type Payload = Record<string, unknown>;
interface Done {
  ok: boolean;
  error?: string;
}
interface SkillRunReply extends Done {
  /** The run's result as JSON. */
  result?: string;
  /** Nothing was done, because another run is going on. */
  isBusy?: boolean;
}

export interface BrowserTab {
  id: number;
  /** "browser"; the views of hosted applications are not among the tabs. */
  owner: string;
  /** Empty until the page sets a title. */
  title: string;
  /** Empty for the home page. */
  url: string;
  /** Address of the icon; empty without one. */
  favicon: string;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
}
export interface BrowserTabsState {
  activeId: number | null;
  tabs: BrowserTab[];
  /** The user's zoom of all tabs. */
  zoomFactor: number;
}
/** A bookmark is identified by its address. */
export interface BrowserBookmark {
  url: string;
  title: string;
  favicon: string;
  /** null: at the top level. */
  folderId: string | null;
}
export interface BrowserBookmarkFolder {
  id: string;
  name: string;
}
export interface BrowserBookmarks {
  bookmarks: BrowserBookmark[];
  folders: BrowserBookmarkFolder[];
}
/** The screenshot that replaces the browser's page while dialogs cover it. */
export interface OverlayFrozen {
  frozen: boolean;
  /** Data URL. */
  image?: string;
  /** To be confirmed by `overlaySnapshotPainted` once the picture is on the screen. */
  requestId?: number;
  owner?: string | null;
}
/** What the execution windows show, one entry for each task. */
export interface ExecutionTask {
  taskId: string;
  running: boolean;
  visible: boolean;
  status: string;
  skillName: string;
  skillId: string;
  stepText: string;
  index: number;
  total: number;
  /** ISO time. */
  startedAt: string;
  result?: unknown;
  tabs: { id: string; index: number; title: string; url: string; active: boolean }[];
}
/** The user wants the AI to improve the skill that a window has run. */
export interface SeparateRunAiEdit {
  taskId: string;
  skillId: string;
  skillName: string;
  result?: unknown;
}
export interface HideRegionSelection {
  selector: string;
  note: string;
}
export interface NavViewOptions {
  url?: string;
  sourceUrl?: string;
  /** The application's version, if it is known. */
  version?: string;
  hideSiteNav?: boolean;
  hideRules?: HideRegionSelection[];
  borderRadius?: number;
  deferAttach?: boolean;
}
export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}
export interface BrowserSkillSchedule {
  skillId: string;
  skillName?: string;
  enabled: boolean;
  cadence: 'daily' | 'weekly' | 'monthly' | 'interval';
  time: string;
  /** 0 is Sunday. */
  daysOfWeek: number[];
  dayOfMonth: number;
  intervalHours: number;
  limitToTimeRange: boolean;
  windowStart: string;
  windowEnd: string;
  concurrencyMode: 'queue-site' | 'parallel';
  siteOrigin: string;
  /** ISO time; empty while disabled. */
  nextRunAt: string;
  [field: string]: unknown;
}
/** A schedule that is due, with the id under which its run is reported. */
export type DueSkillSchedule = BrowserSkillSchedule & { runId: string };
export interface SkillProgressEvent {
  stage: string;
  runId?: string;
  taskId?: string;
  [field: string]: unknown;
}
export interface PickerResult extends Done {
  cancelled?: boolean;
  url?: string;
  locator?: Payload;
  [field: string]: unknown;
}
export type ServerPrompt = { kind: 'teach'; reason: string; intentHint: string } | { kind: 'dryRun'; name: string };

type BookmarksChange = Done & BrowserBookmarks;

/** The built-in browser, recording, skill runs and their schedules. */
export const browserBridge = {
  getState: invoke('browser:getState').returns<BrowserTabsState>(),
  newTab: invoke('browser:newTab', passOptional<string>()).returns<Done & { id?: number }>(),
  closeTab: invoke('browser:closeTab', pass<number>()).returns<Done>(),
  activateTab: invoke('browser:activateTab', pass<number>()).returns<Done>(),
  reorderTab: invoke('browser:reorderTab', (fromId: number, toId: number) => ({ fromId, toId })).returns<Done>(),
  /** `hasStayed`: the page has asked its user to stay, and they do. */
  navigate: invoke('browser:navigate', (id: number, url: string) => ({ id, url })).returns<Done & { hasStayed?: boolean }>(),
  goBack: invoke('browser:goBack', pass<number>()).returns<Done>(),
  goForward: invoke('browser:goForward', pass<number>()).returns<Done>(),
  reload: invoke('browser:reload', pass<number>()).returns<Done>(),
  stop: invoke('browser:stop', pass<number>()).returns<Done>(),
  setZoomFactor: invoke('browser:setZoomFactor', pass<number>()).returns<Done>(),
  setBounds: invoke('browser:setBounds', pass<Rectangle>()).returns<Done>(),
  /** Shows or hides the tabs; showing them for the first time opens the first tab. */
  setVisible: invoke('browser:setVisible', pass<boolean>()).returns<Done>(),
  setViewOwner: invokeValues(
    'browser:setViewOwner',
    (owner: string | null, expectedOwner?: string): [owner: string | null, expectedOwner?: string] => [owner, expectedOwner],
  ).returns<Done>(),
  openNavView: invoke('browser:openNavView', (navId: string, options?: NavViewOptions) => ({ ...options, navId })).returns<
    Done & { id?: string }
  >(),
  requestNavMediaPermission: invoke('browser:requestNavMediaPermission', pass<string>()).returns<{
    granted: boolean;
    mediaType: string;
  }>(),
  restoreNavView: invoke('browser:restoreNavView', (navId: string, sourceUrl?: string, version?: string) => ({
    navId,
    sourceUrl,
    version,
  })).returns<Done & { id?: string; reloaded?: boolean; loginRequired?: boolean; isOutdated?: boolean }>(),
  /** The page of this application shows its present version again. */
  onNavViewUpdated: listen<string>('browser:navViewUpdated'),
  /** `mustReopen`: the page has crashed for good. */
  reloadNavView: invoke('browser:reloadNavView', pass<string>()).returns<Done & { mustReopen?: boolean }>(),
  /** Not `ok` if the user stays on the page, to keep what isn't saved. */
  closeNavView: invoke('browser:closeNavView', pass<string>()).returns<Done>(),
  pickStart: invoke('browser:pickStart', (navId: string, selections: HideRegionSelection[]) => ({ navId, selections })).returns<Done>(),
  pickStop: invoke('browser:pickStop').returns<Done & { selections: HideRegionSelection[] }>(),
  pickElement: invoke('browser:pickElement', passOptional<Payload>()).returns<PickerResult>(),
  openWorkflowEditor: invoke('browser:openWorkflowEditor', pass<{ skillId: string; name?: string }>()).returns<
    Done & { reused?: boolean }
  >(),
  closeWorkflowEditor: invoke('browser:closeWorkflowEditor').returns<Done>(),
  notifyWorkflowEditorSaved: invoke('browser:workflowEditorSaved', pass<{ skill?: unknown }>()).returns<Done>(),
  runWorkflowEditorSpec: invoke('browser:runWorkflowEditorSpec', pass<string>()).returns<Done & { result?: string }>(),
  focusHost: invoke('browser:focusHost').returns<unknown>(),
  setOverlayFrozen: invoke('browser:setOverlayFrozen', (frozen: boolean, reason?: string) => ({ frozen, reason })).returns<unknown>(),
  overlaySnapshotPainted: invoke('browser:overlaySnapshotPainted', pass<number | string>()).returns<boolean>(),
  /** The methods that change bookmarks also return the new lists. */
  getBookmarks: invoke('browser:getBookmarks').returns<BrowserBookmarks>(),
  addBookmark: invoke('browser:addBookmark', pass<Partial<BrowserBookmark>>()).returns<BookmarksChange>(),
  removeBookmark: invoke('browser:removeBookmark', pass<string>()).returns<BookmarksChange>(),
  updateBookmark: invoke('browser:updateBookmark', (url: string, patch: Partial<BrowserBookmark>) => ({
    url,
    patch,
  })).returns<BookmarksChange>(),
  moveBookmark: invoke('browser:moveBookmark', (url: string, folderId: string | null) => ({ url, folderId })).returns<BookmarksChange>(),
  reorderBookmark: invoke('browser:reorderBookmark', (fromUrl: string, toUrl: string) => ({ fromUrl, toUrl })).returns<BookmarksChange>(),
  createFolder: invoke('browser:createFolder', pass<string>()).returns<BookmarksChange & { id?: string }>(),
  renameFolder: invoke('browser:renameFolder', (id: string, name: string) => ({ id, name })).returns<BookmarksChange>(),
  reorderFolder: invoke('browser:reorderFolder', (fromId: string, toId: string) => ({ fromId, toId })).returns<BookmarksChange>(),
  removeFolder: invoke('browser:removeFolder', pass<string>()).returns<BookmarksChange>(),
  runAiTask: invoke('browser:runAiTask', pass<string>()).returns<unknown>(),
  stopAiTask: invoke('browser:stopAiTask').returns<{ stopped: boolean }>(),
  recordStart: invoke('browser:recordStart', pass<{ url?: string; title?: string; intent?: string }>()).returns<Done>(),
  recordStop: invoke('browser:recordStopUi').returns<Done & { recording?: Recording }>(),
  recordCancel: invoke('browser:recordCancelUi').returns<Done>(),
  runSkill: invoke('browser:runSkill', pass<string>()).returns<SkillRunReply>(),
  runSkillInWindow: invoke(
    'browser:runSkillInWindow',
    (specJson: string, options?: Omit<RunSkillInWindow, 'specJson'>): RunSkillInWindow =>
      options
        ? { specJson, skillId: options.skillId, canManageSkill: options.canManageSkill, isScheduled: options.isScheduled }
        : { specJson },
  ).returns<SkillRunReply>(),
  scheduleSetContext: invoke('browser:scheduleSetContext', pass<{ enterpriseId?: string; userId?: string }>()).returns<
    BrowserSkillSchedule[]
  >(),
  scheduleList: invoke('browser:scheduleList').returns<BrowserSkillSchedule[]>(),
  scheduleGet: invoke('browser:scheduleGet', pass<string>()).returns<BrowserSkillSchedule | null>(),
  /** `warning` says why the schedule in effect will be lost, as a sentence for the user. */
  scheduleSave: invoke('browser:scheduleSave', pass<Partial<BrowserSkillSchedule>>()).returns<
    BrowserSkillSchedule & { warning?: string }
  >(),
  scheduleSetEnabled: invoke('browser:scheduleSetEnabled', (skillId: string, enabled: boolean) => ({
    skillId,
    enabled,
  })).returns<BrowserSkillSchedule | null>(),
  scheduleRemove: invoke('browser:scheduleRemove', pass<string>()).returns<{ removed: boolean }>(),
  scheduleReconcile: invoke('browser:scheduleReconcile', pass<string[]>()).returns<{
    removed: number;
    schedules: BrowserSkillSchedule[];
  }>(),
  scheduleComplete: invoke('browser:scheduleComplete', (skillId: string, status: string, runId?: string) => ({
    skillId,
    status,
    runId,
  })).returns<BrowserSkillSchedule | null>(),
  /** The passwords of a run plan, as JSON text; empty when the signed-in account has none there. */
  readPlanSecrets: invoke('browser:readPlanSecrets', (skillId: string, planId: string) => ({ skillId, planId }), {
    from: ['main'],
  }).returns<string>(),
  /** An empty text removes them. */
  writePlanSecrets: invoke('browser:writePlanSecrets', (skillId: string, planId: string, text: string) => ({ skillId, planId, text }), {
    from: ['main'],
  }).returns<Done>(),
  /** What a flow would do on this computer that the signed-in user hasn't confirmed. The flow is sent as JSON. */
  unconfirmedAccess: invoke('browser:unconfirmedAccess', pass<string>(), { from: ['main', 'editor'] }).returns<ComputerAccess[]>(),
  /** The user has seen this list and allows the flow all of it. */
  confirmAccess: invoke('browser:confirmAccess', (specJson: string, access: ComputerAccess[]) => ({ specJson, access }), {
    from: ['main', 'editor'],
  }).returns<void>(),
  /** The user has written what this flow does and its stored versions, a list, don't. Embedded flows can be others' work. */
  confirmEdits: invoke('browser:confirmEdits', (specJson: string, storedJson: string) => ({ specJson, storedJson }), {
    from: ['main', 'editor'],
  }).returns<void>(),
  probeLocator: invoke('browser:probeLocator', pass<Payload>()).returns<unknown>(),
  probeWorkflow: invoke('browser:probeWorkflow', pass<string>()).returns<unknown>(),
  debugStart: invoke('browser:debugStart', pass<Payload>()).returns<unknown>(),
  debugInspect: invoke('browser:debugInspect').returns<unknown>(),
  debugContinue: invoke('browser:debugContinue').returns<unknown>(),
  debugStep: invoke('browser:debugStep').returns<unknown>(),
  debugSetVariables: invoke('browser:debugSetVariables', pass<Payload>()).returns<unknown>(),
  debugStop: invoke('browser:debugStop').returns<unknown>(),
  showExecutionWindow: invoke('browser:showExecutionWindow', passOptional<string>()).returns<{ shown: boolean }>(),
  executionTasks: invoke('browser:executionTasks').returns<ExecutionTask[]>(),
  localRunHistory: invoke('browser:localRunHistory', passOptional<Payload>()).returns<Payload[]>(),
  skillPause: invoke('browser:skillPause', passOptional<string>()).returns<Done>(),
  skillResume: invoke('browser:skillResume', passOptional<string>()).returns<Done>(),
  skillStop: invoke('browser:skillStop').returns<Done>(),
  busyState: invoke('browser:busyState').returns<{ skill: boolean; agent: boolean; busy: boolean; progress?: SkillProgressEvent | null }>(),

  onMediaPermissionRequired: listen<{ navId: string; mediaType: string }>('browser:mediaPermissionRequired'),
  onWorkflowEditorRunSpec: listen<unknown>('browser:workflowEditorRunSpec'),
  onWorkflowEditorClosed: listen<{ skillId: string }>('browser:workflowEditorClosed'),
  onWorkflowEditorSaved: listen<{ skillId: string; skill?: unknown }>('browser:workflowEditorSaved'),
  onSeparateRunAiEdit: listen<SeparateRunAiEdit>('browser:separateRunAiEdit'),
  onPickState: listen<{ active: boolean; selections: HideRegionSelection[]; finished?: 'done' | 'cancel' }>('browser:pickState'),
  onOverlayFrozen: listen<OverlayFrozen>('browser:overlayFrozen'),
  onTabs: listen<BrowserTabsState>('browser:tabs'),
  onAiProgress: listen<Payload>('browser:aiProgress'),
  onRecordState: listen<{ recording: boolean; count: number; meta?: unknown }>('browser:recordState'),
  onRecordFinished: listen<Recording | null>('browser:recordFinished'),
  onScheduleDue: listen<DueSkillSchedule>('browser:scheduleDue'),
  onSkillProgress: listen<SkillProgressEvent>('browser:skillProgress'),
  onServerPrompt: listen<ServerPrompt>('browser:serverPrompt'),
};

interface RunSkillInWindow {
  specJson: string;
  skillId?: string;
  canManageSkill?: boolean;
  /** Nobody has to be there. */
  isScheduled?: boolean;
}
