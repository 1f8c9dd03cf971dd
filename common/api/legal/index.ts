/*
 * Defines the contract, intellectual property and litigation records of the legal application,
 * together with their blank forms, status lists and server operations. A form starts from one of
 * the blank objects, and the create or update operation answers with the stored record.
 * Recognition takes uploaded files and returns proposed records with warnings, while contract
 * review streams its events through a table of its own. Trademark classes are numbered by their
 * position in one flattened list of 45 names, so 服装鞋帽, the 25th, becomes "第25类 服装鞋帽"; inserting or
 * reordering a name would renumber those after it.
 */
import { type ApplicationAccess, type ApplicationMember, operation, type PageQuery, type Pagination } from '../contract';

export interface LegalAttachment {
  name: string;
  url: string;
  size?: number;
  isImage?: boolean;
}

/**
 * The base of all three record kinds. `status` is a plain string because each kind has its own
 * vocabulary: contracts use codes such as `DRAFT`, litigation uses Chinese texts such as 处理中.
 */
interface LegalRecord {
  id: string;
  archiveSubjectId: string;
  status: string;
  ownerUserId: string;
  ownerName: string;
  attachments: LegalAttachment[];
  description: string;
  /** Revision number. An update sends it back, so that the server can refuse to overwrite a newer change. */
  version?: number;
}

export interface LegalContract extends LegalRecord {
  archiveSubjectName: string;
  contractName: string;
  contractNo: string;
  contractType: string;
  counterparty: string;
  /**
   * Null means that no amount was entered, which is different from an amount of 0; test for null
   * and not for falsiness.
   */
  amount: number | null;
  currency: string;
  signedAt: string | null;
  effectiveAt: string | null;
  expiresAt: string | null;
  /**
   * Having no file is expressed by an empty string, as in `blankContract`, and not by null as with
   * the dates.
   */
  fileUrl: string;
  fileName: string;
  archiveFileUrl: string;
  archiveFileName: string;
}

export interface LegalIntellectualProperty extends LegalRecord {
  propertyType: string;
  name: string;
  entityName: string;
  /** A trademark's ticked classes are joined with "，". */
  categories: string;
  applicationNo: string;
  registrationNo: string;
  /**
   * Separate from the inherited `status`: a blank property starts with `ACTIVE` there and with an
   * empty text here.
   */
  legalStatus: string;
  applicationDate: string | null;
  registrationDate: string | null;
  expiresAt: string | null;
  agency: string;
  /**
   * Values are unknown, so each one has to be narrowed before use.
   */
  details: Record<string, unknown>;
  /** Only on older records; newer ones keep it in `details`. */
  usageGoods?: string;
}

export interface LegalLitigationFollowup {
  id: string;
  content: string;
  createdByName: string;
  followedAt: string;
}

export interface LegalLitigation extends LegalRecord {
  archiveSubjectName: string;
  caseNumber: string;
  caseTitle: string;
  caseType: string;
  ourRole: string;
  courtName: string;
  counterparty: string;
  amount: number | null;
  openedAt: string | null;
  nextActionAt: string | null;
  details: Record<string, unknown>;
  followupCount?: number;
  /**
   * Optional, as is the count, so an absent list does not prove that a case has no follow-ups.
   */
  followups?: LegalLitigationFollowup[];
}

/**
 * Spread into each blank below. A spread copies only the top level, so the three blanks share this
 * one `attachments` array; replace the array in a form instead of pushing into it, or the entry
 * would appear in every blank.
 */
const blankRecord = { archiveSubjectId: '', ownerUserId: '', ownerName: '', attachments: [], description: '' };
/**
 * Takes away what a new record does not have yet: its id, its revision number and the subject's
 * name. `Omit` accepts keys that a type lacks, so this also works for properties, which have no
 * `archiveSubjectName`. Other required fields stay required, so a field added to a record fails to
 * compile until its blank has a value.
 */
type Blank<Row> = Omit<Row, 'id' | 'archiveSubjectName' | 'version'>;

/** The fields of a new record; an update sends all of them, whether a form shows them or not. */
export const blankContract: Blank<LegalContract> = {
  ...blankRecord,
  status: 'DRAFT',
  contractName: '',
  contractNo: '',
  contractType: '',
  counterparty: '',
  amount: null,
  currency: 'CNY',
  signedAt: null,
  effectiveAt: null,
  expiresAt: null,
  fileUrl: '',
  fileName: '',
  archiveFileUrl: '',
  archiveFileName: '',
};

/**
 * `details` is an object shared by every shallow copy of this blank, so a form has to replace it
 * when it sets a key.
 */
export const blankProperty: Blank<LegalIntellectualProperty> = {
  ...blankRecord,
  status: 'ACTIVE',
  propertyType: '',
  name: '',
  entityName: '',
  categories: '',
  applicationNo: '',
  registrationNo: '',
  legalStatus: '',
  applicationDate: null,
  registrationDate: null,
  expiresAt: null,
  agency: '',
  details: {},
};

