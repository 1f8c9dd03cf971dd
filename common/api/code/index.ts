/*
 * Declares the typed requests of AI programming together with the records they exchange. A project
 * is the root: its id leads to sessions, members, template submissions and public access, while
 * releases, domains and API groups are listed without one. Work runs from a session and its
 * messages to a release, which is deployed from an uploaded package and can then be checked or
 * rolled back. Operations with a builder function take positional arguments and sort them into
 * path, query and body; the others state their input with `takes`.
 */
import type { AppRuntimeSession } from '../apps';
import { operation, type PageQuery, type Pagination } from '../contract';

/** An application that a team builds. */
export interface CodeProject {
  /**
   * Fills `:projectId` in the paths of the project's sessions, members, template submissions and
   * public access.
   */
  id: string;
  /**
   * `updateCodeProject` picks `name`, `description` and `iconUrl` as its input, each optional; no
   * other field can be changed through it.
   */
  name: string;
  description: string;
  iconUrl: string;
  /** The caller's role in the project. */
  accessRole: CodeProjectRole;
  /** The local folder that was given when the project was created. */
  localPath: string;
  updatedAt: string;
}
/**
 * Serves the caller's own role, the member list and the input of `addCodeProjectMember` alike, so
 * a role added here becomes valid in all three.
 */
export type CodeProjectRole = 'enterprise_owner' | 'admin' | 'collaborator';

export interface CodeProjectCollaboration {
  /**
   * The caller's right to change members comes as a flag of its own, so it need not be worked out
   * from the roles below.
   */
  access: { canManageMembers: boolean };
  members: { userId: string; displayName: string; role: CodeProjectRole }[];
  /** The newest commit of the cloud copy; absent while it has no code. */
  headCommitSha?: string;
}

/**
 * The activity request names no project, so each entry carries its `projectId`. The lists hold
 * session ids, not sessions, and the type does not make them exclusive: one id may be in several.
 */
export interface CodeProjectActivity {
  projectId: string;
  replyingSessionIds: string[];
  unreadSessionIds: string[];
  failedSessionIds: string[];
}

/**
 * `getCodeAssistantConfig` returns this as a `Partial` that may itself be missing, so even the
 * fields required here, such as `maxTurns`, need a fallback when read from that response.
 */
export interface CodeAssistantProfile {
  id: string;
  name: string;
  avatarUrl: string;
  instructions: string;
  maxTurns: number;
  modelId?: string;
  mediaUnderstandingEnabled?: boolean;
  releaseHistoryToolEnabled?: boolean;
  publishProjectToolEnabled?: boolean;
}

/**
 * State of a session's reply, not of a message: a message is only `completed` or `failed`, so a
 * reply in progress shows here, in the session or in `getCodeSessionTaskState`.
 */
export type CodeReplyStatus = 'idle' | 'replying' | 'completed' | 'failed';

export interface CodeSession {
  id: string;
  title: string;
  updatedAt: string;
  replyStatus: CodeReplyStatus;
  /**
   * `markCodeSessionRead` returns no session, so after calling it the caller has to clear this in
   * its own copy or load the list again.
   */
  hasUnread: boolean;
}

export interface CodeSessionMessage {
  id: string;
  sessionId: string;
  role: 'user' | 'assistant' | 'system';
  content: string;
  status: 'completed' | 'failed';
  /**
   * Always present, though it may be empty. The values are `unknown`, so narrow each one before
   * use.
   */
  metadata: Record<string, unknown>;
  createdAt: string;
}
/**
 * Leaves out `id`, `sessionId` and `createdAt`, which come back with the stored message, so `{
 * role: 'user', content: 'Add a login page' }` is a complete request. Protection against repeats
 * lies in the optional `idempotencyKey` of the body: a retry must send the same key again, and
 * without one nothing in the body marks it as a repeat.
 */
export type NewCodeSessionMessage = Pick<CodeSessionMessage, 'role' | 'content'> &
  Partial<Pick<CodeSessionMessage, 'status' | 'metadata'>> & {
    /** A repeated request returns the message that is already stored. */
    idempotencyKey?: string;
  };

export interface CodeAllowedDomain {
  id: string;
  hostname: string;
  includeSubdomains: boolean;
  allowEnterpriseData: boolean;
  /**
   * Read-only: `CodeAllowedDomainChanges` omits it and has `credential` instead. It is the only
   * sign in a response that a key is held.
   */
  hasCredential: boolean;
  isEnabled: boolean;
}

