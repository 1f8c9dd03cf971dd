import { useCallback, useEffect, useState } from 'react';
import type { Recording } from '../../../../common/recording';
import { automationApi, type BrowserSkill } from '../../api/browser';
import { jsonStorage, sentenceOf, toast, useLatest } from '../../kit';
import type { BrowserControls } from './controls';

interface Unsaved {
  recording: Recording;
  error: string;
}

/**
 * Finished recordings become skills on the server. One that it did not take is kept for its owner, also over a restart or a
 * sign-in that has run out.
 */
export function useRecordings(browser: BrowserControls, owner: string, onSaved: (recording: Recording, skill: BrowserSkill) => void) {
  const latest = useLatest(onSaved);
  const [running, setRunning] = useState<{ count: number }>();
  useEffect(() => browser.onRecordState(({ recording, count }) => setRunning(recording ? { count } : undefined)), [browser]);
  const key = `qiwu-unsaved-recording:${owner}`;
  const [unsaved, setUnsaved] = useState(() => jsonStorage.get<Unsaved | undefined>(key, undefined));
  const [saving, setSaving] = useState(false);

  const discard = useCallback(() => {
    jsonStorage.remove(key);
    setUnsaved(undefined);
  }, [key]);

  const save = useCallback(
    async (recording?: Recording | null) => {
      if (!recording?.steps?.length) return toast.info('没有录到任何操作');
      setSaving(true);
      jsonStorage.set(key, { recording, error: '上次保存没有完成' });
      try {
        // Saving again after a lost answer must not make a second skill.
        const requestKey = recording.recordedAt && `recording-${owner}-${recording.recordedAt}`;
        const { skill } = await automationApi.saveBrowserRecording(recording, requestKey);
        discard();
        toast.success(`录制已结束，共 ${recording.steps.length} 步，已保存为技能「${skill.name}」`);
        latest.current(recording, skill);
      } catch (error) {
        setUnsaved({ recording, error: sentenceOf(error, '保存网页录制失败') });
      } finally {
        setSaving(false);
      }
    },
    [key, owner, discard, latest],
  );

  // Ended with the bar in the page; nothing comes when it was cancelled there.
  useEffect(() => browser.onRecordFinished(recording => recording && void save(recording)), [browser, save]);
  return { running, unsaved, saving, save, discard, isBusy: saving || running !== undefined || unsaved !== undefined };
}
