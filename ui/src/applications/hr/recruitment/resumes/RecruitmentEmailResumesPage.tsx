/*
 * Lists the résumés received by mail for one mailbox at a time, with commands to preview,
 * download, reparse, ignore or accept them. The page loads the mailboxes, works out the selected
 * one and hands it to the mail list, whose query combines its id with review status and keyword.
 * Changes to a mail name the shared cache, so that lists and counts refresh with them. A sync is
 * different: its request only starts the work, and a timer brings the refresh later.
 */
import { useEffect, useState } from 'react';
import type { HrEmailResumeMailbox, HrRecruitmentEmailResume, HrReviewStatus } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import {
  Box,
  Button,
  ChoiceFilter,
  type Command,
  EmptyState,
  formatBeijingMinute,
  LedgerBody,
  MemberAvatar,
  ModulePage,
  PersonnelTabs,
  RecordBody,
  RefreshIcon,
  SearchField,
  Spinner,
  Tab,
  ToneChip,
  Typography,
  useLedger,
  useRecord,
  useSave,
} from '../../../../kit';
import { MailIcon } from '../icons';
import {
  CardCommands,
  CardTitle,
  clampLines,
  Fact,
  inRow,
  ParseStatusChip,
  RecordCard,
  type RecruitmentPageProps,
  SidePanelEntry,
  SidePanelLayout,
  stack,
} from '../pieces';
import { ResumePreviewDialog } from '../ResumePreviewDialog';
import { reviewStatuses } from '../recruitmentCodes';
import { mailResume, useResumeDownload } from '../resumeFiles';

/** Mailboxes and mails share one cache name, so that their counts refresh together. */
const dataName = 'hr-email-resumes';

/** The request only starts the sync; the lists are refreshed once, shortly afterwards. */
function useMailboxSync() {
  // A counter rather than a flag, so that a second sync changes it again and reruns the effect. 0
  // means that none has been started.
  const [started, setStarted] = useState(0);
  // Saves nothing; the empty action is run only for the refresh of `dataName` that follows a
  // successful save.
  const { run: refresh } = useSave(dataName, async () => {});
  // A second start within 1600 ms clears the waiting timer, so that two quick syncs end in one
  // refresh, and leaving the page cancels it as well. `refresh` has to keep its identity between
  // renders, or each render would start the wait again.
  useEffect(() => {
    const timer = started ? setTimeout(refresh, 1600) : undefined;
    return () => clearTimeout(timer);
  }, [started, refresh]);
  // The count rises only once the request has succeeded, so a failed start schedules no refresh.
  // The empty list keeps this save from refreshing at once, when the sync has only just begun.
  return useSave<void, void>([], () => enterpriseApi.syncHrRecruitmentEmailResumes().then(() => setStarted(count => count + 1)), {
    success: '邮箱同步任务已启动',
    failure: '邮箱同步启动失败',
  });
}

export function RecruitmentEmailResumesPage({ canManage }: RecruitmentPageProps) {
  const record = useRecord(dataName, 'mailboxes', () => enterpriseApi.listHrRecruitmentEmailResumeMailboxes(), {
    failureText: '邮箱账号加载失败',
  });
  const { value, loading } = record;
  const mailboxes = value?.mailboxes ?? [];
  const [chosenId, setChosenId] = useState('');
  // Derived on each render, so that the selection can't point to a mailbox that is gone. With
  // mailboxes a and b, an empty `chosenId` selects a; choosing b selects b, and a again if b
  // disappears. It is undefined only when there are no mailboxes.
  const mailbox = mailboxes.find(entry => entry.id === chosenId) ?? mailboxes.at(0);
  // The request carries no mailbox id, so the selection has no influence on it; the button merely
  // requires that a mailbox exists.
  const sync = useMailboxSync();

  // The comparison `> 0` yields false for an empty mailbox; the bare number would hand on a 0,
  // which React renders as text.
  const entries = mailboxes.map(({ id, name, emailAddress, pendingCount }) => (
    <SidePanelEntry
      key={id}
      icon={<MailIcon fontSize="small" color="action" />}
      title={name}
      line={emailAddress}
      mark={pendingCount > 0 && <ToneChip label={pendingCount} tone="warning" />}
      selected={id === mailbox?.id}
      onClick={() => setChosenId(id)}
    />
  ));
  // Depends on `value`, so that the advice to add a mailbox can't appear before the mailboxes are
  // known.
  const none = value && <EmptyState compact title="暂无邮箱配置" description="在招聘设置中添加邮箱账号后，可在这里按邮箱查看简历。" />;
  // The same mailboxes again as options of a select; both ways of choosing set `chosenId`.
  const choices = mailboxes.map(entry => ({ value: entry.id, label: `${entry.name} · ${entry.emailAddress}` }));
  return (
    <ModulePage
      title="邮箱简历"
      description="同步 BOSS 直聘邮件，整理后加入正式简历列表"
      actions={
        <Button
          variant="outlined"
          startIcon={sync.busy ? <Spinner placement="inline" aria-hidden /> : <RefreshIcon />}
          disabled={!canManage || sync.busy || !mailbox}
          onClick={() => sync.run()}
        >
          同步邮箱
        </Button>
      }
    >
      <SidePanelLayout
        heading="邮箱账号"
        loading={loading}
        entries={mailbox ? entries : none}
        select={
          <ChoiceFilter
            label="邮箱账号"
            value={mailbox?.id ?? ''}
            options={mailbox ? choices : [{ value: '', label: '选择邮箱账号' }]}
            onChange={setChosenId}
          />
        }
      >
        <RecordBody record={record}>{() => <MailList mailbox={mailbox} canManage={canManage} />}</RecordBody>
      </SidePanelLayout>
    </ModulePage>
  );
}