/**
 * The starting status is the first entry of `legalLitigationStatuses`; rename both together. The
 * optional follow-up fields are left out, which the type permits.
 */
export const blankLitigation: Blank<LegalLitigation> = {
  ...blankRecord,
  status: '处理中',
  caseNumber: '',
  caseTitle: '',
  caseType: '',
  ourRole: '',
  courtName: '',
  counterparty: '',
  amount: null,
  openedAt: null,
  nextActionAt: null,
  details: {},
};

export interface LegalQuery extends PageQuery {
  /** A subject's id, or `all`. */
  archiveSubjectId?: string;
  keyword?: string;
  status?: string;
}

/**
 * The shape shared by the three list operations: one page of rows beside its pagination data.
 */
export interface LegalPageAnswer<Item> {
  data: Item[];
  pagination: Pagination;
}

export type LegalRecognitionKind = 'contract' | 'intellectual-property' | 'litigation';

export interface LegalRecognitionRequest {
  kind: LegalRecognitionKind;
  /**
   * Optional because the property types have no meaning for contracts and litigation; the type
   * does not tie it to `kind`.
   */
  propertyType?: string;
  attachments: { url: string; name: string; size?: number; mimeType?: string }[];
}

/** A proposed record: its fields as texts, and the positions of the files that belong to it. */
export interface LegalRecognitionItem {
  /**
   * Refers to files by position, so the order of the attachments in the request has to be kept
   * until the answer has been processed.
   */
  attachmentIndexes: number[];
  recognitionStatus: string;
  /**
   * The index signature lets any field name through as unknown, so a misspelt name compiles. Check
   * the type of a value before copying it into a record.
   */
  [field: string]: unknown;
}

export interface ContractParty {
  label: string;
  name: string;
}

export interface ContractReviewRequest {
  fileUrl: string;
  fileName: string;
  partyRole: string;
  instruction: string;
  /**
   * Elements are unknown, so the compiler checks nothing about the shape of a message.
   */
  messages: unknown[];
}

/**
 * Switch on `type` before reading the payload. `reasoning` and `done` always have a `text`,
 * whereas `stage`, `thinking` and `error` have only a `message`, which may be absent.
 */
export type ContractReviewStreamEvent =
  { type: 'stage' | 'thinking' | 'error'; message?: string } | { type: 'reasoning' | 'done'; text: string };

export type LegalMenuKey = 'contract-review' | 'contracts' | 'intellectual-properties' | 'litigations';

/** Each contract status with the statuses that the quick menu offers next. */
export const legalContractStatuses: Record<string, { label: string; next: string[] }> = {
  DRAFT: { label: '草稿', next: ['REVIEWING', 'TERMINATED'] },
  REVIEWING: { label: '审核中', next: ['SIGNING', 'DRAFT', 'TERMINATED'] },
  SIGNING: { label: '待签署', next: ['PERFORMING', 'REVIEWING', 'TERMINATED'] },
  PERFORMING: { label: '履行中', next: ['ARCHIVED', 'TERMINATED'] },
  ARCHIVED: { label: '已归档', next: ['PERFORMING'] },
  TERMINATED: { label: '已终止', next: ['ARCHIVED'] },
};

/**
 * `label` names the kind of property, `nameLabel` captions its name field: a PATENT is shown as
 * 专利, and its name is asked for as 发明名称.
 */
export const legalPropertyTypes: Record<string, { label: string; nameLabel: string }> = {
  TRADEMARK: { label: '商标', nameLabel: '商标名称' },
  PATENT: { label: '专利', nameLabel: '发明名称' },
  SOFTWARE: { label: '软件著作权', nameLabel: '软件名称' },
  WORK: { label: '作品', nameLabel: '作品名称' },
};

/** The classes of goods and services for which a trademark can be registered. */
export const trademarkClasses = [
  ...['化学原料', '颜料油漆', '日化用品', '燃料油脂', '医药', '金属材料', '机械设备', '手工器械', '科学仪器'],
  ...['医疗器械', '灯具空调', '运输工具', '军火烟火', '珠宝钟表', '乐器', '办公用品', '橡胶制品', '皮革皮具'],
  ...['建筑材料', '家具', '厨房洁具', '绳网袋篷', '纱线丝', '布料床单', '服装鞋帽', '纽扣拉链', '地毯席垫'],
  ...['健身器材', '食品', '咖啡茶糖', '饲料种籽', '啤酒饮料', '酒', '烟草烟具', '广告销售', '金融物管'],
  ...['建筑修理', '通讯服务', '运输贮藏', '材料加工', '教育娱乐', '网站服务', '餐饮住宿', '医疗园艺', '社会服务'],
].map((name, index) => `第${index + 1}类 ${name}`);

/**
 * These are display texts without codes, unlike the keys of `legalContractStatuses`, so changing a
 * word here changes the value itself.
 */
