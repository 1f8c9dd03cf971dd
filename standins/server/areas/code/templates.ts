/*
 * Offers a plaza of templates, made of a fixed platform set and the enabled versions of teams'
 * projects, and takes versions from submission to review. Clients, devices and the operator's page
 * all work on one stored list of versions. `submit` puts a new version at the front as pending,
 * and only the operator's action enables or rejects it. `toSubmission` relies on that newest-first
 * order.
 */
import { randomUUID } from 'node:crypto';
import { strToU8, zipSync } from 'fflate';
import { type CodeTemplate, type CodeTemplateStatus, type CodeTemplateSubmission, codeTable } from '../../../../common/api/code';
import { company } from '../../company';
import { html, Refusal, Reply, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { readStored } from '../../storage';
import { deviceHub } from '../device/hub';
import { codeAccess } from '../team/codeAccess';
import { codeProjects } from './projects';
import { listPage, smallService } from './smallService';

/** One version of a project's template. A project has one template, and at most one version of it is enabled. */
interface Version {
  id: string;
  projectId: string;
  /**
   * Counts from 1 within the project, in order of submission.
   */
  version: number;
  name: string;
  categoryId: string;
  description: string;
  artifactUrl: string;
  /**
   * Starts as pending and becomes enabled or rejected on review; an enabled version becomes
   * disabled when another version of its project is approved.
   */
  status: CodeTemplateStatus;
  /**
   * Holds the rollback request while pending and the operator's reason after a rejection; approval
   * leaves it as it was.
   */
  reviewNote?: string;
  createdAt: string;
}

const device = '/api/desktop-agent/code';
const categories = [
  { id: 'general', name: '通用' },
  { id: 'stores', name: '门店经营' },
  { id: 'office', name: '办公协作' },
];
const platformTemplates = [
  { id: 'starter', name: '简单清单', description: '只有一张清单的最小应用，不需要安装依赖', categoryId: 'general', colour: '#2563eb' },
  { id: 'tasting-notes', name: '品鉴记录', description: '随手记下每一批茶样的品鉴结论', categoryId: 'stores', colour: '#16a34a' },
  { id: 'meeting-actions', name: '会议待办', description: '把会上定下的事项列成一页', categoryId: 'office', colour: '#ea580c' },
];

const categoryNameOf = (categoryId: string) => categories.find(({ id }) => id === categoryId)?.name ?? '';
const templateVersions = ({ records }: ServerKit) => records.list<Version>('codeTemplateVersions');

/** The template plaza, and the versions that teams submit to it. */
export function serveTemplates(kit: ServerKit) {
  const people = company(kit);
  const { ofCaller, ofDevice } = codeProjects(kit);
  const versions = templateVersions(kit);
  const versionsOf = (projectId: string) => versions.filter(version => version.projectId === projectId);
  // Filtered anew on each use, because a review can change a status at any time.
  const enabled = () => versions.filter(({ status }) => status === 'enabled');

  // A submitted template appears under its version's id, so its id in the plaza changes when a
  // newer version is approved.
  const plaza = (): CodeTemplate[] =>
    [...enabled(), ...platformTemplates].map(({ id, name, description, categoryId }) => ({
      id,
      name,
      description,
      categoryId,
      categoryName: categoryNameOf(categoryId),
    }));

  function submit(fields: Pick<Version, 'projectId' | 'name' | 'categoryId' | 'description' | 'artifactUrl' | 'reviewNote'>) {
    const earlier = versionsOf(fields.projectId);
    // One pending version per project, which also blocks a rollback while another version waits.
    if (earlier.some(({ status }) => status === 'pending')) throw new Refusal(409, '该模板已有版本在审核中', 'TEMPLATE_PENDING');
    // `fields` is spread first because a rollback passes a whole old version, whose id, number,
    // status and date must be replaced. With v1 disabled and v2 enabled, rolling back to v1
    // creates a pending v3 with the artifact of v1.
    const version: Version = {
      ...fields,
      id: randomUUID(),
      version: earlier.length + 1,
      status: 'pending',
      createdAt: new Date().toISOString(),
    };
    versions.unshift(version);
    kit.records.save();
    return version;
  }
  const historyOf = (projectId: string) => versionsOf(projectId).map((version, _at, all) => toSubmission(version, all));

  kit.serve(codeTable, {
    listCodeTemplateCategories(call) {
      people.caller(call);
      return { categories };
    },
    getCodeTemplateCategoryCounts(call) {
      people.caller(call);
      const all = plaza();
      // An entry with an unknown category counts in the total but in none of these.
      const counts = categories.map(({ id }) => ({ categoryId: id, count: all.filter(({ categoryId }) => categoryId === id).length }));
      return { total: all.length, categories: counts };
    },
    listCodeTemplates(call) {
      people.caller(call);
      const { categoryId, search } = call.filters;
      const found = plaza().filter(
        entry => (!categoryId || entry.categoryId === categoryId) && matches(search, entry.name, entry.description),
      );
      const { items, pagination } = pageOf(found, call);
      return { templates: items, pagination };
    },
    listCodeProjectTemplateSubmissions: call => ({ templates: historyOf(ofCaller(call).project.id) }),
    rollbackCodeProjectTemplate(call) {
      const { member, project } = ofCaller(call);
      codeAccess(kit).requirePublishing(member); // a rollback submits a version too
      const earlier = versionsOf(project.id).find(({ id }) => id === call.body?.versionId);
      // An unknown id gives undefined, which is refused here as well, like a pending, rejected or
      // enabled version.
      if (earlier?.status !== 'disabled') throw new Refusal(409, '该版本不能回滚', 'ROLLBACK_UNAVAILABLE');
      submit({ ...earlier, reviewNote: `申请回滚到 v${earlier.version}` });
      return {};
    },
  });

  kit.on(`GET ${device}/projects/:projectId/template-submissions`, call => ({ submissions: historyOf(ofDevice(call).project.id) }));
  kit.on(`POST ${device}/projects/:projectId/template-submissions`, call => {
    const { member, project } = ofDevice(call);
    codeAccess(kit).requirePublishing(member);
    const projectId = project.id;
    const { name, categoryId, description, artifactUrl } = call.body ?? {};
    readStored(kit, String(artifactUrl));
    return { submission: submit({ projectId, name, categoryId, description, artifactUrl }), message: '模板已提交，等待平台审核' };
  });
  kit.on(`GET ${device}/templates/:templateId/download`, ({ token, params: { templateId } }) => {
    if (!deviceHub(kit).deviceOf(token)) throw new Refusal(401, '设备凭证无效', 'DEVICE_UNAUTHORIZED');
    const submitted = enabled().find(({ id }) => id === templateId);
    const own = platformTemplates.find(({ id }) => id === templateId);
    // A submitted version is sent as it was stored, while a platform package is zipped anew for
    // each request. The id of a version that has since been disabled matches neither and ends in
    // the 404.
    const zip = submitted ? readStored(kit, submitted.artifactUrl).content : own && platformPackage(own.colour);
    if (!zip) throw new Refusal(404, '模板不存在或已下架', 'NOT_FOUND');
    return new Reply(zip, { headers: { 'content-type': 'application/zip' } });
  });
  serveReview(kit);
}

/**
 * Combines one version with the state of the whole template. With v1 enabled and v2 pending, both
 * entries say enabled on the outside, and only the inner `version` tells them apart. `all` must be
 * newest first and not empty: its first entry gives the status when none is enabled, its last the
 * template's creation date.
 */
function toSubmission(entry: Version, all: Version[]): CodeTemplateSubmission {
  const { id, projectId, name, description, categoryId, version, status, reviewNote, createdAt } = entry;
  const current = all.find(other => other.status === 'enabled');
  return {
    id: `template-${projectId}`,
    name,
    description,
    categoryName: categoryNameOf(categoryId),
    status: current ? 'enabled' : all[0].status,
    currentVersionId: current?.id,
    createdAt: all[all.length - 1].createdAt,
    version: { id, version, status, reviewNote, createdAt },
  };
}

/** A small application with a placeholder for its name. */
function platformPackage(colour: string) {
  // The placeholder stays in the zipped page as it is; nothing here fills it in.
  const files = Object.entries({ ...smallService, 'public/index.html': listPage('{{appName}}', colour) });
  // `zipSync` takes bytes, so each text is encoded first; the slash in a path becomes a folder in
  // the archive.
  return Buffer.from(zipSync(Object.fromEntries(files.map(([path, text]) => [path, strToU8(text)]))));
}

function serveReview(kit: ServerKit) {
  const versions = templateVersions(kit);
  kit.operator.section('模板审核', () => {
    const forms = versions
      .filter(({ status }) => status === 'pending')
      .map(
        ({ id, name, version }) => html`<form method="post" action="/operator/code-template"><input type="hidden" name="id" value="${id}">
            ${name} v${version} <input name="note" placeholder="驳回原因">
            <button name="status" value="approved">通过</button> <button class="quiet" name="status" value="rejected">驳回</button></form>`,
      );
    return html`${forms.length ? forms : '没有等待审核的模板。'}`;
  });
  kit.operator.action('code-template', ({ id, status, note }) => {
    // Checking for pending again keeps an outdated page or a second click from changing a decision
    // already made.
    const found = versions.find(entry => entry.id === id && entry.status === 'pending');
    if (!found) return '投稿不存在';
    if (status === 'approved') {
      // Must run before the new version is enabled, or it would disable that one too. This keeps
      // at most one enabled version per project.
      for (const other of versions) if (other.projectId === found.projectId && other.status === 'enabled') other.status = 'disabled';
      found.status = 'enabled';
    } else Object.assign(found, { status: 'rejected', reviewNote: note || '未通过平台审核' });
    kit.records.save();
    return `“${found.name}”${status === 'approved' ? '已通过' : '已驳回'}`;
  });
}
