/*
 * Maps operation names to the HTTP method and path of the requests for code projects, their
 * sessions, releases, templates and public access. The entries state no input or response types.
 * Four of them pass a function that sorts positional arguments into path, query and body; its path
 * keys must match the placeholders in the path text. For example, `updateCodeSessionTitle` called
 * with 'p1', 's1' and 'Login' gives path `{ projectId: 'p1', sessionId: 's1' }` and body `{ title:
 * 'Login' }`.
 */
import { operation } from './contract';

/**
 * Input of `listCodeSessionMessages`, which copies the fields by name. A field added here reaches
 * the request only once it is also in that function's parameter list and its `query` object. The
 * argument defaults to `{}`, so a call with just the two ids yields a query of three undefined
 * values.
 */
interface MessageQuery {
  /**
   * Neither a default nor an upper bound is applied here; the value goes into the query as given.
   */
  limit?: number;
  /**
   * Belongs with `beforeId`: two messages can share a creation time, and then only the id tells
   * which of them the page should start before.
   */
  beforeCreatedAt?: string;
  beforeId?: string;
}

/** AI programming: projects, their sessions, releases and templates. */
export const codeTable = {
  listCodeProjects: operation('GET /api/enterprise/code/projects'),
  listCollaborativeCodeProjects: operation('GET /api/enterprise/code/collaborative-projects'),
  createCodeProject: operation('POST /api/enterprise/code/projects'),
  updateCodeProject: operation('PATCH /api/enterprise/code/projects/:projectId'),
  getCodeProjectCollaboration: operation('GET /api/enterprise/code/projects/:projectId/collaboration'),
  addCodeProjectMember: operation('POST /api/enterprise/code/projects/:projectId/members'),
  listCodeProjectMemberCandidates: operation('GET /api/enterprise/code/projects/:projectId/member-candidates'),
  listCodeProjectActivity: operation('GET /api/enterprise/code/activity'),

  listCodeSessions: operation('GET /api/enterprise/code/projects/:projectId/sessions'),
  createCodeSession: operation('POST /api/enterprise/code/projects/:projectId/sessions'),
  updateCodeSessionTitle: operation(
    'PATCH /api/enterprise/code/projects/:projectId/sessions/:sessionId',
    (projectId: string, sessionId: string, title: string) => ({ path: { projectId, sessionId }, body: { title } }),
  ),
  deleteCodeSession: operation('DELETE /api/enterprise/code/projects/:projectId/sessions/:sessionId'),
  markCodeSessionRead: operation('POST /api/enterprise/code/projects/:projectId/sessions/:sessionId/read'),
  listCodeSessionMessages: operation(
    'GET /api/enterprise/code/projects/:projectId/sessions/:sessionId/messages',
    (projectId: string, sessionId: string, { limit, beforeCreatedAt, beforeId }: MessageQuery = {}) => ({
      path: { projectId, sessionId },
      query: { limit, beforeCreatedAt, beforeId },
    }),
  ),
  appendCodeSessionMessage: operation('POST /api/enterprise/code/projects/:projectId/sessions/:sessionId/messages'),
  getCodeSessionTaskState: operation('GET /api/enterprise/code/projects/:projectId/sessions/:sessionId/task-state'),
  stopCodeSessionTask: operation('POST /api/enterprise/code/projects/:projectId/sessions/:sessionId/stop'),

  createCodeDevelopmentSession: operation('POST /api/enterprise/code/projects/:projectId/development-session'),
  createCodeRuntimeSession: operation(
    'POST /api/enterprise/code/applications/:applicationId/runtime-session',
    (applicationId: string, url?: string) => ({
      path: { applicationId },
      body: { url },
    }),
  ),
  getCodeAssistantConfig: operation('GET /api/enterprise/code/assistant'),
  listCodeApiGroups: operation('GET /api/enterprise/code/api-groups'),
  listCodeAllowedDomains: operation('GET /api/enterprise/code/allowed-domains'),
  createCodeAllowedDomain: operation('POST /api/enterprise/code/allowed-domains'),
  updateCodeAllowedDomain: operation('PATCH /api/enterprise/code/allowed-domains/:id'),
  deleteCodeAllowedDomain: operation('DELETE /api/enterprise/code/allowed-domains/:id'),

  listCodeReleases: operation('GET /api/enterprise/code/releases'),
  checkCodeRelease: operation('POST /api/enterprise/code/releases/:releaseId/check'),
  deployCodeRelease: operation('POST /api/enterprise/code/releases/:releaseId/deploy'),
  rollbackCodeRelease: operation('POST /api/enterprise/code/releases/:releaseId/rollback'),

  listCodeTemplates: operation('GET /api/enterprise/code/templates'),
  listCodeTemplateCategories: operation('GET /api/enterprise/code/template-categories'),
  getCodeTemplateCategoryCounts: operation('GET /api/enterprise/code/template-categories/counts'),
  listCodeProjectTemplateSubmissions: operation('GET /api/enterprise/code/projects/:projectId/template-submissions'),
  rollbackCodeProjectTemplate: operation(
    'POST /api/enterprise/code/projects/:projectId/templates/:templateId/rollback',
    (projectId: string, templateId: string, versionId: string) => ({ path: { projectId, templateId }, body: { versionId } }),
  ),
  getCodeAppPublicAccess: operation('GET /api/enterprise/code/projects/:projectId/public-access'),
  submitCodeAppPublicAccess: operation('POST /api/enterprise/code/projects/:projectId/public-access'),
  cancelCodeAppPublicAccess: operation('DELETE /api/enterprise/code/projects/:projectId/public-access'),
};
