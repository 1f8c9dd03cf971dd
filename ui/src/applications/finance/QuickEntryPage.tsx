/*
 * Shows one bookkeeping draft at a time in EntryConfirmCard and saves it when the user submits.
 * Drafts are typed by hand or come from the AI dialog, whose result goes to useEntryDraft as a
 * batch. That hook holds the draft and the position in the batch, while this page decides when a
 * save starts and what follows it. Two file intakes stay apart: one attaches vouchers to the
 * current draft, the other collects the files the AI is to read.
 */
import { type RefObject, useRef, useState } from 'react';
import { type BookkeepingEntryBody, type BookkeepingEntryDraft, bookkeepingApi } from '../../api';
import {
  AiEntryCard,
  AiIntakeDialog,
  Box,
  Button,
  brandColor,
  ModulePage,
  NoticeAlert,
  radii,
  Typography,
  toast,
  useAiReading,
  useFileDrag,
  useFileIntake,
  useRecord,
  useSave,
  useUnsavedEdits,
  useWindowPaste,
} from '../../kit';
import { draftToEntryBody, saveLastPick } from './bookkeeping';
import { EntryConfirmCard } from './EntryConfirmCard';
import { useEntryDraft } from './useEntryDraft';
import { uploadVoucher } from './vouchers';

/**
 * One limit for two things: the files of one AI reading and the vouchers attached to one entry.
 */
const maxFiles = 5;
const fileTypes = 'image/jpeg,image/png,image/webp,application/pdf,.doc,.docx,.xls,.xlsx';
const texts = { failed: '凭证上传失败' };

/** Books one entry after another; vouchers can be read by the AI into a batch that is confirmed one by one. */
export function QuickEntryPage() {
  // Marks the area for dropping and pasting files, and can hold focus itself because of its
  // tabIndex of -1. A key of one character pressed on the panel itself, not inside a field, goes
  // to typeBlindly; keys such as Enter or Tab have longer names and are ignored there.
  const panel = useRef<HTMLDivElement>(null);
  const answer = useBookkeepingOptions();
  const entry = useEntryDraft(answer.value, panel);
  const { draft } = entry;
  const [reading, setReading] = useState(false);

  // The files and the note belong to the whole batch, so they are kept while entries remain and go
  // when the last one is booked or skipped, or on cancel. Uses toRead and recognition, which are
  // declared further down, so it must not be called while the component is still rendering above
  // them.
  function forgetFiles() {
    toRead.clear();
    recognition.setNote('');
  }
  function reset() {
    forgetFiles();
    entry.reset();
  }

  // The position counts from 0, so position 2 is reported as 第 3 笔. The request key of the call is
  // passed on with the body.
  const booking = useSave('bookkeeping-entries', (body: BookkeepingEntryBody, call) => bookkeepingApi.createEntry(body, call.requestKey), {
    success: () => (entry.isLast ? '已入账' : `第 ${entry.position + 1} 笔已入账`),
    failure: '记账失败',
  });
  // Works on the draft it is given, not on the one on screen, because the user can go on to the
  // next entry while this one is being saved. A failed save hands the draft back through takeBack
  // and ends the chain. After a success, endBooking may return a draft that was confirmed in the
  // meantime, and that one is booked next, so the requests of a chain run one after another.
  async function book(sent: BookkeepingEntryDraft) {
    const body = draftToEntryBody(sent);
    const { ok } = await booking.run(body);
    if (!ok) return entry.takeBack(sent);
    saveLastPick(body);
    // A newly typed partner now exists in the archive.
    if (!body.counterpartyId) void answer.reload();
    // Must come before endBooking, which closes the booking that isLast is asked about here.
    if (entry.isLast) forgetFiles();
    const confirmed = entry.endBooking(sent);
    if (confirmed) await book(confirmed);
  }
  // During a running save this just notes the confirmation; the loop in book picks it up through
  // endBooking. Otherwise isOverlooked can stop the submit, and startBooking runs before the
  // request is sent.
  function submit() {
    if (booking.busy) return entry.confirmNext();
    if (entry.isOverlooked()) return;
    entry.startBooking();
    void book(draft);
  }

  // Three drafts found give 识别出 3 笔. A single draft gets the shorter 已填好 text, unless the entry
  // already counts as read, in which case it is announced as 识别出 1 笔.
  const { toRead, recognition } = useRecognition(found => {
    entry.showRead(found);
    setReading(false);
    toast.success(found.length > 1 || entry.isRead ? `识别出 ${found.length} 笔，逐笔确认` : '已填好，检查一下就能入账');
  });

  // Each stored file goes to entry.attach and so becomes part of the draft, unlike the files in
  // toRead.
  const vouchers = useFileIntake({
    upload: uploadVoucher,
    handOver: true,
    onStored: entry.attach,
    report: 'toast',
    texts,
  });
  // Files chosen for the AI count as unsaved work even when the draft itself is untouched.
  useUnsavedEdits(entry.unsaved || toRead.files.length > 0, { staysOpen: true });
  const busy = vouchers.busy || toRead.busy || recognition.busy;
  // Dropping on the page is off while the AI dialog is open, since the dialog takes dropped and
  // pasted files itself; otherwise one drop could reach both intakes.
  const dragged = useDroppedVouchers(panel, !busy && !booking.busy && !reading, draft.voucherUrls.length, vouchers.add);

  return (
    <ModulePage title="记一笔" description="键盘连续录入，凭证也可以直接拖进来。">
      <Box
        ref={panel}
        tabIndex={-1}
        onKeyDown={event => event.target === event.currentTarget && event.key.length === 1 && entry.typeBlindly()}
        sx={{ display: 'flex', flexDirection: 'column', gap: 2, maxWidth: 720, mx: 'auto', outline: 0 }}
      >
        <AiEntryCard
          area="finance"
          title="AI 识别财务凭证"
          text="上传发票、收据、对账单或 Excel，自动识别并回填记账信息。"
          button={busy ? 'AI 识别中…' : '上传凭证识别'}
          busy={busy}
          onOpen={() => booking.busy || setReading(true)}
        />
        <OptionsNotices answer={answer} />
        <EntryConfirmCard
          draft={draft}
          options={answer.value}
          submitting={booking.busy}
          vouchers={vouchers}
          index={entry.position + 1}
          total={entry.total}
          focusSignal={entry.focusSignal}
          onChange={entry.change}
          onSubmit={submit}
          onSkip={() => {
            // Skipping books nothing. When the skipped entry is the last of the batch, the files
            // it was read from are no longer needed.
            if (entry.isLast) forgetFiles();
            entry.showNext();
            toast.info('已跳过这笔');
          }}
          onCancel={reset}
        />
        {reading && <RecognitionDialog recognition={recognition} onClose={() => setReading(false)} />}
        {dragged && <DropOverlay />}
      </Box>
    </ModulePage>
  );
}

