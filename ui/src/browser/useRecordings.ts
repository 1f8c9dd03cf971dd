import { useCallback, useEffect, useState } from 'react';
import type { Recording } from '../../../common/recording';
import { browserAgentApi } from '../api';
import { sentenceOf, toast } from '../kit';
import type { BrowserControls } from './controls';

/** Finished recordings become skills on the server. One that it did not take is kept, to be saved again. */
export function useRecordings(browser: BrowserControls) {
  const [unsaved, setUnsaved] = useState<{ recording: Recording; error: string }>();
  const [saving, setSaving] = useState(false);

  const save = useCallback(async (recording?: Recording | null) => {
    if (!recording?.steps?.length) return toast.info('没有录到任何操作');
    setSaving(true);
    try {
      const { skill } = await browserAgentApi.saveBrowserRecording(recording);
      setUnsaved(undefined);
      toast.success(`录制已结束，共 ${recording.steps.length} 步，已保存为技能「${skill.name}」`);
    } catch (error) {
      setUnsaved({ recording, error: sentenceOf(error, '保存网页录制失败') });
    } finally {
      setSaving(false);
    }
  }, []);

  // Ended with the bar in the page; nothing comes when it was cancelled there.
  useEffect(() => browser.onRecordFinished(recording => recording && void save(recording)), [browser, save]);
  return { unsaved, saving, save, discard: useCallback(() => setUnsaved(undefined), []) };
}
