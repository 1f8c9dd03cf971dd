// Pure operations on an archive. None changes its input.

import {
  cloneArchivePayload,
  type HrArchiveFile,
  type HrAttachmentCategory,
  type HrAttachmentOwnerType,
  type HrEmployeeArchiveAttachment,
  type HrLinkedAccount,
  hasArchiveValue,
  type HrEmployeeArchivePayload as Payload,
} from '../../../../../../common/api/hr';
import type { ArchiveListName } from './archiveFields';

/**
 * An entry may carry either key or both; archiveItemKey decides which one counts.
 */
type Keyed = { id?: string; clientKey?: string };

/** The attachments of one category and one owner. The archive itself has no owner id. */
export interface AttachmentGroup {
  ownerType: HrAttachmentOwnerType;
  category: HrAttachmentCategory;
  ownerId?: string;
}

export const archiveGroup = (category: HrAttachmentCategory): AttachmentGroup => ({ ownerType: 'archive', category });
export const certificateGroup = (ownerId: string): AttachmentGroup => ({
  ownerType: 'education',
  category: 'education_certificate',
  ownerId,
});
export const workEvidenceGroup = (ownerId: string): AttachmentGroup => ({ ownerType: 'work', category: 'work_evidence', ownerId });

/**
 * The id wins over the client key, and a blank one counts as missing. Attachments store this value
 * as their ownerId, so lookups must go through here; '' means the entry has no key.
 */
export const archiveItemKey = (item: Keyed): string => item.id?.trim() || item.clientKey?.trim() || '';

/**
 * Browsers offer randomUUID only in secure contexts, so elsewhere the key is made from the time
 * and a random part.
 */
const newArchiveClientKey = (kind: 'education' | 'work') =>
  `hr-${kind}-${crypto.randomUUID?.() ?? `${Date.now()}-${Math.random().toString(36).slice(2, 12)}`}`;

/**
 * Entries that already have a key are kept as they are, so calling this repeatedly never changes a
 * key that attachments refer to.
 */
export function ensureArchiveItemKeys(payload: Payload): Payload {
  const keyed = <Item extends Keyed>(items: Item[], kind: 'education' | 'work') =>
    items.map(item => (archiveItemKey(item) ? item : { ...item, clientKey: newArchiveClientKey(kind) }));
  return { ...payload, educations: keyed(payload.educations, 'education'), workExperiences: keyed(payload.workExperiences, 'work') };
}

/** The form that the editor starts with. */
export function openArchivePayload(given?: Partial<Payload>): Payload {
  const payload = cloneArchivePayload(given);
  const { enterpriseName: _dropped, ...employment } = payload.employment;
  // Running the accounts through replaceLinkedAccounts removes blank and repeated ones and
  // corrects a primary that is not bound, before the user edits anything.
  return ensureArchiveItemKeys(replaceLinkedAccounts({ ...payload, employment, schemaVersion: 2 }, payload.linkedAccounts));
}

/** Leaving the resigned state drops the resignation fields. */
export function setEmploymentStatus(payload: Payload, employmentStatus: Payload['employment']['employmentStatus']): Payload {
  const { resignationDate: _date, resignationReason: _reason, finalPayrollDate: _payroll, ...working } = payload.employment;
  // Only 'resigned' keeps the full employment; any other status, also an undefined one, is set on
  // the copy without the three fields.
  return { ...payload, employment: { ...(employmentStatus === 'resigned' ? payload.employment : working), employmentStatus } };
}

/**
 * An attachment without an ownerType counts as the archive's own. For those the ownerId is
 * ignored, while an education or work file must match its owner exactly.
 */
const isIn = (group: AttachmentGroup, { category, ownerType = 'archive', ownerId = '' }: HrEmployeeArchiveAttachment) =>
  category === group.category && ownerType === group.ownerType && (ownerType === 'archive' || ownerId === group.ownerId);

export const listArchiveAttachments = (payload: Payload, group: AttachmentGroup) => payload.attachments.filter(file => isIn(group, file));

export function replaceArchiveAttachments(payload: Payload, group: AttachmentGroup, files: HrArchiveFile[]): Payload {
  // Files of the archive itself are stored with an empty owner id, even if the group carries one.
  const ownerId = group.ownerType === 'archive' ? '' : group.ownerId;
  // The group is spread after the file, so a file that comes from another group takes on the new
  // category and owner. Its position becomes its sortOrder, starting at 0.
  const filed = files.map((file, sortOrder) => ({ ...file, ...group, ownerId, sortOrder }));
  // Files of other groups keep their order and the new ones follow. An empty list therefore clears
  // the group.
  return { ...payload, attachments: [...payload.attachments.filter(file => !isIn(group, file)), ...filed] };
}

/**
 * Rewrites the whole group, so the sort order is numbered anew: with two files present, the added
 * one gets 2.
 */
