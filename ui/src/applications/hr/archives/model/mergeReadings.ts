// Merges AI parse results into an archive: documents overwrite, résumés only fill what is empty. A blank value never clears a field.

import {
  type HrArchiveContract,
  type HrArchiveDocumentParseResult,
  type HrArchiveDocumentType,
  type HrArchiveProfileParseResult,
  hasArchiveValue,
  type HrEmployeeArchivePayload as Payload,
} from '../../../../../../common/api/hr';
import { textOf } from './archiveFields';
import {
  appendArchiveAttachment,
  archiveItemKey,
  certificateGroup,
  compactArchiveValues,
  contentOf,
  ensureArchiveItemKeys,
  listArchiveAttachments,
  removeEducation,
} from './archivePayload';

const educationOf = (payload: Payload, key: string) => payload.educations.find(item => key && archiveItemKey(item) === key);

/** `atStart` is the form as it was when the reading began: a field that the user has changed since then stays as typed. */
export function mergeDocumentParseResult(
  payload: Payload,
  documentType: HrArchiveDocumentType,
  reading: HrArchiveDocumentParseResult,
  educationKey = '',
  atStart = payload,
): Payload {
  const merged = <Group extends 'base' | 'document' | 'bankAccount'>(group: Group) =>
    overwrite(payload[group], atStart[group], reading[group] ?? {});
  switch (documentType) {
    case 'identity_front':
      return { ...payload, base: merged('base'), document: merged('document') };
    case 'identity_back':
      return { ...payload, document: merged('document') };
    case 'bank_card':
      return { ...payload, bankAccount: merged('bankAccount') };
    case 'graduation_certificate': {
      const own = educationOf(payload, educationKey);
      const before = educationOf(atStart, educationKey) ?? {};
      const educations = payload.educations.map(item =>
        item === own ? overwrite(item, before, contentOf(reading.education ?? {})) : item,
      );
      return { ...payload, educations };
    }
  }
}

function overwrite<Values extends object>(now: Values, before: object, read: object): Values {
  const untouched = Object.entries(compactArchiveValues(read)).filter(([key]) => textOf(now, key) === textOf(before, key));
  return { ...now, ...Object.fromEntries(untouched) };
}

export function mergeProfileParseResult(payload: Payload, reading: HrArchiveProfileParseResult): Payload {
  return ensureArchiveItemKeys({
    ...payload,
    base: fillEmptyFields(payload.base, reading.base),
    employment: fillEmptyFields(payload.employment, reading.employment),
    emergencyContacts: mergeParsedList(payload.emergencyContacts, reading.emergencyContacts),
    educations: mergeParsedList(payload.educations, reading.educations),
    workExperiences: mergeParsedList(payload.workExperiences, reading.workExperiences),
  });
}

function fillEmptyFields<Values extends object>(record: Values, parsed: object | undefined): Values {
  const missing = Object.entries(compactArchiveValues(parsed)).filter(([key]) => !hasArchiveValue(record[key as keyof Values]));
  return { ...record, ...Object.fromEntries(missing) };
}

const monthOf = (text: string) => /^\d{4}-\d\d(?=-\d\d$|$)/.exec(text)?.[0];
const plain = (text: string) => text.normalize('NFKC').replace(/\s/g, '').replace(/专业$/, '');

/** Résumés give months where documents give days, and write names a little differently. */
function isSameValue(item: object, read: object, key: string): boolean {
  const [one, other] = [textOf(item, key).trim(), textOf(read, key).trim()];
  return (monthOf(one) ?? plain(one)) === (monthOf(other) ?? plain(other));
}

/** The number of fields in which an entry matches a parse result; -1 if any field conflicts. */
function agreement(item: object, read: Record<string, unknown>): number {
  const shared = Object.keys(contentOf(item)).filter(key => key in read);
  return shared.every(key => isSameValue(item, read, key)) ? shared.length : -1;
}

const stays = [
  ['schoolName', 'enrollmentDate', 'graduationDate'],
  ['companyName', 'startDate', 'endDate'],
] as const;

/** Both name the same school or company in the same months; the words for the subject or position may differ. */
const isSameStay = (item: object, read: object) =>
  stays.some(keys => keys.every(key => textOf(item, key) && textOf(read, key) && isSameValue(item, read, key)));

/** Of two dates in the same month, takes the one with a day: a reading without one gives the first of the month. */
function withExactDates<Item extends object>(item: Item, read: object): Item {
  const exact = Object.entries(read).filter(
    ([key, value]) =>
      /^\d{4}(-\d\d){2}$/.test(String(value)) && /^\d{4}-\d\d(-01)?$/.test(textOf(item, key)) && isSameValue(item, read, key),
  );
  return { ...item, ...Object.fromEntries(exact) };
}

/** Each parsed item fills the best matching entry, is dropped if it adds nothing, or is appended. */
function mergeParsedList<Item extends object>(items: Item[], parsed: Item[] = []): Item[] {
  const merged = [...items];
  // An entry is filled from one parsed item at most, so that two items are never mixed.
  const open = new Set(items.keys());
  for (const read of parsed.map(contentOf)) {
    const size = Object.keys(read).length;
    if (size === 0) continue;
    const complete = merged.findIndex(item => agreement(item, read) === size);
    const [best] = [...open]
      .map(index => ({ index, score: Math.max(agreement(merged[index], read), isSameStay(merged[index], read) ? 1 : -1) }))
      .filter(({ score }) => score >= 0)
      .sort((a, b) => b.score - a.score);
    if (complete >= 0) open.delete(complete);
    else if (best) {
      merged[best.index] = fillEmptyFields(merged[best.index], read);
      open.delete(best.index);
    } else merged.push(read as Item);
  }
  return merged;
}

/** Merges a diploma's education into an existing entry for the same education, instead of keeping a duplicate. */
export function foldRepeatedEducation(payload: Payload, key: string): Payload {
  const added = educationOf(payload, key);
  const read = contentOf(added ?? {});
  const twin = payload.educations.find(item => item !== added && item.schoolName && read.schoolName && agreement(item, read) > 0);
  if (!twin) return payload;
  const group = certificateGroup(archiveItemKey(twin));
  const [certificate] = listArchiveAttachments(payload, certificateGroup(key));
  const isFiled = listArchiveAttachments(payload, group).some(
    file => file.fileName === certificate.fileName && file.fileSizeBytes === certificate.fileSizeBytes,
  );
  const educations = payload.educations.map(item => (item === twin ? withExactDates(fillEmptyFields(item, read), read) : item));
  const folded = removeEducation({ ...payload, educations }, key);
  return isFiled ? folded : appendArchiveAttachment(folded, group, certificate);
}

export function appendParsedContract(payload: Payload, reading: HrArchiveContract): Payload {
  const contract = compactArchiveValues(reading);
  return contract.contractUrl ? { ...payload, contracts: [...payload.contracts, contract] } : payload;
}
