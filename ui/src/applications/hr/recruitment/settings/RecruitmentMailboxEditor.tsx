/*
 * Draws a drawer form that creates a mailbox, or changes the one passed as `mailbox`. The form
 * store of `FormDialog` holds the values; the two field groups below it read and write that store,
 * and both saving and testing take their values from it. A connection test therefore works on
 * unsaved input, and its result is kept outside the form because it is not something to save.
 */
import { useState } from 'react';
import type { HrMailboxFields, HrMailboxTest, HrRecruitmentMailbox } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import {
  Box,
  Button,
  type Column,
  DataTable,
  FormControlLabel,
  FormDialog,
  type FormStore,
  findInList,
  NumberField,
  Radio,
  RadioGroup,
  Spinner,
  TextField,
  Typography,
  useSave,
} from '../../../../kit';
import { EditorSection, inRow, twoColumns } from '../pieces';
import { MailboxTestResult } from './MailboxTestResult';

/**
 * Every input needs a value to show, hence `Required`. The `id` is there for a stored mailbox, and
 * goes to the server with the draft when the connection is tested.
 */
type MailboxForm = Required<HrMailboxFields> & { id?: string };

/**
 * The ports and the encryption belong together: 465 and 993 are the usual ports for SMTP and IMAP
 * over SSL, and the reference table below names the same two.
 */
const blankMailbox: MailboxForm = {
  name: '',
  emailAddress: '',
  credential: '',
  description: '',
  smtpHost: '',
  smtpPort: 465,
  imapHost: '',
  imapPort: 993,
  encryptionType: 'ssl',
};

/**
 * Pairs of stored value and label. `as const` keeps the values literal, so that `form.set({
 * encryptionType })` gets one of three known words and not just a string.
 */
const encryptions = [
  ['none', '无加密'],
  ['ssl', 'SSL'],
  ['tls', 'TLS'],
] as const;

/**
 * The shown name doubles as the row's `id`. The domain is what follows the `smtp.` and `imap.`
 * prefixes, so `163.com` is shown as `smtp.163.com` and `imap.163.com`.
 */
const providers = [
  ['QQ 邮箱', 'qq.com'],
  ['腾讯企业邮箱', 'exmail.qq.com'],
  ['网易 163 邮箱', '163.com'],
  ['网易企业邮箱', 'qiye.163.com'],
  ['阿里企业邮箱', 'qiye.aliyun.com'],
].map(([id, domain]) => ({ id, domain }));

/**
 * Ports and host prefixes are the same for every row. A provider that differs in either needs a
 * further field in `providers`.
 */
const providerColumns: Column<(typeof providers)[number]>[] = [
  { title: '邮箱服务商', dataIndex: 'id' },
  { title: 'SMTP Host', cell: ({ domain }) => `smtp.${domain}` },
  { title: 'SMTP Port', cell: () => '465' },
  { title: 'IMAP Host', cell: ({ domain }) => `imap.${domain}` },
  { title: 'IMAP Port', cell: () => '993' },
];

/**
 * Later spreads win: the blanks fill in what the mailbox lacks, and the authorisation code is
 * emptied last, whatever the mailbox holds. Without a mailbox this gives the blank form.
 */
const toForm = (mailbox?: HrRecruitmentMailbox): MailboxForm => ({ ...blankMailbox, ...mailbox, credential: '' });
/**
 * Reads the whole list and picks one entry from it, wrapping the answer in `items`, the shape that
 * `findInList` is given.
 */
const readMailbox = (id: string) => findInList(id, async () => ({ items: (await enterpriseApi.listHrRecruitmentMailboxes()).mailboxes }));

