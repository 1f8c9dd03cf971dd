import { useCallback, useEffect, useState } from 'react';
import { isJson } from '../../../../common/looseValues';
import type { Recording } from '../../../../common/recording';
import { newRequestKey, RequestKey } from '../../api';
import { automationApi, type BrowserSkill } from '../../api/browser';
import { jsonStorage, sentenceOf, toast, useLatest } from '../../kit';
import type { BrowserControls } from './controls';
import { trustOwnEdits } from './run/confirmAccess';

interface Unsaved {
  recording: Recording;
  error: string;
}

/**
 * Saves finished recordings as skills on the server. A recording that fails to save is kept for its owner, also across a restart or an
 * expired sign-in.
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
        // Retrying after a lost response must not create a second skill.
        const { recordedAt } = recording;
        const requestKey = recordedAt ? new RequestKey(`recording-${owner}-${recordedAt}`) : newRequestKey();
        const { skill } = await automationApi.saveBrowserRecording(recording, requestKey);
        discard();
        if (isJson(skill.spec)) void trustOwnEdits(JSON.parse(skill.spec), skill.id);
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

  // Sent when the recording is ended from the bar in the page; null when it was cancelled.
  useEffect(() => browser.onRecordFinished(recording => recording && void save(recording)), [browser, save]);
  return { running, unsaved, saving, save, discard, isBusy: saving || running !== undefined || unsaved !== undefined };
}