function useBookkeepingOptions() {
  return useRecord('bookkeeping-options', 'all', () => bookkeepingApi.getOptions());
}

/** The files that the AI is to read, and their reading into drafts. */
function useRecognition(onRead: (found: BookkeepingEntryDraft[]) => void) {
  const toRead = useFileIntake({
    upload: uploadVoucher,
    accept: fileTypes,
    checkType: false,
    max: maxFiles,
    tooMany: 'warn',
    texts: { ...texts, tooMany: `一次最多上传 ${maxFiles} 个附件` },
  });
  // An empty note is sent as undefined, so the request carries no blank text. The recognized list
  // is wrapped as drafts, the shape the reading hook expects.
  const recognition = useAiReading<string, BookkeepingEntryDraft>('bookkeeping-entries', toRead, {
    read: async ({ files, note }) => ({ drafts: await bookkeepingApi.recognize(files, note || undefined) }),
    onRead,
    nothingFound: '没能从凭证里识别出任何一笔账，可以补充说明后重试，或直接在下面手动填',
    failure: '凭证识别失败',
  });
  return { toRead, recognition };
}

/** Attaches dropped and pasted files to the entry, up to its limit. Returns whether files are being dragged over the page. */
function useDroppedVouchers(
  panel: RefObject<HTMLDivElement | null>,
  enabled: boolean,
  attached: number,
  attach: (files: File[]) => unknown,
) {
  function takeFiles(files: File[]) {
    // With 3 vouchers attached 2 places are free, so a drop of four files hands on the first two.
    // With 5 attached nothing is uploaded and the warning appears.
    const free = maxFiles - attached;
    if (free > 0) void attach(files.slice(0, free));
    else toast.warning(`一笔最多 ${maxFiles} 个凭证`);
  }
  const dragged = useFileDrag(panel, 'page', enabled, takeFiles);
  // The paste hook gets no flag of its own, unlike useFileDrag, so enabled is tested in the
  // callback.
  useWindowPaste(panel, files => enabled && takeFiles(files));
  return dragged;
}

/** Says why nothing can be booked: the options failed to load, or there is no account yet. */
function OptionsNotices({ answer }: { answer: ReturnType<typeof useBookkeepingOptions> }) {
  return (
    <>
      {answer.error && (
        <NoticeAlert
          severity="error"
          colorMode="semantic"
          action={
            <Button color="inherit" onClick={() => void answer.reload()}>
              重新加载
            </Button>
          }
        >
          {answer.error}
        </NoticeAlert>
      )}
      {answer.value && !answer.value.accounts.length && (
        <NoticeAlert severity="info">还没有任何银行账户。先到「档案 → 银行账户」建一个，记账时才能选账户。</NoticeAlert>
      )}
    </>
  );
}

/**
 * The files and the note live in the page's hooks, not in this dialog, so closing it does not
 * discard them and reopening shows them again.
 */
function RecognitionDialog({ recognition, onClose }: { recognition: ReturnType<typeof useRecognition>['recognition']; onClose(): void }) {
  return (
    <AiIntakeDialog
      title="AI 辅助录入"
      header={<Typography variant="h2">AI 辅助录入</Typography>}
      cancelButton={false}
      unsaved={false}
      reading={recognition}
      dropTitle="上传图片或文件"
      dropHint={`发票、收据、转账截图、银行回单都行\n也可以直接拖进来，或者按 Ctrl+V 粘贴截图（最多 ${maxFiles} 个）`}
      waitingTexts={{ uploading: '正在上传附件…', reading: 'AI 正在读凭证…', hint: '大约十几秒，别关页面' }}
      noteLabel="补充说明（选填）"
      noteHint="说明会连同凭证内容一起交给 AI 分析"
      notePlaceholder="例如：这是给杭州晨光的办公用品尾款，走招行基本户"
      onClose={onClose}
    />
  );
}

/**
 * Takes no pointer events, so the drag goes on reaching the page beneath and the overlay cannot
 * interrupt the drop it announces.
 */
function DropOverlay() {
  return (
    <Box
      aria-hidden
      sx={{
        position: 'fixed',
        inset: 12,
        zIndex: 'modal',
        display: 'grid',
        placeContent: 'center',
        textAlign: 'center',
        pointerEvents: 'none',
        border: `2px dashed ${brandColor.main}`,
        borderRadius: `${radii.panel}px`,
        backgroundColor: 'rgba(255, 255, 255, 0.85)',
      }}
    >
      <Typography variant="h6">松手即可上传</Typography>
      <Typography color="textSecondary">{`图片、PDF、Word、Excel 都行，最多 ${maxFiles} 个`}</Typography>
    </Box>
  );
}
