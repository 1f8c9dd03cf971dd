/*
 * Serves a team's approval templates: listing, drafting, publishing, switching on and off, copying
 * and deleting, plus cloning builtins. A record holds the draft at its top level and the published
 * content beside it, so saving a draft leaves the published copy alone until the next publication.
 * Operations that only read identify the caller, while validation and changes ask for a manager.
 * Content passes through checked before it is stored, and draftRevision protects saving and
 * publishing from stale clients.
 */
import { type ApprovalTemplateContent, type ApprovalTemplateDraft, approvalTemplatesTable } from '../../../../common/api/approval';
import { normalizeApprovalTemplate, templateNameProblem, templateProblem } from '../../../../common/approval';
import { company, type Team } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { builtins, contentOf } from './builtins';
import { seedTemplates, startTemplates } from './templateSeed';

/** The draft, together with the published version that requests use. */
export type StoredTemplate = ApprovalTemplateDraft & { published?: ApprovalTemplateContent };

export const approvalTemplates = (kit: ServerKit) =>
  teamRecords<StoredTemplate>(kit, 'approval-templates', '审批模板', { start: startTemplates, seed: seedTemplates });

export function serveTemplates(kit: ServerKit): void {
  const people = company(kit);
  const templates = approvalTemplates(kit);
  const answer = ({ published: _published, ...template }: StoredTemplate) => ({ template });
  // A new draft has neither published content nor a publishedVersionNo. Publishing relies on that
  // gap to recognize a first publication.
  const addDraft = (team: Team, content: ApprovalTemplateContent) =>
    answer(templates.add(team, { ...content, templateStatus: 'inactive', draftVersionNo: 1, draftRevision: 1 }));

  // Optimistic locking: the client sends back the revision it loaded. If the draft has reached 4
  // and the request still says 3, it gets the conflict; leaving the revision out conflicts too,
  // because undefined never equals a number.
  function findAtRevision(team: Team, id: string, revision: number | undefined): StoredTemplate {
    const stored = templates.find(team, id);
    if (stored.draftRevision !== revision)
      throw new Refusal(409, '模板草稿已被其他人修改，请返回列表后重新打开', 'DRAFT_REVISION_CONFLICT');
    return stored;
  }

  /** The content of a complete template whose audience exists. */
  function publishable(team: Team, sent: Partial<ApprovalTemplateContent> | undefined): ApprovalTemplateContent {
    const content = checked(sent, templateProblem);
    const { mode, departmentIds, archiveIds } = content.rules.visibility;
    // Both the id and the team must match, so a department or employee of another team counts as
    // unknown.
    const isKnown = (records: { id: string; teamId: string }[]) => (id: string) =>
      records.some(entry => entry.id === id && entry.teamId === team.id);
    const unknown = [
      ...departmentIds.filter(id => !isKnown(people.departments)(id)).map(id => `部门“${id}”`),
      ...archiveIds.filter(id => !isKnown(people.employees)(id)).map(id => `员工档案“${id}”`),
    ];
    // Unknown ids block only the selected mode. Leftover ids under another mode are kept without
    // complaint.
    if (mode === 'selected' && unknown.length > 0)
      throw new Refusal(400, `可见范围中的${unknown.join('、')}不存在，请核对 ID`, 'UNKNOWN_AUDIENCE');
    return content;
  }

  kit.serve(approvalTemplatesTable, {
    listApprovalTemplates: call => ({
      templates: templates
        .all(people.caller(call).team)
        .map(({ id, name, groupKey, templateStatus, publishedVersionNo, draftVersionNo, draftRevision, published, rules }) => {
          // The list shows the visibility that is in force, which is the published one. Before the
          // first publication the draft's own rules stand in for it.
          const visibilityMode = (published ?? { rules }).rules.visibility.mode;
          return { id, name, groupKey, templateStatus, publishedVersionNo, draftVersionNo, draftRevision, visibilityMode };
        }),
    }),
    getApprovalTemplateDraft: call => answer(templates.find(people.caller(call).team, call.params.id)),
    saveApprovalTemplateDraft(call) {
      const { team } = people.manager(call);
      const { id, draftRevision } = findAtRevision(team, call.params.id, call.body?.expectedDraftRevision);
      // Saving applies templateNameProblem, whereas publishing applies templateProblem through
      // publishable, so the two steps can accept different content.
      const content = checked(call.body, templateNameProblem);
      return answer(templates.change(team, id, { ...content, draftRevision: draftRevision + 1 }));
    },
    validateApprovalTemplate(call) {
      const { team } = people.manager(call);
      templates.find(team, call.params.id);
      // Checks the content in the request rather than the stored draft, and discards the result. A
      // problem reaches the client as the Refusal thrown on the way.
      publishable(team, call.body);
      return {};
    },
    publishApprovalTemplate(call) {
      const { team } = people.manager(call);
      const stored = findAtRevision(team, call.params.id, call.body?.draftRevision);
      const { id, draftVersionNo, draftRevision, publishedVersionNo, templateStatus } = stored;
      // The draft's number moves to the published side: a new template goes from draft 1 to
      // published 1 and draft 2, and the next publication gives 2 and 3. publishable is evaluated
      // before change is called, so a refused draft leaves the record as it was.
      return answer(
        templates.change(team, id, {
          published: publishable(team, stored),
          publishedVersionNo: draftVersionNo,
          draftVersionNo: draftVersionNo + 1,
          draftRevision: draftRevision + 1,
          // The first publication puts a template into use; later ones leave a disabled template disabled.
          templateStatus: publishedVersionNo ? templateStatus : 'active',
        }),
      );
    },
    setApprovalTemplateStatus(call) {
      const { team } = people.manager(call);
      const { id, published } = templates.find(team, call.params.id);
      // Any value other than 'active', including a missing body, switches the template off.
      const templateStatus = call.body?.status === 'active' ? 'active' : 'inactive';
      if (templateStatus === 'active' && !published) throw new Refusal(400, '请先发布模板，再启用', 'TEMPLATE_NOT_PUBLISHED');
      templates.change(team, id, { templateStatus });
      return {};
    },
    copyApprovalTemplate(call) {
      const { team } = people.manager(call);
      // Copies the draft, not the published content. The fixed field list in checked drops the
      // original's id, counters, status and published copy.
      const content = checked(templates.find(team, call.params.id), templateNameProblem);
      return addDraft(team, { ...content, name: `${content.name}（副本）` });
    },
    deleteApprovalTemplate(call) {
      const { team } = people.manager(call);
      if (templates.find(team, call.params.id).templateStatus === 'active')
        throw new Refusal(409, '请先停用模板，再删除', 'TEMPLATE_ACTIVE');
      templates.remove(team, call.params.id);
      return {};
    },
    listApprovalBuiltins(call) {
      people.caller(call);
      return { templates: builtins.map(({ fields: _fields, flow: _flow, ...shown }) => shown) };
    },
    cloneApprovalBuiltin(call) {
      const { team } = people.manager(call);
      const builtin = builtins.find(entry => entry.key === call.params.key);
      if (!builtin) throw new Refusal(404, '内置模板不存在', 'NOT_FOUND');
      return addDraft(team, contentOf(builtin));
    },
  });
}

/** Validates a template's content and converts it to the current format; ids, revisions and status are set by the server. */
function checked(sent: Partial<ApprovalTemplateContent> = {}, problemOf: typeof templateProblem): ApprovalTemplateContent {
  // Normalizing comes first so that problemOf judges the current format even when the record holds
  // the older one. The name is trimmed before the check, so surrounding spaces are neither judged
  // nor stored.
  const { name, icon, groupKey, printLayout, form, rules, flow } = normalizeApprovalTemplate(sent);
  const content = { name: name.trim(), icon, groupKey, printLayout, form, rules, flow };
  const problem = problemOf(content);
  if (problem) throw new Refusal(400, problem, 'INVALID_TEMPLATE');
  return content;
}