/** A `credential` replaces the key that the platform holds for the domain, null removes it. Responses never include it. */
export type CodeAllowedDomainChanges = Partial<Omit<CodeAllowedDomain, 'id' | 'hasCredential'>> & { credential?: string | null };

/**
 * Comes only nested in a `CodeApiGroup`, along with its operations; no request in this table loads
 * or changes a single one.
 */
export interface CodeApiSpec {
  id: string;
  name: string;
  baseUrl: string;
  isEnabled: boolean;
  isBillable: boolean;
  operations: { operationId: string; method: string; path: string; summary: string }[];
}
export interface CodeApiGroup {
  name: string;
  scope: string;
  dataClassification: string;
  egressPolicy: string;
  specs: CodeApiSpec[];
}

/**
 * Messages are paged by a time and an id that the caller takes from a message it already has.
 * Sessions differ: their list returns a ready `nextCursor` to hand back as `cursor`.
 */
interface MessageQuery {
  limit?: number;
  beforeCreatedAt?: string;
  beforeId?: string;
}

/** One published version of an application. */
export interface CodeRelease {
  id: string;
  /**
   * `listCodeReleases` takes no filter, so callers use this to pick out the releases of one
   * project.
   */
  projectId: string;
  version: number;
  /** `active` is the version that users see, `archived` an earlier one. */
  status: 'publishing' | 'active' | 'archived' | 'failed';
  /**
   * Follows the hosting side, whereas `status` places the version among the project's releases.
   * The two share only the value `failed`, so they cannot stand in for each other. The
   * `checked.status` returned by `checkCodeRelease` is a plain string, which the compiler does not
   * compare with either list.
   */
  deploymentStatus?: 'created' | 'queued' | 'building' | 'deploying' | 'ready' | 'failed' | 'cancelled' | 'superseded' | 'deleted';
  hostingProvider: string;
  hostingDeploymentId: string;
  /**
   * Read this before calling `rollbackCodeRelease`, which sends nothing but the release id in the
   * path. A missing value is falsy, and the reason may be missing too.
   */
  rollbackAvailable?: boolean;
  rollbackUnavailableReason?: string;
  releaseNotes: string;
  deploymentError?: string;
  deploymentUrl: string;
  /**
   * Optional, unlike `createdAt`, so ordering releases by it needs a rule for those without a
   * value.
   */
  publishedAt?: string;
  createdAt: string;
}

/** What is deployed: an uploaded release package, and the commit it was built from. */
export interface CodeDeployment {
  /**
   * The package must already be uploaded, since `deployCodeRelease` sends only its URL and this
   * table has no upload request. The release itself is named in the path, not in this body.
   */
  artifactUrl: string;
  applicationType: string;
  sourceSubdir: string;
  dockerfilePath: string;
  port: number;
  /**
   * `CodeRelease` has no such field, so the commit cannot be read back from a release later.
   */
  sourceCommitSha: string;
}

/**
 * `id` is the `categoryId` filter of `listCodeTemplates`. The counts request returns ids without
 * names, so join the two lists on it to label the counts.
 */
export interface CodeTemplateCategory {
  id: string;
  name: string;
}

/** An application in the template plaza, from which a project can start. */
export interface CodeTemplate {
  id: string;
  name: string;
  description: string;
  categoryId: string;
  categoryName: string;
}

/**
 * Used for a template as a whole and for each submitted version, whose states can differ.
 */
export type CodeTemplateStatus = 'pending' | 'enabled' | 'disabled' | 'rejected';

/** One submitted version of a project's template. */
export interface CodeTemplateSubmission extends Pick<CodeTemplate, 'id' | 'name' | 'description' | 'categoryName'> {
  /**
   * Applies to the template, while `version.status` applies to one submission. With `enabled`
   * here, `currentVersionId: 'v3'` and a `version` of id 'v4' that is `pending`, the plaza keeps
   * showing v3 while v4 waits for a decision.
   */
  status: CodeTemplateStatus;
  /** The version that is in the plaza. */
  currentVersionId?: string;
  reviewNote?: string;
  createdAt: string;
  /**
   * `rollbackCodeProjectTemplate` expects a version's `id` as its `versionId`, not the number in
   * `version`, which is optional.
   */
  version?: { id: string; version?: number; status: CodeTemplateStatus; reviewNote?: string; createdAt: string };
}

