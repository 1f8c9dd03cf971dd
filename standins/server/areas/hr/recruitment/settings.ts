/*
 * Serves a team's recruitment mailboxes and offer templates. A handler first resolves the caller
 * through `reader` or `manager`, which gives the team whose records it may touch. On create and
 * update the body then goes through `checkedMailbox` or `checkedTemplate`, and only the fields
 * that these return reach the store. The draft test stores nothing and answers with a verdict on
 * each server's address.
 */
import {
  type HrMailboxFields,
  type HrMailboxTest,
  type HrOfferTemplate,
  type HrRecruitmentMailbox,
  isMailAddress,
  recruitmentTable,
} from '../../../../../common/api/hr';
import { Refusal, type ServerKit } from '../../../kit';
import type { RecruitmentStore } from './store';

/** Mailboxes and offer templates. This server connects to no mail server, so it does not keep authorisation codes at all. */
export function serveSettings(kit: ServerKit, { mailboxes, templates, reader, manager }: RecruitmentStore) {
  kit.serve(recruitmentTable, {
    listHrRecruitmentMailboxes: call => ({ mailboxes: mailboxes.all(reader(call).team) }),
    createHrRecruitmentMailbox(call) {
      const { team } = manager(call);
      const fields = checkedMailbox(call.body);
      // The code must be sent but is not part of `fields`, so it goes no further than this check.
      // It comes after `checkedMailbox`, so a body that lacks both name and code is refused for
      // its name.
      requireCode(call.body);
      return { mailbox: mailboxes.add(team, fields) };
    },
    // An update passes without an authorisation code, because `checkedMailbox` does not look at
    // `credential`.
    updateHrRecruitmentMailbox: call => ({ mailbox: mailboxes.change(manager(call).team, call.params.id, checkedMailbox(call.body)) }),
    deleteHrRecruitmentMailbox(call) {
      mailboxes.remove(manager(call).team, call.params.id);
      return {};
    },
    testHrRecruitmentMailboxDraft(call) {
      const { team } = manager(call);
      const { id, emailAddress = '', smtpHost, smtpPort, imapHost, imapPort } = call.body ?? {};
      if (!isMailAddress(emailAddress.trim())) throw new Refusal(400, '请输入正确的邮箱账号', 'INVALID_EMAIL');
      // A draft with an id stands for a mailbox that is already saved, so no code is demanded; a
      // new one must bring its code.
      if (id) mailboxes.find(team, id);
      else requireCode(call.body);
      // The two servers are judged separately, and a bad address is a `failed` result within a
      // normal answer, not a refusal.
      return { smtp: testOf(smtpHost, smtpPort), imap: testOf(imapHost, imapPort) };
    },

    listHrOfferTemplates: call => ({ templates: templates.all(reader(call).team) }),
    createHrOfferTemplate: call => ({ template: templates.add(manager(call).team, checkedTemplate(call.body)) }),
    updateHrOfferTemplate: call => ({ template: templates.change(manager(call).team, call.params.id, checkedTemplate(call.body)) }),
    deleteHrOfferTemplate(call) {
      templates.remove(manager(call).team, call.params.id);
      return {};
    },
  });
}

/**
 * The host needs at least one dot, so `mail.example` passes and `localhost` does not. Ports run
 * from 1 to 65535. The defaults make an undefined host or port fail the check instead of throwing.
 */
const isServer = (host = '', port = 0) => /^[\w-]+(\.[\w-]+)+$/.test(host.trim()) && Number.isInteger(port) && port > 0 && port < 65_536;

const testOf = (host: string, port: number): HrMailboxTest['smtp'] =>
  isServer(host, port)
    ? { status: 'success', message: '配置有效（开发服务器不连接真实邮箱）' }
    : { status: 'failed', message: '服务器地址或端口无效' };

function requireCode(body: HrMailboxFields) {
  if (!body.credential?.trim()) throw new Refusal(400, '请输入授权码', 'FIELD_REQUIRED');
}

/**
 * The first rule that fails decides the refusal. The result is put together field by field, so
 * `credential` and unknown fields of the body are left out. Host names are trimmed here because
 * `isServer` trims only its own copy.
 */
function checkedMailbox(body?: HrMailboxFields): Omit<HrRecruitmentMailbox, 'id'> {
  if (!body?.name?.trim()) throw new Refusal(400, '请输入配置名称', 'FIELD_REQUIRED');
  const { name, emailAddress = '', description = '', smtpHost, smtpPort, imapHost, imapPort, encryptionType } = body;
  if (!isMailAddress(emailAddress.trim())) throw new Refusal(400, '请输入正确的邮箱账号', 'INVALID_EMAIL');
  if (!isServer(smtpHost, smtpPort)) throw new Refusal(400, 'SMTP 服务器地址或端口无效', 'INVALID_SERVER');
  if (!isServer(imapHost, imapPort)) throw new Refusal(400, 'IMAP 服务器地址或端口无效', 'INVALID_SERVER');
  if (!['none', 'ssl', 'tls'].includes(encryptionType)) throw new Refusal(400, '请选择加密类型', 'FIELD_REQUIRED');
  const servers = { smtpHost: smtpHost.trim(), smtpPort, imapHost: imapHost.trim(), imapPort, encryptionType };
  return { name: name.trim(), emailAddress: emailAddress.trim(), description, ...servers };
}

/**
 * Content that is left out becomes an empty text, on update as well, so a caller who changes only
 * the title must send the content again.
 */
function checkedTemplate(body?: Omit<HrOfferTemplate, 'id'>): Omit<HrOfferTemplate, 'id'> {
  if (!body?.title?.trim()) throw new Refusal(400, '请填写模板名称', 'FIELD_REQUIRED');
  return { title: body.title.trim(), contentHtml: body.contentHtml ?? '' };
}
