/*
 * Offers the feedback dialog from a settings row and lets other code open its records through a
 * stored id plus a window event. The entry owns the draft and the view, so both outlast the
 * dialog, which is mounted only while open. Inside the dialog, the form and the records hand their
 * submits and votes to one send function that holds the busy flag and the message lines. A
 * successful submit leads back to the entry, which switches to a freshly loaded records tab.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { FeedbackItem, FeedbackVote } from '../../../../../common/api/feedback';
import { feedbackApi } from '../../../api';
import { Box, Button, NoticeAlert, OverlayFrame, sentenceOf, Tab, Tabs, useRecord } from '../../../kit';
import { AboutRow } from '../AboutRow';
import { FeedbackForm } from './FeedbackForm';
import { FeedbackRecords } from './FeedbackRecords';
import { type FeedbackDraft, useFeedbackDraft } from './useFeedbackDraft';

const openEvent = 'qiwu-open-feedback';
const focusKey = 'qiwu-feedback-focus';

/** Opens the records with one of the user's feedbacks, at once or as soon as the About page is shown. */
export function showFeedback(id: string): void {
  // The id must be stored before the event goes out, because listeners run during the dispatch and
  // read it. Without a mounted entry the id simply stays until one mounts.
  sessionStorage.setItem(focusKey, id);
  window.dispatchEvent(new Event(openEvent));
}

interface View {
  open: boolean;
  tab: 'form' | 'records';
  search: string;
  /** Incrementing it reloads the records. */
  reloads: number;
}

/** The row of the About page that opens the feedback dialog. Other pages open its records tab with a window event. */
export function FeedbackEntry() {
  const draft = useFeedbackDraft();
  const [view, setView] = useState<View>({ open: false, tab: 'form', search: '', reloads: 0 });
  const change = (next: Partial<View>) => setView(now => ({ ...now, ...next }));
  // The counter rises even when the search is unchanged. It is part of the records' key, so going
  // from "1:" to "2:" remounts the list and loads it again from the first page.
  const showRecords = (search: string) => setView(now => ({ open: true, tab: 'records', search, reloads: now.reloads + 1 }));

  // Removing the id after reading it makes a request count once; otherwise the next mount would
  // open the dialog again. An event without a stored id shows all records.
  const followRequest = useEffectEvent(() => {
    showRecords(sessionStorage.getItem(focusKey) ?? '');
    sessionStorage.removeItem(focusKey);
  });
  useEffect(() => {
    const listener = () => followRequest();
    // Catches a request made before this row was mounted, when nobody heard the event.
    if (sessionStorage.getItem(focusKey) !== null) listener();
    window.addEventListener(openEvent, listener);
    return () => window.removeEventListener(openEvent, listener);
  }, []);

  return (
    <>
      <AboutRow
        title="意见反馈"
        hint="反馈使用问题与建议，查看处理进度"
        data-diagnostic-action="open-feedback"
        onClick={() => change({ open: true })}
      />
      {view.open && <FeedbackDialog draft={draft} view={view} onView={change} onShowRecords={showRecords} />}
    </>
  );
}

interface FeedbackDialogProps {
  draft: FeedbackDraft;
  view: View;
  onView(change: Partial<View>): void;
  onShowRecords(search: string): void;
}

function FeedbackDialog({ draft, view: { tab, search, reloads }, onView, onShowRecords }: FeedbackDialogProps) {
  const categories = useRecord('feedback-categories', 'all', () => feedbackApi.categories());
  const [sending, setSending] = useState(false);
  const [lines, setLines] = useState<{ error?: string; status?: string }>({});
  const scroller = useRef<HTMLDivElement>(null);
  const close = () => onView({ open: false });

  /** True when the work succeeded. */
  async function send(work: () => Promise<unknown>, status: string, failure: string): Promise<boolean> {
    // Submits and votes share this flag, so while one is shown as running the other is turned down
    // with false and its work is not started.
    if (sending) return false;
    setSending(true);
    setLines({});
    // A rejection is turned into a sentence here, so callers get false instead of a rejected
    // promise, and an undefined error stands for success.
    const error = await work().then(
      () => undefined,
      cause => sentenceOf(cause, failure),
    );
    setLines(error ? { error } : { status });
    setSending(false);
    return !error;
  }
  // The records open only after the draft's submit has resolved. If it fails, the form stays in
  // view with its content, and the user can send again.
  const submit = (category: string) =>
    send(
      () => draft.submit(category).then(() => onShowRecords('')),
      '反馈已提交，后续进展会通过站内信通知你。',
      '提交失败，内容已保留，请重试',
    );
  // The returned boolean tells the records whether to mark the vote on the item.
  const vote = (item: FeedbackItem, value: FeedbackVote) =>
    send(() => feedbackApi.vote(item.id, value, item.resolutionVersion), '已记录你的评价，谢谢！', '评价失败，请重试');
  // Loads the same search again after an error; it does not repeat the vote that failed.
  function reloadRecords() {
    setLines({});
    onShowRecords(search);
  }

  return (
    <OverlayFrame
      title="意见反馈"
      width={680}
      height={720}
      flush
      busy={sending}
      onClose={close}
      footer={
        <Button color="inherit" disabled={sending} onClick={close}>
          关闭
        </Button>
      }
    >
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1, flex: 1, minWidth: 0, pt: 1, '& > *': { flexShrink: 0, mx: 3 } }}>
        <Tabs
          value={tab}
          onChange={(_, next) => {
            // An error concerns the tab being left, so it is dropped, while a success message
            // stays readable on the other tab.
            setLines(({ status }) => ({ status }));
            onView({ tab: next });
          }}
        >
          <Tab value="form" label="提交反馈" />
          <Tab value="records" label="反馈记录" />
        </Tabs>
        {lines.error && (
          <NoticeAlert severity="error" colorMode="semantic" action={tab === 'records' && <Button onClick={reloadRecords}>重试</Button>}>
            {lines.error}
          </NoticeAlert>
        )}
        {lines.status && (
          <NoticeAlert role="status" colorMode="semantic">
            {lines.status}
          </NoticeAlert>
        )}
        <Box ref={scroller} sx={{ '&&': { flex: '1 1 0', mx: 0 }, overflowY: 'auto', px: 3, pt: 1, pb: 2 }}>
          {tab === 'form' ? (
            <FeedbackForm
              draft={draft}
              categories={categories}
              sending={sending}
              onProblem={error => setLines({ error })}
              onSubmit={submit}
            />
          ) : (
            <FeedbackRecords
              key={`${reloads}:${search}`}
              search={search}
              scroller={scroller}
              sending={sending}
              onVote={vote}
              onShowAll={() => onShowRecords('')}
            />
          )}
        </Box>
      </Box>
    </OverlayFrame>
  );
}