export const appendArchiveAttachment = (payload: Payload, group: AttachmentGroup, file: HrArchiveFile): Payload =>
  replaceArchiveAttachments(payload, group, [...listArchiveAttachments(payload, group), file]);

/** Removing an education or a job also removes its attachments. */
export function removeArchiveListItem(payload: Payload, list: ArchiveListName, index: number): Payload {
  const ownerType = list === 'educations' ? 'education' : list === 'workExperiences' ? 'work' : undefined;
  // For other lists this is undefined, and for an entry without a key it is ''. The filter below
  // then keeps every attachment, instead of removing files whose ownerId happens to be empty.
  const key = ownerType && archiveItemKey((payload[list][index] ?? {}) as Keyed);
  return {
    ...payload,
    [list]: payload[list].toSpliced(index, 1),
    attachments: payload.attachments.filter(file => !(key && file.ownerType === ownerType && file.ownerId === key)),
  };
}

/**
 * Gives -1 for an unknown key, which the callers treat as nothing to do.
 */
const educationIndex = (payload: Payload, key: string) => payload.educations.findIndex(item => archiveItemKey(item) === key);

/** Adds an education that holds nothing but its number and the certificate. */
export function addEducationCertificate(payload: Payload, file: HrArchiveFile): { payload: Payload; educationKey: string } {
  // The key is made here and returned, so that a later reading can find the entry even if its
  // index has changed by then.
  const educationKey = newArchiveClientKey('education');
  const educations = [...payload.educations, { clientKey: educationKey, sequenceNo: String(payload.educations.length + 1) }];
  return { payload: replaceArchiveAttachments({ ...payload, educations }, certificateGroup(educationKey), [file]), educationKey };
}

export function removeEducation(payload: Payload, key: string): Payload {
  const index = educationIndex(payload, key);
  // The check matters because toSpliced(-1, 1) would remove the last education.
  return index < 0 ? payload : removeArchiveListItem(payload, 'educations', index);
}

/** Without a file, deletes the certificate, and also the education if only its sequence number is filled. */
export function replaceEducationCertificate(payload: Payload, key: string, file?: HrArchiveFile): Payload {
  const education = payload.educations[educationIndex(payload, key)];
  if (!education) return payload;
  // This must come before the replacement below, which would clear the file but leave an empty
  // education behind.
  if (!file && Object.keys(contentOf(education)).length === 0) return removeEducation(payload, key);
  // The group is replaced as a whole, so an education has at most this one certificate afterwards.
  return replaceArchiveAttachments(payload, certificateGroup(key), file ? [file] : []);
}

/**
 * An undefined record gives {}, so callers can pass optional groups directly.
 */
export const compactArchiveValues = <Values extends object>(record: Values | undefined): Partial<Values> =>
  Object.fromEntries(Object.entries(record ?? {}).filter(([, value]) => hasArchiveValue(value))) as Partial<Values>;

/** A list entry's filled fields, without its key and sequence number. */
export function contentOf(item: object): Record<string, unknown> {
  // An entry with only a client key and sequenceNo '2' gives {}, which callers read as nothing
  // filled in.
  const { id: _id, clientKey: _key, sequenceNo: _number, ...content } = compactArchiveValues(item as Record<string, unknown>);
  return content;
}

/** The primary account stays while it is linked and bound; otherwise the first bound account takes its place. */
export function replaceLinkedAccounts(payload: Payload, accounts: HrLinkedAccount[]): Payload {
  // Ids are compared without surrounding spaces and the first occurrence wins, so 'a', ' a ', 'b'
  // leaves the first and the last.
  const linkedAccounts = accounts.filter(
    ({ userId }, index) => userId.trim() && accounts.findIndex(other => other.userId.trim() === userId.trim()) === index,
  );
  // The old primary is taken out first, so that no stale id remains when none of the accounts is
  // bound.
  const { primaryLinkedAccountUserId: previous, ...rest } = payload;
  const bound = linkedAccounts.filter(account => account.miniProgramBound);
  const primary = bound.find(account => account.userId === previous) ?? bound[0];
  return { ...rest, linkedAccounts, ...(primary && { primaryLinkedAccountUserId: primary.userId }) };
}

export function setPrimaryLinkedAccount(payload: Payload, userId: string): Payload {
  // An account that is unknown or not bound returns the same payload, which keeps the rule that a
  // primary account is linked and bound.
  const account = payload.linkedAccounts.find(entry => entry.userId === userId.trim());
  return account?.miniProgramBound ? { ...payload, primaryLinkedAccountUserId: account.userId } : payload;
}

/** Keeps the ids that belong to one of the items, in order and without duplicates. */
export const keepKnownIds = (ids: string[], items: { id: string }[]): string[] =>
  [...new Set(ids)].filter(id => items.some(item => item.id === id));