/** Whether a published application may be opened in an ordinary browser. */
export interface CodeAppPublicAccess {
  /**
   * Submitting and cancelling both return the whole record, so the caller can replace its copy.
   * `canManage` comes only with `getCodeAppPublicAccess`, next to this record, and has to be kept
   * separately.
   */
  allowed: boolean;
  publishing: boolean;
  /**
   * May be absent, so test it before reading `status`. Its presence does not mean that a decision
   * is still due: a rejected or cancelled review is reported here as well.
   */
  review?: { status: 'pending' | 'approved' | 'rejected' | 'cancelled' };
  /** `blocked`: the platform has closed public access. */
  mode: 'review' | 'blocked';
  reason?: string;
  published: boolean;
  deploymentUrl: string;
}

/** AI programming: projects, their sessions, releases and templates. */
export const codeTable = {
  listCodeProjects: operation('GET /api/enterprise/code/projects')
    .takes<undefined>()
    .returns<{ projects: CodeProject[]; deletedProjects: { id: string; name: string; deletedAt: number }[] }>(),
  listCollaborativeCodeProjects: operation('GET /api/enterprise/code/collaborative-projects')
    .takes<PageQuery & { search?: string }>()
    .returns<{ projects: CodeProject[]; pagination: Pagination }>(),
  createCodeProject: operation('POST /api/enterprise/code/projects')
    .takes<{ name: string; localPath?: string }>()
    .keyed()
    .returns<{ project: CodeProject }>(),
  updateCodeProject: operation('PATCH /api/enterprise/code/projects/:projectId')
    .takes<Partial<Pick<CodeProject, 'name' | 'description' | 'iconUrl'>>>()
    .returns<{ project: CodeProject }>(),
  getCodeProjectCollaboration: operation('GET /api/enterprise/code/projects/:projectId/collaboration')
    .takes<undefined>()
    .returns<CodeProjectCollaboration>(),
  addCodeProjectMember: operation('POST /api/enterprise/code/projects/:projectId/members')
    .takes<{ userId: string; role: CodeProjectRole }>()
    .unkeyed()
    .returns<{ member: { userId: string } }>(),
  listCodeProjectMemberCandidates: operation('GET /api/enterprise/code/projects/:projectId/member-candidates')
    .takes<undefined>()
    .returns<{ members: { userId: string; displayName: string }[] }>(),
  listCodeProjectActivity: operation('GET /api/enterprise/code/activity').takes<undefined>().returns<{ projects: CodeProjectActivity[] }>(),

  listCodeSessions: operation('GET /api/enterprise/code/projects/:projectId/sessions')
    .takes<{ limit?: number; cursor?: string }>()
    .returns<{ sessions: CodeSession[]; nextCursor: string; hasMore: boolean }>(),
  createCodeSession: operation('POST /api/enterprise/code/projects/:projectId/sessions')
    .takes<{ title?: string }>()
    .keyed()
    .returns<{ session: CodeSession }>(),
  updateCodeSessionTitle: operation(
    'PATCH /api/enterprise/code/projects/:projectId/sessions/:sessionId',
    (projectId: string, sessionId: string, title: string) => ({ path: { projectId, sessionId }, body: { title } }),
  ).returns<object>(),
  deleteCodeSession: operation('DELETE /api/enterprise/code/projects/:projectId/sessions/:sessionId').takes<undefined>().returns<object>(),
  markCodeSessionRead: operation('POST /api/enterprise/code/projects/:projectId/sessions/:sessionId/read')
    .takes<undefined>()
    .unkeyed()
    .returns<object>(),
  listCodeSessionMessages: operation(
    'GET /api/enterprise/code/projects/:projectId/sessions/:sessionId/messages',
    (projectId: string, sessionId: string, { limit, beforeCreatedAt, beforeId }: MessageQuery = {}) => ({
      path: { projectId, sessionId },
      query: { limit, beforeCreatedAt, beforeId },
    }),
  ).returns<{ messages: CodeSessionMessage[] }>(),
  /** Includes the process steps, which a page of messages may omit. */
  getCodeSessionMessage: operation('GET /api/enterprise/code/projects/:projectId/sessions/:sessionId/messages/:messageId')
    .takes<undefined>()
    .returns<{ message: CodeSessionMessage }>(),
  appendCodeSessionMessage: operation('POST /api/enterprise/code/projects/:projectId/sessions/:sessionId/messages')
    .takes<NewCodeSessionMessage>()
    .unkeyed()
    .returns<{ message: CodeSessionMessage; sessionTitle?: string }>(),
  getCodeSessionTaskState: operation('GET /api/enterprise/code/projects/:projectId/sessions/:sessionId/task-state')
    .takes<undefined>()
    .returns<{ replyStatus: CodeReplyStatus; message?: CodeSessionMessage }>(),
  /** `available`: one of the user's computers is online. `found`: one of them is running the task and will store its result. */
  stopCodeSessionTask: operation('POST /api/enterprise/code/projects/:projectId/sessions/:sessionId/stop')
    .takes<undefined>()
    .unkeyed()
    .returns<{ available: boolean; found?: boolean }>(),

  createCodeDevelopmentSession: operation('POST /api/enterprise/code/projects/:projectId/development-session')
    .takes<undefined>()
    .unkeyed()
    .returns<{ session: { token: string; appId: string } }>(),
  createCodeRuntimeSession: operation(
    'POST /api/enterprise/code/applications/:applicationId/runtime-session',
    (applicationId: string, url?: string) => ({
      path: { applicationId },
      body: { url },
    }),
  )
    .unkeyed()
    .returns<AppRuntimeSession>(),
  getCodeAssistantConfig: operation('GET /api/enterprise/code/assistant')
    .takes<undefined>()
    .returns<{ assistant?: Partial<CodeAssistantProfile> }>(),
  listCodeApiGroups: operation('GET /api/enterprise/code/api-groups').takes<undefined>().returns<{ groups: CodeApiGroup[] }>(),
  listCodeAllowedDomains: operation('GET /api/enterprise/code/allowed-domains')
    .takes<undefined>()
    .returns<{ domains: CodeAllowedDomain[] }>(),
  createCodeAllowedDomain: operation('POST /api/enterprise/code/allowed-domains')
    .takes<CodeAllowedDomainChanges>()
    .keyed()
    .returns<{ domain: CodeAllowedDomain }>(),
  updateCodeAllowedDomain: operation('PATCH /api/enterprise/code/allowed-domains/:id')
    .takes<CodeAllowedDomainChanges>()
    .returns<{ domain: CodeAllowedDomain }>(),
  deleteCodeAllowedDomain: operation('DELETE /api/enterprise/code/allowed-domains/:id').takes<undefined>().returns<object>(),

  listCodeReleases: operation('GET /api/enterprise/code/releases').takes<undefined>().returns<{ releases: CodeRelease[] }>(),
  checkCodeRelease: operation('POST /api/enterprise/code/releases/:releaseId/check')
    .takes<undefined>()
    .unkeyed()
    .returns<{ release: CodeRelease; checked: { status: string } }>(),
  deployCodeRelease: operation('POST /api/enterprise/code/releases/:releaseId/deploy')
    .takes<CodeDeployment>()
    .keyed()
    .returns<{ release: CodeRelease; deploymentStarted: boolean }>(),
  rollbackCodeRelease: operation('POST /api/enterprise/code/releases/:releaseId/rollback', (releaseId: string) => ({ path: { releaseId } }))
    .keyed()
    .returns<{ release: CodeRelease }>(),

  listCodeTemplates: operation('GET /api/enterprise/code/templates')
    .takes<PageQuery & { categoryId?: string; search?: string }>()
    .returns<{ templates: CodeTemplate[]; pagination?: Pagination }>(),
  listCodeTemplateCategories: operation('GET /api/enterprise/code/template-categories')
    .takes<undefined>()
    .returns<{ categories: CodeTemplateCategory[] }>(),
  getCodeTemplateCategoryCounts: operation('GET /api/enterprise/code/template-categories/counts')
    .takes<undefined>()
    .returns<{ total: number; categories: { categoryId: string; count: number }[] }>(),
  listCodeProjectTemplateSubmissions: operation('GET /api/enterprise/code/projects/:projectId/template-submissions')
    .takes<undefined>()
    .returns<{ templates: CodeTemplateSubmission[] }>(),
  rollbackCodeProjectTemplate: operation(
    'POST /api/enterprise/code/projects/:projectId/templates/:templateId/rollback',
    (projectId: string, templateId: string, versionId: string) => ({ path: { projectId, templateId }, body: { versionId } }),
  )
    .unkeyed()
    .returns<object>(),
  getCodeAppPublicAccess: operation('GET /api/enterprise/code/projects/:projectId/public-access')
    .takes<undefined>()
    .returns<{ access: CodeAppPublicAccess; canManage: boolean }>(),
  submitCodeAppPublicAccess: operation('POST /api/enterprise/code/projects/:projectId/public-access')
    .takes<undefined>()
    .unkeyed()
    .returns<{ access: CodeAppPublicAccess }>(),
  cancelCodeAppPublicAccess: operation('DELETE /api/enterprise/code/projects/:projectId/public-access')
    .takes<undefined>()
    .returns<{ access: CodeAppPublicAccess }>(),
};
