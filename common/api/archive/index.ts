import { operation } from '../contract';

/** An enterprise of the team: its own, and those added to the archive. */
export interface ArchiveSubject {
  id: string;
  name: string;
  unifiedSocialCreditCode: string;
  isPrimary: boolean;
}

export interface LicenseDownloadRequest {
  reason: string;
  expiresOn?: string;
  expiresInDays?: number;
}

const create = (record: object, subjectId: string) => ({ query: { subjectId }, body: record });
const update = (id: string, record: object, subjectId: string) => ({ path: { id }, query: { subjectId }, body: record });
const remove = (id: string, subjectId: string) => ({ path: { id }, query: { subjectId } });

export const archiveTable = {
  listArchiveSubjects: operation('GET /api/enterprise/archive/subjects').takes<undefined>().returns<{ subjects: ArchiveSubject[] }>(),
  createArchiveSubject: operation('POST /api/enterprise/archive/subjects')
    .takes<{ name: string; unifiedSocialCreditCode?: string }>()
    .returns<{ subject: ArchiveSubject }>(),
  deleteArchiveSubject: operation('DELETE /api/enterprise/archive/subjects/:id').takes<undefined>().returns<object>(),
  getArchiveSubjectProfile: operation('GET /api/enterprise/archive/subjects/:id/profile'),
  updateArchiveSubjectProfile: operation('PUT /api/enterprise/archive/subjects/:id/profile'),
  recognizeEnterpriseProfile: operation('POST /api/enterprise/archive/recognize', (imageUrls: string[]) => ({ body: { imageUrls } })),

  getBusinessData: operation('GET /api/enterprise/business-data', (subjectId: string) => ({ query: { subjectId } })),
  quoteBusinessDataQuery: operation('POST /api/enterprise/business-data/quote', (scopes: string[], subjectId: string) => ({
    body: { scopes, subjectId },
  })),
  paidQueryBusinessData: operation(
    'POST /api/enterprise/business-data/query',
    (scopes: string[], creditLimit: number, subjectId: string) => ({ body: { scopes, creditLimit, subjectId } }),
  ),
  createEnterpriseLicense: operation('POST /api/enterprise/business-data/licenses', create),
  updateEnterpriseLicense: operation('PUT /api/enterprise/business-data/licenses/:id', update),
  deleteEnterpriseLicense: operation('DELETE /api/enterprise/business-data/licenses/:id', remove),
  createEnterpriseLicenseDownload: operation(
    'POST /api/enterprise/business-data/licenses/:id/downloads',
    (id: string, request: LicenseDownloadRequest, subjectId: string) => ({ path: { id }, query: { subjectId }, body: request }),
  ).returns<{ downloadId: string; fileName?: string }>(),
  createEnterprisePersonnel: operation('POST /api/enterprise/business-data/personnel', create),
  updateEnterprisePersonnel: operation('PUT /api/enterprise/business-data/personnel/:id', update),
  deleteEnterprisePersonnel: operation('DELETE /api/enterprise/business-data/personnel/:id', remove),
  createEnterpriseShareholder: operation('POST /api/enterprise/business-data/shareholders', create),
  updateEnterpriseShareholder: operation('PUT /api/enterprise/business-data/shareholders/:id', update),
  deleteEnterpriseShareholder: operation('DELETE /api/enterprise/business-data/shareholders/:id', remove),
};

/** Reached through `downloadLicenseFile`. */
export const archiveFiles = {
  licenseFile: operation('GET /api/enterprise/business-data/licenses/downloads/:id/file').takes<undefined>().returnsFile(),
};