/** The server validates the fields. For an existing mailbox, a blank authorisation code keeps the stored one. */
export function RecruitmentMailboxEditor({ mailbox, onClose }: { mailbox?: HrRecruitmentMailbox; onClose(): void }) {
  const [result, setResult] = useState<HrMailboxTest>();
  // Unlike `save`, the test names no list, since it changes no stored mailbox.
  const test = useSave(
    [],
    async (form: MailboxForm) => {
      // The old result goes first, so that it cannot be taken for the answer to the new test. If
      // the request fails, the next line sets nothing and the result stays empty.
      setResult(undefined);
      setResult(await enterpriseApi.testHrRecruitmentMailboxDraft(form));
    },
    { failure: '测试失败' },
  );
  // Without a mailbox the first argument is undefined and there is nothing to update. The request
  // key goes along with a creation; an update is addressed by the stored mailbox's id instead.
  const save = useSave(
    'hr-mailboxes',
    (form: MailboxForm, call) =>
      call.store(
        mailbox && { mailbox },
        key => enterpriseApi.createHrRecruitmentMailbox(form, key),
        stored => enterpriseApi.updateHrRecruitmentMailbox(stored.mailbox.id, form),
      ),
    { success: mailbox ? '邮箱配置已更新' : '邮箱配置已添加', failure: '保存失败' },
  );
  // The copy read again goes through `toForm`, like the starting values, so both have the same
  // shape and an empty authorisation code.
  return (
    <FormDialog<MailboxForm>
      as="drawer"
      width={920}
      title={mailbox ? '编辑邮箱账号' : '添加邮箱账号'}
      subtitle="用于招聘邮件的发送与接收"
      closeLabel="关闭"
      start={toForm(mailbox)}
      stored={mailbox && { read: () => readMailbox(mailbox.id).then(toForm) }}
      waiting={test.busy}
      askBeforeDiscard={{ title: '放弃邮箱配置更改', message: '邮箱配置尚未保存，确定关闭吗？', confirmText: '放弃更改' }}
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => (
        <>
          <AccountFields form={form} isNew={!mailbox} />
          <EditorSection title="收发服务器">
            <ServerFields form={form} />
            <Box sx={inRow}>
              <Button
                variant="outlined"
                startIcon={test.busy && <Spinner placement="inline" aria-hidden />}
                disabled={test.busy}
                onClick={() => test.run(form.values)}
              >
                测试连通性
              </Button>
              <MailboxTestResult result={result} />
            </Box>
          </EditorSection>
          <EditorSection title="常用邮箱配置参考">
            <DataTable
              label="常用邮箱配置参考"
              rows={providers}
              columns={providerColumns}
              scroll={{ x: 680 }}
              empty={{ title: '暂无参考配置' }}
            />
          </EditorSection>
        </>
      )}
    </FormDialog>
  );
}

/**
 * `new-password` asks the browser not to fill in a saved login password. In an existing mailbox
 * such a value would replace the stored code, as only a blank field keeps it.
 */
function AccountFields({ form, isNew }: { form: FormStore<MailboxForm>; isNew: boolean }) {
  return (
    <EditorSection title="基本信息">
      <Box sx={twoColumns}>
        <TextField {...form.field('name')} label="配置名称" required placeholder="例如：HR 招聘邮箱" />
        <TextField {...form.field('emailAddress')} label="邮箱账号" required placeholder="hr@example.com" />
        <TextField
          {...form.field('credential')}
          label={isNew ? '授权码' : '授权码（留空则不修改）'}
          required={isNew}
          type="password"
          autoComplete="new-password"
          helperText="授权码不同于登录密码，需要在邮箱设置中开启"
        />
        <TextField
          {...form.field('description')}
          label="描述"
          placeholder="对邮箱用途的简要说明"
          multiline
          minRows={3}
          sx={{ gridColumn: '1 / -1' }}
        />
      </Box>
    </EditorSection>
  );
}

function ServerFields({ form }: { form: FormStore<MailboxForm> }) {
  // The form holds a number, so an empty port is kept as 0 and shown as null. Clearing 465 calls
  // back without a number, stores 0, and `0 || null` leaves the field empty.
  const port = (key: 'smtpPort' | 'imapPort', label: string) => (
    <NumberField
      label={label}
      required
      maxDecimals={0}
      value={form.values[key] || null}
      onChange={port => form.set({ [key]: port ?? 0 })}
    />
  );
  // Each option writes its own value from the list rather than the event's plain string. The
  // group's `value` just decides which option is marked.
  return (
    <>
      <Box sx={twoColumns}>
        <TextField {...form.field('smtpHost')} label="SMTP Host" required placeholder="smtp.example.com" />
        {port('smtpPort', 'SMTP Port')}
        <TextField {...form.field('imapHost')} label="IMAP Host" required placeholder="imap.example.com" />
        {port('imapPort', 'IMAP Port')}
      </Box>
      <RadioGroup row aria-label="加密类型" value={form.values.encryptionType} sx={{ alignItems: 'center' }}>
        <Typography sx={{ mr: 2 }}>加密类型</Typography>
        {encryptions.map(([encryptionType, label]) => (
          <FormControlLabel
            key={encryptionType}
            value={encryptionType}
            label={label}
            control={<Radio size="small" />}
            onChange={() => form.set({ encryptionType })}
          />
        ))}
      </RadioGroup>
    </>
  );
}
