/*
 * Keeps one editor window per skill and serves the requests that come from these windows. All
 * handlers share the map from skill id to window: opening adds an entry, and the window's `closed`
 * event removes it. An editor's request is matched to its skill by the sender, not by an id in the
 * message. A trial run parses the editor's spec, opens the execution window, passes that window's
 * facade to `runSkill`, and sends progress and the outcome back to the same window.
 */
import type { BrowserWindow, WebContents } from 'electron';
import { browserBridge } from '../../common/bridge/browser';
import { isRecord } from '../../common/looseValues';
import { opensFirstPage } from '../../common/skill/run';
import type { BrowserSkillStep } from '../../common/skill/spec';
import type { Ipc } from '../ipc';
import { createOwnWindow, loadProductApp } from '../ownWindow';
import type { BrowserExecutionWindow } from './browserExecutionWindow';
import { browserExecutionErrorOutcome, browserExecutionOutcome } from './executionOutcome';
import type { BrowserViewFacade } from './facade';
import { workWindowSize } from './windowSizes';

interface Options {
  ipc: Ipc;
  iconPath: string;
  executionWindow: Pick<BrowserExecutionWindow, 'openForTask' | 'updateProgress' | 'finishTask'>;
  runSkill: RunSkill;
}
/** Resolves to the run's result as JSON text. */
export type RunSkill = (
  spec: unknown,
  options: {
    taskId: string;
    browserViewFacade: BrowserViewFacade;
    broadcastProgressToMainWindow: false;
    isAttended: true;
    isPart: true;
    onProgress(event: Record<string, unknown>): void;
  },
) => Promise<unknown>;

/**
 * Parsed JSON is given this type after a check that it is an object, nothing more. The fields may
 * therefore hold other values, which is why the run converts sizes and addresses before use.
 */
interface Spec {
  meta?: { name?: string; startUrl?: string; skillId?: string; recordedViewportWidth?: unknown; recordedZoomFactor?: unknown };
  steps?: { action?: unknown; url?: unknown; enabled?: unknown }[];
}

