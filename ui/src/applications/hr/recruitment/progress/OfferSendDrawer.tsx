/*
 * Lets the user write an offer mail to one candidate and send it with attachments. Mailboxes and
 * templates are read first, and the first of each supplies the defaults, with the template filled
 * from the candidate's progress row. What the user changes is kept apart from those defaults and
 * laid over them on each render. The result is trimmed, joined with the uploaded attachments and
 * sent, after which the caller's `onSent` runs.
 */
import { useState } from 'react';
import {
  type HrOfferTemplate,
  type HrRecruitmentMailbox,
  type HrRecruitmentOfferRequest,
  type HrRecruitmentProgress,
  isMailAddress,
} from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import {
  Box,
  ButtonBase,
  CheckIcon,
  DialogButtons,
  isEqual,
  OverlayFrame,
  RecordBody,
  RichTextField,
  Spinner,
  TextField,
  Typography,
  useRecord,
  useSave,
} from '../../../../kit';
import { ChoiceField } from '../ChoiceField';
import { fillOfferTemplate, plainTextOf } from '../offerTemplates';
import { choiceCard, clampLines, EditorSection, Fact, twoColumns } from '../pieces';
import { OfferAttachmentsSection, useOfferAttachments } from './OfferAttachments';

/**
 * Attachments are left out because their own hook holds them; they join the mail only in the
 * request.
 */
type Mail = Omit<HrRecruitmentOfferRequest, 'attachments'>;

/**
 * Both lists are requested at once, and if either request fails the whole read fails. The drawer
 * therefore never works with mailboxes but no answer about templates.
 */
async function readSettings() {
  const [{ mailboxes }, { templates }] = await Promise.all([
    enterpriseApi.listHrRecruitmentMailboxes(),
    enterpriseApi.listHrOfferTemplates(),
  ]);
  return { mailboxes, templates };
}

/** Writes and sends the offer mail. It isn't a `<form>`, so that Enter in a field never sends it. */
export function OfferSendDrawer({ progress, onSent, onClose }: { progress: HrRecruitmentProgress; onSent(): void; onClose(): void }) {
  const settings = useRecord('hr-offer-settings', 'all', readSettings, { failureText: '加载发送配置失败' });
  const { mailboxes = [], templates = [] } = settings.value ?? {};
  // Text typed before the templates have loaded would replace the template's text.
  const loading = !settings.value;
  // Returns the template's id together with the subject and body, so the three change as one.
  // Choosing another template therefore replaces text already typed in both fields. Without a
  // template they are all empty, which also blocks sending.
  const fromTemplate = (template?: HrOfferTemplate) =>
    template ? { templateId: template.id, ...fillOfferTemplate(template, progress) } : { templateId: '', subject: '', contentHtml: '' };
  // Holds only the fields the user has changed. The defaults can then arrive late without an
  // effect to copy them: a recipient corrected during loading stays, while the mailbox goes from
  // empty to the first one read.
  const [edits, setEdits] = useState<Partial<Mail>>({});
  const edit = (change: Partial<Mail>) => setEdits(before => ({ ...before, ...change }));
  // Computed anew on each render, from empty settings at first and from the loaded ones later.
  const start: Mail = {
    recipientEmail: progress.candidateEmail,
    mailboxId: mailboxes[0]?.id ?? '',
    ...fromTemplate(templates[0]),
  };
  // Edits must come last, or the defaults would overwrite what the user typed. An emptied field
  // stays empty, because its empty text is an edit too.
  const mail = { ...start, ...edits };

  const files = useOfferAttachments();
  // `onSent` is chained to the request, so it runs only after the send has succeeded.
  const send = useSave(
    'hr-candidates',
    (request: HrRecruitmentOfferRequest, call) => enterpriseApi.sendHrRecruitmentOffer(progress.id, request, call.requestKey).then(onSent),
    { success: 'Offer 邮件已发送', failure: 'Offer 邮件发送失败' },
  );
  // An upload in progress blocks sending too, since the mail would otherwise leave without the
  // files still on their way.
  const busy = send.busy || files.uploading;
  // Trimming happens here and not in `mail`, so that a space typed at the end of a field isn't
  // removed while the user is still writing.
  const request = { ...mail, recipientEmail: mail.recipientEmail.trim(), subject: mail.subject.trim(), attachments: files.attachments };
  // The body is judged by its plain text, because an editor's markup can be non-empty without
  // containing a word. A body with nothing but an image counts as empty as well.
  const isReady =
    isMailAddress(request.recipientEmail) && mail.mailboxId && mail.templateId && request.subject && plainTextOf(mail.contentHtml);

  const footer = (
    <DialogButtons
      startIcon={send.busy && <Spinner placement="inline" color="inherit" aria-hidden />}
      busy={busy}
      disabled={!isReady}
      onConfirm={() => send.run(request)}
    >
      发送 Offer
    </DialogButtons>
  );
  // Unsaved work is measured against the defaults, not by whether something was typed: changing
  // the subject and changing it back leaves nothing unsaved. Uploaded attachments count
  // separately, as they aren't part of `mail`.
  return (
    <OverlayFrame
      as="drawer"
      width={920}
      title="发送 Offer"
      subtitle="向候选人发送录用邮件与附件"
      closeLabel="关闭"
      busy={busy}
      unsaved={!isEqual(mail, start) || files.attachments.length > 0}
      footer={footer}
      onClose={onClose}
    >
      <Addresses name={progress.candidateName} mail={mail} mailboxes={mailboxes} busy={busy} loading={loading} onChange={edit} />
      <EditorSection title="选择模板">
        <RecordBody record={settings} minHeight={96}>
          {() => (
            <TemplateCards
              templates={templates}
              chosenId={mail.templateId}
              busy={busy}
              onChoose={template => edit(fromTemplate(template))}
            />
          )}
        </RecordBody>
      </EditorSection>
      <EditorSection title="邮件内容">
        <TextField
          label="邮件主题"
          required
          disabled={busy || loading}
          value={mail.subject}
          onChange={event => edit({ subject: event.target.value })}
        />
        <RichTextField
          label="邮件正文"
          placeholder="选择 Offer 模板后将自动填充邮件正文"
          disabled={busy || loading}
          value={mail.contentHtml}
          onChange={contentHtml => edit({ contentHtml })}
        />
      </EditorSection>
      <OfferAttachmentsSection files={files} busy={busy} />
    </OverlayFrame>
  );
}

