import { browserBridge, type SkillProgressEvent } from '../../../common/bridge/browser';
import type { BrowserSkillSpec } from '../../../common/skill/spec';
import type { ReportedRunResult } from '../api/browser';
import { desktop } from './desktop';

/** One run of a browser skill, controlled by the test. */
interface ScriptedSkillRun {
  spec: BrowserSkillSpec;
  inWindow: boolean;
  /** Only a run in the main browser reports progress to the page. */
  progress(event: SkillProgressEvent): void;
  /** Successful unless `result` says otherwise. */
  finish(result?: ReportedRunResult): void;
}

type BrowserAnswers = Parameters<typeof desktop.answer>[0]['browser'];

const tab = {
  id: 1,
  title: '商家后台',
  url: 'https://shop.example/',
  favicon: '',
  loading: false,
  canGoBack: false,
  canGoForward: false,
  owner: 'browser',
};
const ok = () => ({ ok: true });

/**
 * Makes the fake bridge a browser with one tab and a skill runner, until the end of the test. Like the real runner it refuses a
 * second run in the main browser. `browser` adds further answers.
 */
export function scriptSkillRuns(browser: BrowserAnswers = {}) {
  const runs: ScriptedSkillRun[] = [];
  let inMainBrowser: ScriptedSkillRun | undefined;

  const start = (specJson: string, inWindow: boolean) =>
    new Promise<{ ok: boolean; result: string }>(resolve => {
      const runId = `scripted-run-${runs.length + 1}`;
      const startedAt = new Date().toISOString();
      const run: ScriptedSkillRun = {
        spec: JSON.parse(specJson),
        inWindow,
        progress: event => void (inWindow || desktop.push(browserBridge.onSkillProgress, { ...event, runId })),
        finish({ status = 'success', ...result } = {}) {
          if (!inWindow) inMainBrowser = undefined;
          run.progress({ stage: status === 'stopped' ? 'stopped' : 'done', status, summary: result.summary });
          resolve({ ok: true, result: JSON.stringify({ ok: status === 'success', status, startedAt, runTrace: [], ...result }) });
        },
      };
      runs.push(run);
      if (!inWindow) inMainBrowser = run;
      run.progress({ stage: 'start', name: run.spec.meta?.name });
    });

  desktop.answer({
    conversationCacheRead: () => null,
    conversationCacheWrite: () => ({ written: true }),
    browser: {
      getState: () => ({ activeId: tab.id, zoomFactor: 1, tabs: [tab] }),
      getBookmarks: () => ({ bookmarks: [], folders: [] }),
      setVisible: ok,
      setBounds: ok,
      setOverlayFrozen: ok,
      scheduleList: () => [],
      executionTasks: () => [],
      localRunHistory: () => [],
      runSkill: specJson => (inMainBrowser ? { ok: false, isBusy: true, error: '已有技能在执行，请稍候' } : start(specJson, false)),
      runSkillInWindow: specJson => start(specJson, true),
      skillPause: () => ({ ok: !!inMainBrowser }),
      skillResume: () => ({ ok: !!inMainBrowser }),
      skillStop() {
        const run = inMainBrowser;
        run?.finish({ status: 'stopped', aborted: true });
        return { ok: !!run };
      },
      stopAiTask: () => ({ ok: true, stopped: false }),
      busyState: () => ({ skill: !!inMainBrowser, agent: false, busy: !!inMainBrowser, progress: null }),
      ...browser,
    },
  });
  return { runs };
}
