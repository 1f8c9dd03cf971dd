import { operation, type PageQuery, type Pagination } from '../contract';

export type ToolRiskLevel = 'low' | 'medium' | 'high';

/** The identity with which one of the team's code applications calls the platform's open API. */
export interface ApiApplication {
  appId: string;
  name: string;
  description: string;
  codeProjectId: string;
  /** The API specifications that it may call. */
  specIds: string[];
  /** The daily limit in computing credits; null means no limit. */
  dailyCreditBudget: number | null;
  /** The service through which the assistant may call the application. */
  aiAssistantTool: { enabled: boolean; path: string; riskLevel: ToolRiskLevel };
  keys: { status: string; managed: boolean }[];
}

export interface ApiApplicationChanges extends Pick<ApiApplication, 'name' | 'description' | 'specIds' | 'dailyCreditBudget'> {
  aiAssistantToolEnabled: boolean;
  aiAssistantToolPath: string;
  aiAssistantToolRiskLevel: ToolRiskLevel;
}

/** API specifications that belong together, with the rules for their data. */
export interface ApiCapabilityGroup {
  id: string;
  name: string;
  description: string;
  scope: 'platform' | 'enterprise';
  /** `confidential`, `enterprise`, or another value for public data. */
  dataClassification: string;
  /** `restricted`, `review`, or another value when data may be sent outside. */
  egressPolicy: string;
  specs: { id: string; name: string; description: string; version: string; isBillable: boolean }[];
}

export const apiApplicationsTable = {
  listApiApplications: operation('GET /api/enterprise/api-applications')
    .takes<PageQuery & { search?: string }>()
    .returns<{ applications: ApiApplication[]; pagination: Pagination }>(),
  listApiApplicationCapabilities: operation('GET /api/enterprise/api-applications/capabilities')
    .takes<undefined>()
    .returns<{ groups: ApiCapabilityGroup[] }>(),
  updateApiApplication: operation('PATCH /api/enterprise/api-applications/:appId')
    .takes<Partial<ApiApplicationChanges>>()
    .returns<{ application: ApiApplication }>(),
};
