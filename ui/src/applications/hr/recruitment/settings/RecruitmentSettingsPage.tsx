/*
 * Shows the recruitment mailboxes and the offer templates on two tabs, each from its own ledger.
 * The page owns the tab and one editor state; a list hands an item up through `onEdit`, and the
 * tab then decides which editor opens. Deleting happens in the lists, under the same name as the
 * ledger concerned. Without `canManage` there is no adding, testing, editing or deleting, but
 * templates can still be previewed.
 */
import { useState } from 'react';
import type { HrMailboxTest, HrOfferTemplate, HrRecruitmentMailbox } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import {
  AddIcon,
  Box,
  Button,
  type Command,
  cleanHtml,
  type Ledger,
  LedgerBody,
  ModulePage,
  OverlayFrame,
  outsideLink,
  PersonnelTabs,
  Tab,
  Typography,
  useLedger,
  useSave,
} from '../../../../kit';
import { MailIcon } from '../icons';
import { plainTextOf } from '../offerTemplates';
import { CardCommands, CardTitle, clampLines, Fact, inRow, RecordCard, type RecruitmentPageProps, stack } from '../pieces';
import { MailboxTestResult } from './MailboxTestResult';
import { OfferTemplateEditor } from './OfferTemplateEditor';
import { RecruitmentMailboxEditor } from './RecruitmentMailboxEditor';

/**
 * `local` answers true whatever it is asked, which fits the two loaders: they pass neither a page
 * nor a filter to the server.
 */
const wholeList = { local: () => true, pageSize: 12, failureText: '加载招聘设置失败' };

export function RecruitmentSettingsPage({ canManage }: RecruitmentPageProps) {
  const [tab, setTab] = useState<'mailboxes' | 'templates'>('mailboxes');
  // Undefined means closed, an empty object opens a blank editor, and an object with an item opens
  // that item. The "add" button can thus set `{}` on either tab.
  const [editor, setEditor] = useState<{ mailbox?: HrRecruitmentMailbox; template?: HrOfferTemplate }>();
  // Both ledgers live in the page and not in the lists. The template list is unmounted on a tab
  // change and then loses its own state, such as an open preview, but not its ledger.
  const mailboxes = useLedger(
    'hr-mailboxes',
    async () => ({ items: (await enterpriseApi.listHrRecruitmentMailboxes()).mailboxes }),
    {},
    wholeList,
  );
  const templates = useLedger(
    'hr-offer-templates',
    async () => ({ items: (await enterpriseApi.listHrOfferTemplates()).templates }),
    {},
    wholeList,
  );
  const close = () => setEditor(undefined);
  const showsMailboxes = tab === 'mailboxes';
  return (
    <ModulePage
      data-recruitment-settings=""
      title="招聘设置"
      description="配置当前团队用于招聘沟通的邮箱和 Offer 模板"
      actions={
        canManage && (
          <Button variant="contained" startIcon={<AddIcon />} onClick={() => setEditor({})}>
            {showsMailboxes ? '添加邮箱' : '新建模板'}
          </Button>
        )
      }
      tabs={
        <PersonnelTabs aria-label="招聘设置" value={tab} onChange={(_, next) => setTab(next)}>
          <Tab value="mailboxes" label="邮箱配置" />
          <Tab value="templates" label="模板配置" />
        </PersonnelTabs>
      }
    >
      {/* Hidden, not unmounted, so that test results survive a tab change. */}
      <div hidden={!showsMailboxes}>
        <MailboxList ledger={mailboxes} canManage={canManage} onEdit={mailbox => setEditor({ mailbox })} />
      </div>
      {!showsMailboxes && <TemplateList ledger={templates} canManage={canManage} onEdit={template => setEditor({ template })} />}
      {editor &&
        (showsMailboxes ? (
          <RecruitmentMailboxEditor mailbox={editor.mailbox} onClose={close} />
        ) : (
          <OfferTemplateEditor template={editor.template} onClose={close} />
        ))}
    </ModulePage>
  );
}

/**
 * Ties the ledger's item type to `onEdit`, so that a list cannot hand the wrong kind of item to
 * the editor.
 */
type ListProps<Item> = RecruitmentPageProps & { ledger: Ledger<Item>; onEdit(item: Item): void };

/**
 * Both lists delete through this, so the question has the same button everywhere. The caller words
 * the consequence, as that differs between mailboxes and templates.
 */
const deleteCommand = (title: string, message: string, onClick: Command['onClick']): Command => ({
  label: '删除',
  danger: true,
  ask: { title, message, confirmText: '确认删除' },
  onClick,
});

