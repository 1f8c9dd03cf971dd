import { operation } from '../contract';

export interface ApprovalFieldCondition {
  fieldKey: string;
  operator: string;
}

/** The settings of a control by its type. Stored values may be of any shape: read them through `common/approval`. */
export interface ApprovalFieldProps {
  /** `description`: the text, where it is not in `placeholder`. */
  content?: string;
  options?: unknown;
  unit?: string;
  durationCalculation?: string;
  hoursPerDay?: number;
  allowedLeaveTypeIds?: unknown;
  showBalance?: boolean;
}

/** One control of a form. */
export interface ApprovalTemplateField {
  /** Identifies the control in the designer. */
  id: string;
  /** Names its value in requests, exports, conditions and member selectors. */
  key: string;
  type: string;
  label: string;
  placeholder?: string;
  required?: boolean;
  /** Absent reads as true, as does `exportable`. */
  printable?: boolean;
  exportable?: boolean;
  sensitiveVisibility?: 'participants' | 'approver_and_admin';
  visibleWhen?: ApprovalFieldCondition;
  readOnlyWhen?: ApprovalFieldCondition;
  props?: ApprovalFieldProps;
}

export type ApprovalMemberSelector =
  | { mode: 'specified'; archiveIds: string[] }
  | { mode: 'direct_supervisor'; level: number }
  | { mode: 'department_leader'; level: number; departmentSource: 'primary' }
  | { mode: 'role'; roleKey: string }
  | { mode: 'form_member'; fieldKey: string }
  | { mode: 'initiator_selected'; min: number; max: number };

export interface ApprovalApproverNode {
  id: string;
  type: 'approver';
  title: string;
  /** `all`: everybody must agree; `any`: one is enough. */
  approvalMode: 'all' | 'any';
  selector: ApprovalMemberSelector;
}
export interface ApprovalCcNode {
  id: string;
  type: 'cc';
  title: string;
  selector: ApprovalMemberSelector;
}
export interface ApprovalConditionNode {
  id: string;
  type: 'condition';
  title: string;
}
export type ApprovalFlowNode =
  { id: string; type: 'start' } | { id: string; type: 'end' } | ApprovalApproverNode | ApprovalCcNode | ApprovalConditionNode;

export interface ApprovalBranchComparison {
  fieldKey: string;
  operator?: string;
  /** The text as it was typed. */
  value?: string;
}

export interface ApprovalFlowEdge {
  id: string;
  from: string;
  to: string;
  /** Orders the branches of one condition node, lowest first. */
  priority: number;
  default?: boolean;
  condition?: ApprovalBranchComparison;
}

export interface ApprovalFlow {
  entryNodeId: string;
  nodes: ApprovalFlowNode[];
  edges: ApprovalFlowEdge[];
}

export type ApprovalRuleSwitch = 'allowWithdraw' | 'allowTransfer' | 'allowAddSign' | 'skipRepeatedApprover' | 'requireComment';

export type ApprovalTemplateRules = {
  /** Who may start the approval. The lists count only under `selected`. */
  visibility: { mode: 'all' | 'selected'; departmentIds: string[]; archiveIds: string[] };
} & { [Key in ApprovalRuleSwitch]?: boolean };

/** The content of a template, in its draft and in each published version. */
export interface ApprovalTemplateContent {
  name: string;
  icon: string;
  groupKey: string;
  printLayout: { mode: 'default' | 'custom'; [more: string]: unknown };
  form: { fields: ApprovalTemplateField[] };
  rules: ApprovalTemplateRules;
  flow: ApprovalFlow;
}

export interface ApprovalTemplateSummary {
  id: string;
  name: string;
  groupKey: string;
  templateStatus: 'active' | 'inactive';
  /** Absent until the first publication. */
  publishedVersionNo?: number;
  draftVersionNo: number;
  /** Changes with every save. */
  draftRevision: number;
  /** Who may start the approval; only in the list. */
  visibilityMode?: ApprovalTemplateRules['visibility']['mode'];
}

export type ApprovalTemplateDraft = ApprovalTemplateSummary & ApprovalTemplateContent;

export interface ApprovalBuiltinTemplate {
  key: string;
  name: string;
  description: string;
  groupKey: string;
  /** New teams get this template enabled. */
  enabledByDefault: boolean;
}

type OneTemplate = { template: ApprovalTemplateDraft };

export const approvalTemplatesTable = {
  listApprovalTemplates: operation('GET /api/enterprise/approval/templates')
    .takes<undefined>()
    .returns<{ templates: ApprovalTemplateSummary[] }>(),
  getApprovalTemplateDraft: operation('GET /api/enterprise/approval/templates/:id/draft').takes<undefined>().returns<OneTemplate>(),
  saveApprovalTemplateDraft: operation('PUT /api/enterprise/approval/templates/:id/draft')
    .takes<ApprovalTemplateDraft & { expectedDraftRevision: number }>()
    .keyed()
    .returns<OneTemplate>(),
  validateApprovalTemplate: operation('POST /api/enterprise/approval/templates/:id/validate')
    .takes<ApprovalTemplateDraft>()
    .unkeyed()
    .returns<object>(),
  publishApprovalTemplate: operation('POST /api/enterprise/approval/templates/:id/publish', (id: string, draftRevision: number) => ({
    path: { id },
    body: { draftRevision },
  }))
    .keyed()
    .returns<OneTemplate>(),
  setApprovalTemplateStatus: operation(
    'PATCH /api/enterprise/approval/templates/:id/status',
    (id: string, status: 'active' | 'inactive') => ({
      path: { id },
      body: { status },
    }),
  ).returns<object>(),
  copyApprovalTemplate: operation('POST /api/enterprise/approval/templates/:id/copy', (id: string) => ({ path: { id } }))
    .keyed()
    .returns<OneTemplate>(),
  deleteApprovalTemplate: operation('DELETE /api/enterprise/approval/templates/:id').takes<undefined>().returns<object>(),
  listApprovalBuiltins: operation('GET /api/enterprise/approval/builtins')
    .takes<undefined>()
    .returns<{ templates: ApprovalBuiltinTemplate[] }>(),
  cloneApprovalBuiltin: operation('POST /api/enterprise/approval/builtins/:key/clone', (key: string) => ({ path: { key } }))
    .keyed()
    .returns<OneTemplate>(),
};
