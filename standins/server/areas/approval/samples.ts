/*
 * Fills in a template's published form with plausible values and submits it like a real request.
 * `submitSample` gathers the team's colleagues, leave types and files into one context, from which
 * `sampleValue` picks a value by control type. Leave, overtime and other business controls go to
 * `businessValue`, because balances are booked from its result. The operator page and the seeded
 * requests both come through here.
 */
import { randomUUID } from 'node:crypto';
import { createCanvas } from '@napi-rs/canvas';
import type { ApprovalTemplateField, HrLeaveType } from '../../../../common/api/approval';
import { chosenLeaveTypeIds, optionsOf, timeSettingsOf } from '../../../../common/approval';
import { beijingDay } from '../../beijingDay';
import type { Employee } from '../../company';
import type { ServerKit } from '../../kit';
import { makeDocx, storeFile } from '../../storage';
import { approvalDesk } from './desk';
import type { StoredInstance } from './instance';
import { leaveBooks } from './leave/books';
import type { BusinessValue } from './leave/requests';
import { approvalTemplates } from './templates';

/** The values that differ between sample requests; all others are generated from their control's type. */
interface Sample {
  templateId: string;
  employee: Employee;
  reason: string;
  /** The value of amount and number controls. */
  amount: number;
  /**
   * Taken in the unit of each control without conversion: 2 means two hours in one form and two
   * days in another.
   */
  duration: number;
  /** Used if the control allows it; otherwise the first allowed type. */
  leaveTypeId?: string;
  /** The option of a single choice; by default its first. */
  option?: string;
  /**
   * Files are made only if the form also has an attachment control.
   */
  withFiles?: boolean;
  /**
   * The time of submission, by default now; the seeded requests pass times in the past.
   */
  at?: string;
}

/** Fills in the published form of a template and submits it. */
export function submitSample(kit: ServerKit, sample: Sample): StoredInstance {
  const { templateId, employee, at = new Date().toISOString() } = sample;
  const team = { id: employee.teamId };
  const books = leaveBooks(kit);
  // Compares objects, not ids, so the applicant is left out only if `employee` is the same object
  // that `staffOf` lists.
  const colleagues = books.staffOf(team).filter(other => other !== employee);
  const fields = approvalTemplates(kit).find(team, templateId).published?.form.fields ?? [];
  const attachments = sample.withFiles && fields.some(field => field.type === 'attachment') ? sampleFiles(kit, sample) : [];
  const context = { ...sample, day: beijingDay(at), colleagues, attachments, leaveTypes: books.listTypes(team) };
  const formValues = Object.fromEntries(fields.map(field => [field.key, sampleValue(field, context)]));
  // All colleagues are offered as chosen approvers; a node that leaves the choice to the applicant
  // takes the first ones up to its maximum.
  return approvalDesk(kit).submit({ templateId, employee, formValues, attachments, at, chosenIds: colleagues.map(other => other.id) });
}

type Context = Sample & { day: string; colleagues: Employee[]; attachments: { fileName: string }[]; leaveTypes: HrLeaveType[] };

function sampleValue(field: ApprovalTemplateField, context: Context): unknown {
  const { reason, amount, duration, day } = context;
  // Business controls must be handled first, as the table below has no entry for them.
  if (field.type.startsWith('business_')) return businessValue(field, context);
  // The whole table is built for each field and one entry is read from it; a type that is not
  // listed gives undefined.
  const values: Record<string, unknown> = {
    text: reason.slice(0, 20),
    textarea: reason,
    number: amount,
    amount,
    formula: amount,
    duration,
    single_select: optionsOf(field).find(option => option === context.option) ?? optionsOf(field)[0],
    multi_select: optionsOf(field).slice(0, 2),
    date: day,
    date_range: `${day} 至 ${day}`,
    member: context.colleagues.slice(0, 1).map(({ id, realName }) => ({ id, name: realName })),
    department: { name: '门店管理部' },
    location: { address: '杭州市西湖区龙井路 88 号' },
    attachment: context.attachments.map(file => ({ name: file.fileName })),
    detail: [{ name: '手提纸袋 × 500' }, { name: '试饮杯 × 2000' }],
  };
  return values[field.type];
}

function businessValue(field: ApprovalTemplateField, { duration, day, leaveTypes, leaveTypeId }: Context): BusinessValue {
  const label = `${day} 起，共 ${duration} ${timeSettingsOf(field).unit === 'hour' ? '小时' : '天'}`;
  // Other business controls need only the duration. Leave also needs its type, for the balance,
  // and its first day, without which an approved leave is not counted among the approved ones.
  if (field.type !== 'business_leave') return { label, duration };
  const allowed = leaveTypes.filter(type => chosenLeaveTypeIds(field, leaveTypes).includes(type.id));
  // The wanted type is used only if this control offers it. The seeded requests pass an id such as
  // `leave-差旅费` for an expense, which does no harm because only leave controls read it.
  const type = allowed.find(entry => entry.id === leaveTypeId) ?? allowed[0];
  return { label: `${type?.typeName}，${label}`, duration, leaveTypeId: type?.id, startDate: day };
}

function sampleFiles(kit: ServerKit, { reason, amount, employee }: Sample): StoredInstance['attachments'] {
  const canvas = createCanvas(640, 360);
  const paper = canvas.getContext('2d');
  paper.fillStyle = '#fffaf0';
  paper.fillRect(0, 0, 640, 360);
  paper.fillStyle = '#7a3b12';
  paper.font = '28px "Noto Sans CJK SC", sans-serif';
  // The three baselines lie at 110, 180 and 250 on a canvas 360 high.
  for (const [index, line] of ['收据（示例）', `金额：¥${amount}`, `经手人：${employee.realName}`].entries())
    paper.fillText(line, 60, 110 + index * 70);
  // The receipt shows the amount and the applicant, and the document receives the reason split
  // into its lines.
  const files = [storeFile(kit, '收据.png', canvas.toBuffer('image/png')), storeFile(kit, '情况说明.docx', makeDocx(reason.split('\n')))];
  // The new id is what a download asks for, and the url is where the stored file is then read.
  return files.map(({ name, size, type, url }) => ({ id: randomUUID(), fileName: name, fileSize: size, mimeType: type, url }));
}
