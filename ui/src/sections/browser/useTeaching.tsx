/*
 * Runs the dialogs around a recording and hands the caller the dialog to render plus the calls
 * that open or close it. One state value decides what shows: the prompt, the notice or nothing.
 * Both ways in end in record(): startTeach gets there through the prompt, startQuickRecording
 * through an effect that waits for a page. A failed start leads back to the prompt.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { Button, DialogButtons, errorMessageOf, isComposing, NoticeAlert, OverlayFrame, Stack, Typography, useFrozenView } from '../../kit';
import type { BrowserControls } from './controls';
import { TextInput } from './editor/fields';

type Teaching = { shows: 'prompt'; intent: string; error?: string } | { shows: 'notice' };

/** Starts recordings, with or without the teaching prompt. `page` is the active tab; `hasPage` is true once it is visible. */
export function useTeaching(browser: BrowserControls, page: { url?: string; title?: string }, hasPage: boolean) {
  const [teaching, setTeaching] = useState<Teaching>();
  const [starting, setStarting] = useState(false);
  // The dialog is returned only while this is true, so it needs both a visible page and a state to
  // show.
  const isFrozen = useFrozenView('teach', hasPage && teaching !== undefined);
  const close = () => setTeaching(undefined);
  // What the subscription returns becomes the effect's cleanup. A recording that ends closes
  // whatever is still open.
  useEffect(() => browser.onRecordFinished(() => setTeaching(undefined)), [browser]);

  // After a successful start the state becomes `after`. The prompt leaves it out, so there the
  // state is undefined and the dialog closes.
  async function record(intent: string, after?: Teaching) {
    setStarting(true);
    const { url, title } = page;
    const answer = await browser
      .recordStart({ url, title, intent: intent.trim() })
      .catch(error => ({ ok: false, error: errorMessageOf(error, '') }));
    setStarting(false);
    // A failed quick recording ends in the prompt too, with an empty intent and the error, so the
    // user can try again from there.
    setTeaching(answer?.ok ? after : { shows: 'prompt', intent, error: answer?.error || '录制启动失败，请重试' });
  }

  // Quick recording starts from the library, possibly before the browser has opened its first tab.
  const [awaitsPage, setAwaitsPage] = useState(false);
  // An effect event reads the latest page, so a new url or title doesn't rerun the effect below.
  const recordAtOnce = useEffectEvent(() => record('', { shows: 'notice' }));
  useEffect(() => {
    if (!awaitsPage || !hasPage) return;
    setAwaitsPage(false);
    void recordAtOnce();
  }, [awaitsPage, hasPage]);

  const prompt = teaching?.shows === 'prompt' && (
    <OverlayFrame
      title="教 AI 操作这个网站"
      width={520}
      busy={starting}
      onClose={close}
      footer={
        <DialogButtons busy={starting} onCancel={close} onConfirm={() => record(teaching.intent)}>
          开始演示
        </DialogButtons>
      }
    >
      <Stack spacing={2}>
        {teaching.error && <NoticeAlert severity="error">{teaching.error}</NoticeAlert>}
        <Typography sx={{ overflowWrap: 'anywhere' }}>
          当前页面是 <b>{page.title || page.url || '当前网页'}</b>。
        </Typography>
        <Typography color="textSecondary">
          点击「开始演示」后，你正常操作网页即可——我会记录你点了哪些元素、滚动和页面跳转（<b>不录屏、不截图</b>）。
          演示完点右下角浮条的「完成录制」。
        </Typography>
        <TextInput
          autoFocus
          label="这次想教 AI 做什么（可选）"
          placeholder="例如：批量给待发货订单填写物流单号并提交"
          value={teaching.intent}
          onValueChange={intent => setTeaching({ ...teaching, intent })}
          onKeyDown={event => {
            // Enter bypasses the buttons, so `starting` is checked here to keep a second recording
            // from being started.
            if (event.key !== 'Enter' || isComposing(event) || starting) return;
            event.preventDefault(); // the same Enter would press the button that has the focus once the dialog is closed
            void record(teaching.intent);
          }}
        />
      </Stack>
    </OverlayFrame>
  );
  const notice = teaching?.shows === 'notice' && (
    <OverlayFrame
      title="录制已经开始"
      width={480}
      onClose={close}
      footer={
        <Button variant="contained" onClick={close}>
          知道了
        </Button>
      }
    >
      <Typography sx={{ mb: 2 }}>请从输入网页地址开始，然后像平时一样完成整个操作流程。页面跳转、点击、输入和滚动都会被记录。</Typography>
      <NoticeAlert severity="info">完成后点击浏览器右下角的“完成录制”，技能会自动创建。</NoticeAlert>
    </OverlayFrame>
  );

  return {
    dialog: isFrozen && (prompt || notice),
    close,
    startTeach: (intentHint = '') => setTeaching({ shows: 'prompt', intent: intentHint }),
    startQuickRecording: () => setAwaitsPage(true),
  };
}
