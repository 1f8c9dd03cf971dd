/*
 * Describes the registry record of one enterprise and the requests that read, edit and refresh it.
 * `getBusinessData` reads the whole record; shareholders, personnel and licenses are then changed
 * row by row through three sets of operations built by `recordOperations`. A refresh starts with a
 * quote for the chosen scopes, whose suggested limit can be passed on as the `creditLimit` of the
 * paid query. A license file takes two requests: one creates a download, and `licenseFile` then
 * fetches it by id.
 */
import { operation } from '../contract';

export interface EnterpriseShareholder {
  id: string;
  shareholderName: string;
  shareholderType: string;
  /** Percent. */
  ownershipRatio?: number | null;
  /** In 万元, as is `paidCapital`. */
  subscribedCapital?: number | null;
  paidCapital?: number | null;
  remark: string;
}

export interface EnterprisePersonnel {
  id: string;
  name: string;
  position: string;
  /** Treated as true when absent. */
  isCurrent?: boolean;
  remark: string;
}

export interface EnterpriseLicense {
  id: string;
  name: string;
  /** The uploaded scan: an image or a PDF. */
  imageUrl: string;
  imageFileName: string;
  /** A day, or empty. */
  validUntil: string;
  isLongTerm: boolean;
}

/**
 * An edge of `graph`, directed from one node to another by their ids. `ownershipRatio` must be
 * present here, with null where there is no figure, while a shareholder's ratio may also be left
 * out.
 */
export interface EnterpriseRelation {
  id: string;
  fromNodeId: string;
  toNodeId: string;
  relationType: string;
  ownershipRatio: number | null;
}

export interface BusinessRegistryData {
  /** As the registry data provider delivered it. */
  externalProfile: Record<string, unknown>;
  businessProfile: { registrationStatus?: string; unifiedSocialCreditCode?: string; legalRepresentative?: string };
  shareholders: EnterpriseShareholder[];
  personnel: EnterprisePersonnel[];
  graph: { nodes: { id: string; name: string }[]; edges: EnterpriseRelation[] };
  licenses: EnterpriseLicense[];
}

/** What a paid update can refresh. `base` is priced by the call, the others by the page. */
export const businessDataScopes = [
  { key: 'base', label: '工商基础信息', description: '登记状态、法定代表人、注册资本与经营范围', priceKey: 'baseInfo' },
  { key: 'shareholders', label: '股东信息', description: '股东名称、持股比例与出资', priceKey: 'shareholders' },
  { key: 'personnel', label: '主要人员', description: '董事、监事与高级管理人员', priceKey: 'personnel' },
  { key: 'investments', label: '对外投资', description: '被投资企业与持股比例', priceKey: 'investments' },
  { key: 'branches', label: '分支机构', description: '登记在册的分公司与门店', priceKey: 'branches' },
] as const;
/**
 * The union of the `key` values, which `as const` keeps as literals. A scope added to the array is
 * therefore accepted by the quote and the query without a change here. Prices go by `priceKey`
 * instead: the scope `base` is looked up as `baseInfo`.
 */
export type BusinessDataScope = (typeof businessDataScopes)[number]['key'];

export interface BusinessDataQuote {
  /** By price key. */
  creditsPerCall: Record<string, number>;
  /** The most that the update may spend. */
  suggestedCreditLimit: number;
}

/**
 * The reason is required. The expiry may be a day, a number of days or left out, and the type also
 * admits both.
 */
export interface LicenseDownloadRequest {
  reason: string;
  expiresOn?: string;
  expiresInDays?: number;
}

/** An update replaces the whole record: a number that is left out is cleared. */
function recordOperations<Row extends { id: string }>(path: string) {
  // The id is left out because an update carries it in the path and a new record has none yet.
  type Fields = Omit<Row, 'id'>;
  return {
    create: operation(`POST ${path}`, (record: Fields, subjectId: string) => ({ query: { subjectId }, body: record }))
      .keyed()
      .returns<{ record: Row }>(),
    update: operation(`PUT ${path}/:id`, (id: string, record: Fields, subjectId: string) => ({
      path: { id },
      query: { subjectId },
      body: record,
    })).returns<{ record: Row }>(),
    remove: operation(`DELETE ${path}/:id`, (id: string, subjectId: string) => ({ path: { id }, query: { subjectId } })).returns<object>(),
  };
}

/**
 * Binds one row type to one path: `shareholders.update('s1', record, 'e1')` puts `s1` in the path,
 * `e1` in the query and the record in the body.
 */
const shareholders = recordOperations<EnterpriseShareholder>('/api/enterprise/business-data/shareholders');
const personnel = recordOperations<EnterprisePersonnel>('/api/enterprise/business-data/personnel');
const licenses = recordOperations<EnterpriseLicense>('/api/enterprise/business-data/licenses');

/**
 * The quote and the paid query carry `subjectId` in the body, while reads and row changes carry it
 * in the query. The paid query answers only with the calls made and the credits spent, so the
 * refreshed record has to be read with `getBusinessData`.
 */
export const registryTable = {
  getBusinessData: operation('GET /api/enterprise/business-data', (subjectId: string) => ({
    query: { subjectId },
  })).returns<BusinessRegistryData>(),
  quoteBusinessDataQuery: operation('POST /api/enterprise/business-data/quote', (scopes: BusinessDataScope[], subjectId: string) => ({
    body: { scopes, subjectId },
  }))
    .unkeyed()
    .returns<BusinessDataQuote>(),
  paidQueryBusinessData: operation(
    'POST /api/enterprise/business-data/query',
    (scopes: BusinessDataScope[], creditLimit: number, subjectId: string) => ({ body: { scopes, creditLimit, subjectId } }),
  )
    .keyed({ record: ['subjectId'] })
    .returns<{ callCount: number; creditCost: number }>(),

  createEnterpriseShareholder: shareholders.create,
  updateEnterpriseShareholder: shareholders.update,
  deleteEnterpriseShareholder: shareholders.remove,
  createEnterprisePersonnel: personnel.create,
  updateEnterprisePersonnel: personnel.update,
  deleteEnterprisePersonnel: personnel.remove,
  createEnterpriseLicense: licenses.create,
  updateEnterpriseLicense: licenses.update,
  deleteEnterpriseLicense: licenses.remove,
  createEnterpriseLicenseDownload: operation(
    'POST /api/enterprise/business-data/licenses/:id/downloads',
    (id: string, request: LicenseDownloadRequest, subjectId: string) => ({ path: { id }, query: { subjectId }, body: request }),
  )
    .unkeyed()
    .returns<{ downloadId: string; fileName?: string }>(),
};

/** Reached through `downloadLicenseFile`. */
export const archiveFiles = {
  licenseFile: operation('GET /api/enterprise/business-data/licenses/downloads/:id/file').takes<undefined>().returnsFile(),
};