function MailList({ mailbox, canManage }: RecruitmentPageProps & { mailbox?: HrEmailResumeMailbox }) {
  const [reviewStatus, setReviewStatus] = useState<HrReviewStatus>('pending');
  // Holds the record itself, so the open preview doesn't depend on the mail still being in the
  // list, for instance after a refresh.
  const [previewed, setPreviewed] = useState<HrRecruitmentEmailResume>();
  // Mailbox and review status are owned outside the ledger and passed in on each render; only the
  // keyword is changed through `ledger.filter`.
  const ledger = useLedger(
    dataName,
    async query => {
      // Without a mailbox no request is sent. `extra` is then missing as well, and each tab shows
      // 0.
      if (!query.mailboxId) return { items: [], total: 0 };
      // The counts per review status come with the page of mails and travel on as `extra`, from
      // which the tabs take their numbers.
      const { items, total, counts } = await enterpriseApi.listHrRecruitmentEmailResumes(query);
      return { items, total, extra: counts };
    },
    { mailboxId: mailbox?.id ?? '', reviewStatus, keyword: '' },
    { failureText: '邮箱简历加载失败' },
  );
  const commandsOf = useMailCommands(canManage, setPreviewed);
  return (
    <>
      <Box sx={{ ...inRow, justifyContent: 'space-between' }}>
        <PersonnelTabs aria-label="处理状态" value={reviewStatus} onChange={(_, status) => setReviewStatus(status)}>
          {reviewStatuses.options.map(({ value, label }) => (
            <Tab key={value} value={value} label={`${label} ${ledger.extra?.[value as HrReviewStatus] ?? 0}`} />
          ))}
        </PersonnelTabs>
        <SearchField
          apply="typing"
          waitMs={300}
          placeholder="搜索姓名、电话、邮箱或岗位"
          value={ledger.filters.keyword}
          onSearch={keyword => ledger.filter({ keyword })}
        />
      </Box>
      <LedgerBody
        ledger={ledger}
        pager="always"
        pagerLook={{ fixedSize: true }}
        empty={{
          title: `暂无${reviewStatuses.label(reviewStatus)}简历`,
          description: mailbox ? `${mailbox.name}中暂时没有匹配记录` : '请先在招聘设置中添加邮箱账号',
        }}
      >
        {mails => (
          <Box sx={{ ...stack, mb: 1.5 }}>
            {mails.map(mail => (
              <MailCard key={mail.id} mail={mail} commands={commandsOf(mail)} />
            ))}
          </Box>
        )}
      </LedgerBody>
      {previewed && <ResumePreviewDialog file={mailResume(previewed)} onClose={() => setPreviewed(undefined)} />}
    </>
  );
}

/**
 * Sets up the saves once for the whole list and returns a function that builds the commands of one
 * mail. The hooks can't move into that function, as it is called in a loop over the mails. Their
 * state is therefore shared: while one mail is being reparsed, the command is disabled on all
 * cards.
 */
