/*
 * Holds what differs between shareholders, personnel and licences: the noun, the form, the API
 * calls and the place of the rows in the registry data. A record passes through toForm for editing
 * and loses its id there; the form then goes to create, or to update with the id given separately.
 * Shareholder forms take one more step before sending, because their numbers may be empty.
 */
import type { BusinessRegistryData, EnterpriseLicense, EnterprisePersonnel, EnterpriseShareholder } from '../../../../common/api/archive';
import { enterpriseApi, type RequestKey } from '../../api';

export interface RegistryRecords {
  shareholder: EnterpriseShareholder;
  personnel: EnterprisePersonnel;
  license: EnterpriseLicense;
}
export type RecordKind = keyof RegistryRecords;
export type RecordForm<Kind extends RecordKind> = Omit<RegistryRecords[Kind], 'id'>;

interface KindRules<Kind extends RecordKind> {
  noun: string;
  nameOf(record: RegistryRecords[Kind]): string;
  toForm(record?: RegistryRecords[Kind]): RecordForm<Kind>;
  create(form: RecordForm<Kind>, subjectId: string, key: RequestKey): Promise<{ record: RegistryRecords[Kind] }>;
  update(id: string, form: RecordForm<Kind>, subjectId: string): Promise<{ record: RegistryRecords[Kind] }>;
  remove(id: string, subjectId: string): Promise<object>;
  rowsOf(data: BusinessRegistryData): RegistryRecords[Kind][];
}

/** A number without a value is left out, never sent as 0. */
const toShareholderPayload = (form: RecordForm<'shareholder'>) => ({
  ...form,
  ownershipRatio: form.ownershipRatio ?? undefined,
  subscribedCapital: form.subscribedCapital ?? undefined,
  paidCapital: form.paidCapital ?? undefined,
});

/**
 * The mapped type ties each key to the rules for its own record type. A kind added to
 * RegistryRecords doesn't compile until it has an entry here.
 */
export const recordKinds: { [Kind in RecordKind]: KindRules<Kind> } = {
  shareholder: {
    noun: '股东',
    nameOf: holder => holder.shareholderName,
    // Called without a record, this gives the blank form. A missing number is null, so that it
    // stays distinct from a real 0, which ?? lets through.
    toForm: holder => ({
      shareholderName: holder?.shareholderName ?? '',
      shareholderType: holder?.shareholderType ?? '',
      ownershipRatio: holder?.ownershipRatio ?? null,
      subscribedCapital: holder?.subscribedCapital ?? null,
      paidCapital: holder?.paidCapital ?? null,
      remark: holder?.remark ?? '',
    }),
    create: (form, subjectId, key) => enterpriseApi.createEnterpriseShareholder(toShareholderPayload(form), subjectId, key),
    update: (id, form, subjectId) => enterpriseApi.updateEnterpriseShareholder(id, toShareholderPayload(form), subjectId),
    // The arguments are passed on in the order KindRules declares, here id and then subjectId, so
    // both signatures must keep the same order. Calling through enterpriseApi also keeps the
    // method's receiver.
    remove: (...sent) => enterpriseApi.deleteEnterpriseShareholder(...sent),
    rowsOf: data => data.shareholders,
  },
  personnel: {
    noun: '主要人员',
    nameOf: person => person.name,
    // A new person starts as current; a stored false survives, because ?? replaces just null and
    // undefined.
    toForm: person => ({
      name: person?.name ?? '',
      position: person?.position ?? '',
      isCurrent: person?.isCurrent ?? true,
      remark: person?.remark ?? '',
    }),
    create: (...sent) => enterpriseApi.createEnterprisePersonnel(...sent),
    update: (...sent) => enterpriseApi.updateEnterprisePersonnel(...sent),
    remove: (...sent) => enterpriseApi.deleteEnterprisePersonnel(...sent),
    rowsOf: data => data.personnel,
  },
  license: {
    noun: '证照',
    nameOf: license => license.name,
    // A blank licence has no end date and isn't long-term, which isExpired treats as not expired.
    toForm: license => ({
      name: license?.name ?? '',
      imageUrl: license?.imageUrl ?? '',
      imageFileName: license?.imageFileName ?? '',
      validUntil: license?.validUntil ?? '',
      isLongTerm: license?.isLongTerm ?? false,
    }),
    create: (...sent) => enterpriseApi.createEnterpriseLicense(...sent),
    update: (...sent) => enterpriseApi.updateEnterpriseLicense(...sent),
    remove: (...sent) => enterpriseApi.deleteEnterpriseLicense(...sent),
    rowsOf: data => data.licenses,
  },
};