/** Opens the workflow editor, one window per skill. Returns a function that closes all of them; unsaved edits stay on this computer. */
export function handleWorkflowEditorWindows({ ipc, iconPath, executionWindow, runSkill }: Options) {
  const editors = new Map<string, BrowserWindow>();
  // Gives undefined for a sender that is not an open editor. The test for a destroyed window comes
  // first because its `webContents` can no longer be used.
  const skillOf = (caller: WebContents) => [...editors].find(([, window]) => !window.isDestroyed() && window.webContents === caller)?.[0];

  ipc.handle(browserBridge.openWorkflowEditor, given => {
    // The trimmed and shortened id is the key of the map and goes into the page's address, so
    // every later step must use this form.
    const skillId = String(given?.skillId ?? '')
      .trim()
      .slice(0, 128);
    if (!skillId) return { ok: false, error: '缺少要编辑的技能 ID' };
    const known = editors.get(skillId);
    if (known) {
      if (known.isMinimized()) known.restore();
      known.show();
      known.focus();
      return { ok: true, reused: true };
    }
    const window = createOwnWindow(ipc, 'editor', {
      ...workWindowSize(),
      show: false,
      title: `${String(given.name ?? '').trim() || '网页技能'} · 流程编辑`,
      icon: iconPath,
      backgroundColor: '#F7F5F2',
      autoHideMenuBar: true,
    });
    editors.set(skillId, window);
    // Keeps the title set above when the page brings its own.
    window.on('page-title-updated', event => event.preventDefault());
    // The window is created hidden and appears once its page can be painted, which avoids an empty
    // frame.
    window.once('ready-to-show', () => window.show());
    window.once('closed', () => {
      editors.delete(skillId);
      ipc.push('main', browserBridge.onWorkflowEditorClosed, { skillId });
    });
    void loadProductApp(window, `browser-workflow-editor?skillId=${encodeURIComponent(skillId)}`);
    return { ok: true };
  });

  ipc.handleFrom(browserBridge.closeWorkflowEditor, caller => {
    const skillId = skillOf(caller);
    // The map entry is left to the `closed` listener, since the page can still hold up the
    // closing.
    if (skillId) editors.get(skillId)?.close();
    return { ok: skillId !== undefined };
  });

  ipc.handleFrom(browserBridge.notifyWorkflowEditorSaved, (caller, saved) => {
    const skillId = skillOf(caller);
    if (!skillId) return { ok: false };
    const skill = saved?.skill;
    // The main window is told of the save even without a usable skill object; it then gets the id
    // alone.
    ipc.push('main', browserBridge.onWorkflowEditorSaved, isRecord(skill) ? { skillId, skill } : { skillId });
    return { ok: true };
  });

  ipc.handleFrom(browserBridge.runWorkflowEditorSpec, async (caller, specJson) => {
    // A sender that is not an editor gets the same error as unreadable JSON.
    const spec = skillOf(caller) ? read(specJson) : undefined;
    if (!spec) return { ok: false, error: '无效的调试流程' };
    const { meta = {}, steps = [] } = spec;
    // A step without `enabled` counts as enabled; only an explicit `false` skips it.
    const start = steps.find(step => step?.action === 'navigate' && step.enabled !== false && step.url);
    const taskId = `local-workflow-editor-${Date.now()}`;
    try {
      // `initialUrl` stays empty if `opensFirstPage` holds for the steps. Otherwise it is the
      // address of the first enabled `navigate` step, then `meta.startUrl`, then empty.
      const { browserViewFacade } = await executionWindow.openForTask({
        taskId,
        skillId: skillOf(caller),
        skillName: meta.name || '浏览器技能',
        initialUrl: opensFirstPage({ steps: steps as BrowserSkillStep[] }) ? '' : String(start?.url ?? meta.startUrl ?? ''),
        total: steps.length,
        recordedViewportWidth: Number(meta.recordedViewportWidth) || 0,
        recordedZoomFactor: Number(meta.recordedZoomFactor) || 0,
      });
      const result = await runSkill(spec, {
        taskId,
        browserViewFacade,
        broadcastProgressToMainWindow: false,
        isAttended: true,
        isPart: true,
        // `taskId` comes last so that a field of the same name in the event cannot replace it.
        onProgress: event => executionWindow.updateProgress({ ...event, taskId }),
      });
      executionWindow.finishTask({ taskId, ...browserExecutionOutcome(result, false), result: toValue(result) });
      return { ok: true, result: typeof result === 'string' ? result : JSON.stringify(result) };
    } catch (error) {
      // Also reached when `openForTask` itself fails, so `finishTask` may be called for a task
      // whose window never opened.
      executionWindow.finishTask({ taskId, ...browserExecutionErrorOutcome(error, false) });
      return { ok: false, error: (error as Error).message };
    }
  });

  return () => {
    // Loops over a copy, because the `closed` listeners delete from the map.
    for (const window of [...editors.values()]) {
      // For this event, `preventDefault` overrides the page's `beforeunload` objection and lets
      // the window close.
      window.webContents.once('will-prevent-unload', event => event.preventDefault());
      window.close(); // unlike `destroy`, this lets the page store its edits
    }
  };
}

/**
 * '{"ok":true}' becomes an object, while '42' and plain text stay text because `read` gives
 * undefined for them.
 */
const toValue = (text: unknown): unknown => (typeof text === 'string' ? (read(text) ?? text) : text);

function read(text: unknown): Spec | undefined {
  try {
    const value = JSON.parse(String(text));
    // `null` needs its own test because its `typeof` is 'object'. Arrays pass.
    return typeof value === 'object' && value !== null ? value : undefined;
  } catch {
    return undefined; // the caller reports the error
  }
}