function Addresses({
  name,
  mail,
  mailboxes,
  busy,
  loading,
  onChange,
}: {
  name: string;
  /**
   * The merged mail, with the recipient as typed, spaces included.
   */
  mail: Mail;
  mailboxes: HrRecruitmentMailbox[];
  busy: boolean;
  /**
   * Holds back only the mailbox choice, which depends on the settings. The recipient comes from
   * the candidate and can be edited at once.
   */
  loading: boolean;
  /**
   * Takes only the changed fields; the drawer merges them into its edits.
   */
  onChange(change: Partial<Mail>): void;
}) {
  const recipient = mail.recipientEmail.trim();
  // An empty address isn't marked as wrong and gets a prompt instead, though it does prevent
  // sending. For a valid address the helper text is a single space, so that the line under the
  // field stays in place.
  const isWrong = !!recipient && !isMailAddress(recipient);
  // Undefined while no mailbox is chosen, in which case the sender hint is left out.
  const sender = mailboxes.find(mailbox => mailbox.id === mail.mailboxId);
  return (
    <EditorSection title="发送信息">
      <Box sx={{ ...twoColumns, rowGap: 1 }}>
        <TextField label="候选人" value={name || '—'} slotProps={{ htmlInput: { readOnly: true } }} />
        <TextField
          label="收件邮箱"
          type="email"
          required
          disabled={busy}
          value={mail.recipientEmail}
          error={isWrong}
          helperText={isWrong ? '请输入正确的邮箱地址' : recipient ? ' ' : '请输入收件邮箱'}
          onChange={event => onChange({ recipientEmail: event.target.value })}
        />
        <ChoiceField
          label="发件邮箱"
          required
          disabled={busy || loading}
          value={mail.mailboxId}
          helperText={sender && `邮件将由 ${sender.emailAddress} 发出`}
          options={[
            { value: '', label: '请选择发件邮箱', disabled: true },
            ...mailboxes.map(mailbox => ({ value: mailbox.id, label: `${mailbox.name}（${mailbox.emailAddress}）` })),
          ]}
          onChange={mailboxId => onChange({ mailboxId })}
        />
      </Box>
    </EditorSection>
  );
}

function TemplateCards({
  templates,
  chosenId,
  busy,
  onChoose,
}: {
  templates: HrOfferTemplate[];
  chosenId: string;
  busy: boolean;
  onChoose(template: HrOfferTemplate): void;
}) {
  // Reached only with the settings loaded, because the drawer renders the cards inside the
  // record's body. An empty list therefore means that no templates exist, not that they are still
  // on their way.
  if (templates.length === 0) return <Fact>尚未配置 Offer 模板，请先前往招聘设置添加模板</Fact>;
  return (
    <Box
      role="listbox"
      aria-label="Offer 模板"
      data-offer-template-grid=""
      sx={{ ...twoColumns, alignItems: 'stretch', maxHeight: 280, overflowY: 'auto' }}
    >
      {templates.map(template => {
        // With no template chosen the id is empty and no card is marked.
        const selected = template.id === chosenId;
        return (
          <ButtonBase
            key={template.id}
            role="option"
            aria-selected={selected}
            disabled={busy}
            onClick={() => onChoose(template)}
            sx={{ ...choiceCard(selected), alignItems: 'flex-start', p: 1.5 }}
          >
            <Box component="span" sx={{ display: 'grid', flex: 1, minWidth: 0 }}>
              <Typography noWrap component="span" sx={{ fontWeight: 600 }}>
                {template.title}
              </Typography>
              <Typography variant="caption" color="textSecondary" sx={clampLines(3)}>
                {plainTextOf(template.contentHtml) || '暂无模板内容'}
              </Typography>
            </Box>
            {selected && <CheckIcon fontSize="small" color="primary" />}
          </ButtonBase>
        );
      })}
    </Box>
  );
}