export const legalPropertyStatuses = ['有效', '申请中', '审查中', '已驳回', '已失效', '已转让'];

export const legalLitigationStatuses = ['处理中', '待开庭', '审理中', '已判决', '执行中', '已结案', '已撤诉'];

/**
 * Creating and updating a record is marked `keyed`, while party identification and recognition are
 * `unkeyed`. The status list for properties builds its query from two positional strings, type
 * first and then subject; swapping them would still compile.
 */
export const legalTable = {
  getLegalComplianceAccess: operation('GET /api/enterprise/legal-compliance/access')
    .takes<undefined>()
    .returns<{ access: ApplicationAccess }>(),
  listLegalComplianceMembers: operation('GET /api/enterprise/legal-compliance/members')
    .takes<undefined>()
    .returns<{ members: ApplicationMember[] }>(),
  saveLegalComplianceMember: operation('PUT /api/enterprise/legal-compliance/members')
    .takes<Omit<ApplicationMember, 'id'>>()
    .returns<{ member: ApplicationMember }>(),
  removeLegalComplianceMember: operation('DELETE /api/enterprise/legal-compliance/members/:id').takes<undefined>().returns<object>(),

  listLegalContracts: operation('GET /api/enterprise/legal-compliance/contracts')
    .takes<LegalQuery>()
    .returns<LegalPageAnswer<LegalContract>>(),
  createLegalContract: operation('POST /api/enterprise/legal-compliance/contracts')
    .takes<Partial<LegalContract>>()
    .keyed()
    .returns<{ record: LegalContract }>(),
  updateLegalContract: operation('PUT /api/enterprise/legal-compliance/contracts/:id')
    .takes<Partial<LegalContract>>()
    .keyed()
    .returns<{ record: LegalContract }>(),
  deleteLegalContract: operation('DELETE /api/enterprise/legal-compliance/contracts/:id').takes<undefined>().returns<object>(),
  identifyLegalContractParties: operation('POST /api/enterprise/legal-compliance/contract-reviews/parties')
    .takes<{ fileUrl: string; fileName: string }>()
    .unkeyed()
    .returns<{ parties: ContractParty[] }>(),

  listLegalIntellectualProperties: operation('GET /api/enterprise/legal-compliance/intellectual-properties')
    .takes<LegalQuery & { type?: string }>()
    .returns<LegalPageAnswer<LegalIntellectualProperty>>(),
  listLegalIntellectualPropertyStatuses: operation(
    'GET /api/enterprise/legal-compliance/intellectual-properties/statuses',
    (type: string, archiveSubjectId: string) => ({ query: { type, archiveSubjectId } }),
  ).returns<{ statuses: string[] }>(),
  createLegalIntellectualProperty: operation('POST /api/enterprise/legal-compliance/intellectual-properties')
    .takes<Partial<LegalIntellectualProperty>>()
    .keyed()
    .returns<{ record: LegalIntellectualProperty }>(),
  updateLegalIntellectualProperty: operation('PUT /api/enterprise/legal-compliance/intellectual-properties/:id')
    .takes<Partial<LegalIntellectualProperty>>()
    .keyed()
    .returns<{ record: LegalIntellectualProperty }>(),
  deleteLegalIntellectualProperty: operation('DELETE /api/enterprise/legal-compliance/intellectual-properties/:id')
    .takes<undefined>()
    .returns<object>(),

  listLegalLitigations: operation('GET /api/enterprise/legal-compliance/litigations')
    .takes<LegalQuery>()
    .returns<LegalPageAnswer<LegalLitigation>>(),
  getLegalLitigation: operation('GET /api/enterprise/legal-compliance/litigations/:id')
    .takes<undefined>()
    .returns<{ record: LegalLitigation }>(),
  createLegalLitigation: operation('POST /api/enterprise/legal-compliance/litigations')
    .takes<Partial<LegalLitigation>>()
    .keyed()
    .returns<{ record: LegalLitigation }>(),
  updateLegalLitigation: operation('PUT /api/enterprise/legal-compliance/litigations/:id')
    .takes<Partial<LegalLitigation>>()
    .keyed()
    .returns<{ record: LegalLitigation }>(),
  deleteLegalLitigation: operation('DELETE /api/enterprise/legal-compliance/litigations/:id').takes<undefined>().returns<object>(),

  recognizeLegalComplianceFiles: operation('POST /api/enterprise/legal-compliance/recognize')
    .takes<LegalRecognitionRequest>()
    .unkeyed()
    .returns<{ items: LegalRecognitionItem[]; warnings: string[] }>(),
};

/** Reached through `streamContractReview`. */
export const legalStreams = {
  streamContractReview: operation('POST /api/enterprise/legal-compliance/contract-reviews/conversation/stream')
    .takes<ContractReviewRequest>()
    .unkeyed()
    .streams<ContractReviewStreamEvent>(),
};