function MailboxList({ ledger, canManage, onEdit }: ListProps<HrRecruitmentMailbox>) {
  // Test results by mailbox id. A missing or undefined entry means that the mailbox has not been
  // tested, that its test is still running, or that the request failed.
  const [results, setResults] = useState<Record<string, HrMailboxTest | undefined>>({});
  // Sends the mailbox as listed to the same draft test that the editor uses for unsaved values.
  const test = useSave(
    [],
    async (mailbox: HrRecruitmentMailbox) => {
      // Builds on the latest state, because the second call comes after an `await`, when `results`
      // from this render may be out of date. With a result for `a`, testing `b` first gives `{ a:
      // result, b: undefined }` and then fills in `b`.
      const show = (result?: HrMailboxTest) => setResults(known => ({ ...known, [mailbox.id]: result }));
      // Takes away the previous result, so that a running or failed test does not stand beside an
      // old answer.
      show(undefined);
      show(await enterpriseApi.testHrRecruitmentMailboxDraft(mailbox));
    },
    { failure: '连接测试失败', idOf: mailbox => mailbox.id },
  );
  const remove = useSave('hr-mailboxes', (id: string) => enterpriseApi.deleteHrRecruitmentMailbox(id), {
    success: '邮箱配置已删除',
    failure: '删除失败',
  });

  const cardOf = (mailbox: HrRecruitmentMailbox) => {
    const { id, name, emailAddress, smtpHost, smtpPort, imapHost, imapPort } = mailbox;
    // The label changes just on the card whose id is being tested, while `test.busy` disables the
    // test command on every card until the test is over.
    const commands: Command[] = [
      { label: test.busyIds.has(id) ? '测试中…' : '测试连接', disabled: test.busy, onClick: () => test.run(mailbox) },
      { label: '编辑', onClick: () => onEdit(mailbox) },
      deleteCommand('删除邮箱配置', `确认删除邮箱“${name}”吗？删除后将无法用于招聘邮件。`, () => remove.run(id)),
    ];
    return (
      <RecordCard key={id} name={name}>
        <Box sx={{ ...inRow, gap: 1.5 }}>
          <MailIcon color="action" />
          <Box sx={{ flex: 1, minWidth: 0 }}>
            <CardTitle>{name}</CardTitle>
            <Fact>{`${emailAddress} · SMTP ${smtpHost}:${smtpPort} · IMAP ${imapHost}:${imapPort}`}</Fact>
            <MailboxTestResult result={results[id]} />
          </Box>
          {canManage && <CardCommands commands={commands} />}
        </Box>
      </RecordCard>
    );
  };
  return (
    <LedgerBody
      ledger={ledger}
      pagerLook={{ fixedSize: true }}
      empty={{ title: '尚未配置邮箱', description: '添加招聘邮箱后，可用于 Offer 邮件的发送与接收' }}
    >
      {mailboxes => <Box sx={{ ...stack, mb: 1.5 }}>{mailboxes.map(cardOf)}</Box>}
    </LedgerBody>
  );
}

/**
 * One, two or three columns by window width. A full page of 12 cards fills 12, 6 or 4 rows without
 * a gap. `minmax(0, 1fr)` lets a column become narrower than its content, so a long word cannot
 * widen the grid.
 */
const templateGrid = {
  ...stack,
  mb: 1.5,
  gridTemplateColumns: { xs: 'minmax(0, 1fr)', md: 'repeat(2, minmax(0, 1fr))', xl: 'repeat(3, minmax(0, 1fr))' },
};

function TemplateList({ ledger, canManage, onEdit }: ListProps<HrOfferTemplate>) {
  // Holds the template itself and not its id, so the preview needs no further request.
  const [previewed, setPreviewed] = useState<HrOfferTemplate>();
  const remove = useSave('hr-offer-templates', (id: string) => enterpriseApi.deleteHrOfferTemplate(id), {
    success: 'Offer 模板已删除',
    failure: '删除失败',
  });

  const cardOf = (template: HrOfferTemplate) => {
    const { id, title, contentHtml } = template;
    // Kept apart from the preview command, which is offered without `canManage` too.
    const changes: Command[] = [
      { label: '编辑', onClick: () => onEdit(template) },
      deleteCommand('删除 Offer 模板', `确认删除模板“${title}”吗？删除后将无法恢复。`, () => remove.run(id)),
    ];
    // `3lh` is the height of three lines. A shorter text takes up the same room as a clamped one,
    // so the commands line up across a row.
    return (
      <RecordCard key={id} name={title}>
        <CardTitle>{title}</CardTitle>
        <Typography variant="caption" color="textSecondary" sx={{ ...clampLines(3), height: '3lh' }}>
          {plainTextOf(contentHtml)}
        </Typography>
        <CardCommands commands={[{ label: '预览', onClick: () => setPreviewed(template) }, ...(canManage ? changes : [])]} />
      </RecordCard>
    );
  };
  return (
    <>
      <LedgerBody
        ledger={ledger}
        pagerLook={{ fixedSize: true }}
        empty={{ title: '尚未配置模板', description: '新建 Offer 模板后，可在发送 Offer 时快速复用' }}
      >
        {templates => <Box sx={templateGrid}>{templates.map(cardOf)}</Box>}
      </LedgerBody>
      {previewed && <TemplatePreview template={previewed} onClose={() => setPreviewed(undefined)} />}
    </>
  );
}

function TemplatePreview({ template, onClose }: { template: HrOfferTemplate; onClose(): void }) {
  // A ref callback: React calls it with the element once that exists, and with null when it goes
  // away. The function is new on every render, so a new render draws the body again.
  const draw = (body: HTMLElement | null) => {
    if (!body) return;
    // `innerHTML` parses whatever it is given, event handler attributes included, so the stored
    // HTML must pass through `cleanHtml` first. The links can be changed only after this line,
    // when they exist as elements. Where `outsideLink` has no answer for an address, the link
    // still gets a new tab.
    body.innerHTML = cleanHtml(template.contentHtml);
    // A link must open outside, not replace the application.
    for (const link of body.querySelectorAll('a')) Object.assign(link, outsideLink(link.href) ?? { target: '_blank' });
  };
  return (
    <OverlayFrame
      title={template.title}
      closeLabel="关闭模板预览"
      footer={
        <Button color="inherit" onClick={onClose}>
          关闭
        </Button>
      }
      onClose={onClose}
    >
      <Box ref={draw} sx={{ overflowWrap: 'anywhere', '& a': { color: 'primary.main' } }} />
    </OverlayFrame>
  );
}
