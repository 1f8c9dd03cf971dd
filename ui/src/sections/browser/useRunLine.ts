/*
 * Merges the progress events of skills and web agents into one status line. Both streams share the
 * `shown` ref, which holds the last known run id and whether the work has ended, so that late
 * events can be told from current ones. While the line is live, polling the browser backs up the
 * events.
 */
import { useEffect, useRef, useState } from 'react';
import { repeat } from '../../host/repeat';
import type { BrowserControls } from './controls';
import { type EndNotice, endNoticeOf, formatRunProgress, isTerminal } from './run/progress';

const pollIntervalMs = 3000;

export interface RunLine {
  /** Empty while nothing runs. */
  live: string;
  paused?: boolean;
  doneNotice?: EndNotice;
  stopping?: 'stop' | 'analyze';
}

/** The assistant bar's status for the skill or web agent running in the main browser. */
export function useRunLine(browser: BrowserControls) {
  const [line, setLine] = useState<RunLine>({ live: '' });
  const shown = useRef<{ runId?: string; isFinished: boolean }>({ isFinished: false });

  useEffect(() => {
    // Keeps `stopping` through progress updates but drops an earlier `doneNotice`.
    const show = (live: string, paused?: boolean) => setLine(({ stopping }) => ({ live, paused, stopping }));
    const stops = [
      browser.onSkillProgress(event => {
        const { runId } = shown.current;
        if (!isTerminal(event)) {
          shown.current = { runId: event.runId ?? runId, isFinished: false };
          return show(formatRunProgress(event), event.stage === 'paused');
        }
        // The late end of an earlier run must not clear a newer run's line. If either id is
        // unknown, the event is accepted.
        if (event.runId && runId && event.runId !== runId) return;
        shown.current.isFinished = true;
        setLine({ live: '', doneNotice: endNoticeOf(event) });
      }),
      browser.onAiProgress(({ stage }) => {
        if (stage === 'end') {
          shown.current.isFinished = true;
          return setLine({ live: '' });
        }
        // Only 'inject' reopens the line after an end. Other stages that arrive late are ignored.
        if (stage === 'inject') shown.current.isFinished = false;
        if (!shown.current.isFinished) show({ thinking: 'AI 思考中…', inject: '注入操作脚本…' }[String(stage)] ?? '正在操作浏览器…');
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [browser]);

  // A final event can be missed, so two idle polls in a row also clear the line.
  const isLive = line.live !== '';
  useEffect(() => {
    if (!isLive) return;
    let wasIdle = false;
    return repeat(pollIntervalMs, async ended => {
      const { busy } = await browser.busyState();
      // A busy answer between two idle ones starts the count again. `ended()` stops an answer that
      // arrives after cleanup from clearing a newer line.
      if (!busy && wasIdle && !ended()) setLine({ live: '' });
      wasIdle = !busy;
    });
  }, [browser, isLive]);

  return {
    ...line,
    setStopping: (stopping?: RunLine['stopping']) => setLine(old => ({ ...old, stopping })),
    dismiss: () => setLine({ live: '' }),
  };
}