function useMailCommands(canManage: boolean, preview: (mail: HrRecruitmentEmailResume) => void) {
  const download = useResumeDownload();
  const reparse = useSave(dataName, (id: string) => enterpriseApi.reparseHrRecruitmentEmailResume(id), {
    success: '简历重新解析完成',
    failure: '简历重新解析失败',
  });
  const ignore = useSave(dataName, (id: string) => enterpriseApi.rejectHrRecruitmentEmailResume(id), {
    success: '邮箱简历已忽略',
    failure: '处理邮箱简历失败',
  });
  // The reply decides the message: with `duplicate` set, an existing candidate was updated instead
  // of a new one being added.
  const accept = useSave(dataName, (id: string, call) => enterpriseApi.acceptHrRecruitmentEmailResume(id, call.requestKey), {
    success: ({ duplicate }) =>
      duplicate ? '已有候选人的简历资料已更新，请在简历列表中继续处理' : '简历已添加至简历列表，请在简历列表中继续处理',
    failure: '添加至简历列表失败',
  });

  return (mail: HrRecruitmentEmailResume): Command[] => {
    const { id, candidateName } = mail;
    const name = candidateName || '该候选人';
    // Once a mail is no longer pending, only preview and download remain visible.
    const hidden = mail.reviewStatus !== 'pending';
    // Accepting needs a recognised name, so a mail without one has to be reparsed first. The hint
    // covers just this case and doesn't mention missing rights.
    return [
      { label: '预览简历', onClick: () => preview(mail) },
      { label: '下载', onClick: () => download.run(mailResume(mail)) },
      { label: '重新解析', hidden, disabled: !canManage || reparse.busy, onClick: () => reparse.run(id) },
      {
        label: '忽略',
        hidden,
        disabled: !canManage,
        ask: { title: '确认忽略邮箱简历', message: `确认忽略“${name}”的邮箱简历吗？忽略后可在“已忽略”中查看。`, confirmText: '确认忽略' },
        onClick: () => ignore.run(id),
      },
      {
        label: '添加至简历列表',
        hidden,
        disabled: !canManage || !candidateName,
        hint: candidateName ? undefined : '请先重新解析并识别候选人姓名',
        ask: {
          title: '添加至简历列表',
          message: `确认将“${name}”添加至正式简历列表吗？本次不会关联岗位，后续请在简历列表中完成筛选和岗位关联。`,
          confirmText: '确认添加',
        },
        onClick: () => accept.run(id),
      },
    ];
  };
}

/**
 * The fallbacks use `||`, so that empty strings fall through as well. The line below the name
 * shows the recognised position, else the mail's subject, else a fixed text; the address falls
 * back from the candidate's to the sender's, and the time from receipt to creation of the record.
 */
function MailCard({ mail, commands }: { mail: HrRecruitmentEmailResume; commands: Command[] }) {
  const name = mail.candidateName || '待识别候选人';
  return (
    <RecordCard name={name}>
      <Box sx={{ display: 'flex', gap: 1.25 }}>
        <MemberAvatar name={mail.candidateName || '简'} size={36} />
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Box sx={inRow}>
            <CardTitle>{name}</CardTitle>
            <ParseStatusChip status={mail.parseStatus} />
            <ToneChip label={mail.candidateYears} />
          </Box>
          <Fact>{mail.appliedPosition || mail.subject || '未识别应聘岗位'}</Fact>
        </Box>
        <Fact>{formatBeijingMinute(mail.receivedAt || mail.createdAt)}</Fact>
      </Box>
      <Box sx={{ ...inRow, rowGap: 0, columnGap: 2 }}>
        <Fact>{`电话：${mail.candidatePhone || '—'}`}</Fact>
        <Fact>{`邮箱：${mail.candidateEmail || mail.fromAddress || '—'}`}</Fact>
        <Fact>{`附件：${mail.attachmentName}`}</Fact>
        {mail.selectedJobName && <Fact>{`关联岗位：${mail.selectedJobName}`}</Fact>}
      </Box>
      {mail.candidateSkills && (
        <Typography variant="caption" sx={clampLines(2)}>
          {mail.candidateSkills}
        </Typography>
      )}
      {mail.parseError && (
        <Typography variant="caption" color="error">
          {mail.parseError}
        </Typography>
      )}
      <CardCommands commands={commands} />
    </RecordCard>
  );
}
