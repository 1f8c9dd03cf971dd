/*
 * Keeps the mails that would have been sent in a stored list and draws them on the operator page.
 * The returned function and the page share that one list, so a new mail shows up the next time the
 * section is drawn.
 */
import { html, type ServerKit } from '../../../kit';

export interface SentMail {
  from: string;
  to: string;
  subject: string;
  contentHtml: string;
  attachmentNames: string[];
  sentAt: string;
}

/**
 * The Swedish locale writes dates year first: 2030-01-02T01:30:00Z becomes 2030-01-02 09:30:00.
 */
const beijingTime = (moment: string) => new Date(moment).toLocaleString('sv-SE', { timeZone: 'Asia/Shanghai' });

/** This server sends no mail: the operator page shows what it would send. Returns the function that sends one. */
export function createOutbox({ records, operator }: ServerKit) {
  const mails = records.list<SentMail>('hr-outbox');
  const draw = (mail: SentMail) => html`<p><b>${mail.subject}</b><br>
<small>${mail.from} → ${mail.to} · 北京时间 ${beijingTime(mail.sentAt)}${mail.attachmentNames.map(name => ` · 附件：${name}`)}</small></p>
<iframe sandbox title="邮件正文" style="width:100%;height:220px;border:1px solid var(--line)" srcdoc="${mail.contentHtml}"></iframe>`;
  operator.section('招聘发件箱', () =>
    mails.length > 0 ? html`${mails.slice(0, 20).map(draw)}` : html`<p class="soft">还没有发出的邮件。</p>`,
  );

  return (mail: Omit<SentMail, 'sentAt'>) => {
    // New mails go to the front, which makes the first 20 on the page the latest 20.
    mails.unshift({ ...mail, sentAt: new Date().toISOString() });
    records.save();
  };
}
