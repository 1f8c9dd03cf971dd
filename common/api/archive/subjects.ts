/*
 * Lists the enterprises in the archive and reads and writes the profile of each. The label map
 * defines which profile fields exist: the field types derive from its keys, and the create, read
 * and update operations use those types. Recognition takes image URLs but no subject id, so its
 * values reach a profile through a create or an update.
 */
import { operation } from '../contract';

/** An enterprise of the team: its own, and those added to the archive. */
export interface ArchiveSubject {
  id: string;
  name: string;
  shortName?: string;
  unifiedSocialCreditCode: string;
  isPrimary: boolean;
}

/** The fields of a profile. All are strings, and recognition may fill any of them. */
export const archiveProfileLabels = {
  name: '企业名称',
  shortName: '企业简称',
  unifiedSocialCreditCode: '统一社会信用代码',
  legalRepresentative: '法定代表人',
  companyType: '企业类型',
  registrationStatus: '登记状态',
  establishDate: '成立日期',
  industry: '所属行业',
  registeredCapital: '注册资本（万元）',
  paidInCapital: '实缴资本（万元）',
  registrationAuthority: '登记机关',
  registeredAddress: '注册地址',
  businessScope: '经营范围',
  contactPhone: '联系电话',
  contactEmail: '联系邮箱',
  website: '企业网站',
};
/**
 * A label added to the map becomes a field of every type built on this one.
 */
export type ArchiveProfileFields = Record<keyof typeof archiveProfileLabels, string>;
/**
 * The intersection keeps `id`, `name`, `unifiedSocialCreditCode` and `isPrimary` required; the
 * other fields may be absent.
 */
export type ArchiveSubjectProfile = Partial<ArchiveProfileFields> & ArchiveSubject;

export const subjectsTable = {
  listArchiveSubjects: operation('GET /api/enterprise/archive/subjects').takes<undefined>().returns<{ subjects: ArchiveSubject[] }>(),
  createArchiveSubject: operation('POST /api/enterprise/archive/subjects')
    .takes<Partial<ArchiveProfileFields> & { name: string }>()
    .keyed()
    .returns<{ subject: ArchiveSubject }>(),
  deleteArchiveSubject: operation('DELETE /api/enterprise/archive/subjects/:id').takes<undefined>().returns<object>(),
  getArchiveSubjectProfile: operation('GET /api/enterprise/archive/subjects/:id/profile')
    .takes<undefined>()
    .returns<{ profile: ArchiveSubjectProfile }>(),
  updateArchiveSubjectProfile: operation('PUT /api/enterprise/archive/subjects/:id/profile')
    .takes<Partial<ArchiveProfileFields>>()
    .returns<{ profile: ArchiveSubjectProfile }>(),
  recognizeEnterpriseProfile: operation('POST /api/enterprise/archive/recognize', (imageUrls: string[]) => ({
    body: { imageUrls },
  }))
    .unkeyed()
    .returns<{
      /**
       * Keys are plain strings here, so the compiler does not catch one that is missing from
       * `archiveProfileLabels`.
       */
      fields: Record<string, string>;
    }>(),
};
