import { randomUUID } from 'node:crypto';
import { strToU8, zipSync } from 'fflate';
import { type CodeDeployment, type CodeRelease, codeTable } from '../../../../common/api/code';
import { company } from '../../company';
import { type Area, type Call, html, Refusal, Reply } from '../../kit';
import { readStored, storeFile } from '../../storage';
import { deviceHub } from '../device/hub';
import { codeProjects } from './projects';
import { publishedSites, siteFiles } from './publishedSites';
import { codeReleases, type StoredRelease } from './releases';
import { codeRepositories } from './repositories';
import { smallService } from './smallService';

const base = '/api/desktop-agent/code';
const project = `${base}/projects/:projectId`;
const maxArtifact = 100 * 1024 ** 2;
const maxBundle = 1024 ** 3;
const keptForRollback = 3;

interface Submission {
  id: string;
  projectId: string;
  name: string;
  categoryId: string;
  description: string;
  artifactUrl: string;
  status: 'pending' | 'approved' | 'rejected';
  createdAt: string;
}

/** Where applications go: their shared code, releases with the sites that they serve, and templates. */
export const codePublishing: Area = kit => {
  const { records } = kit;
  const people = company(kit);
  const hub = deviceHub(kit);
  const { projects, ofDevice } = codeProjects(kit);
  const repositories = codeRepositories(kit);
  const sites = publishedSites(kit);
  const releases = codeReleases(kit);
  const submissions = records.list<Submission>('codeTemplateSubmissions');
  const uploads = new Map<string, number>();
  const now = () => new Date().toISOString();

  /** One credential, one file. */
  function permit(fileName: unknown, size: unknown, maxSize: number) {
    if (Number(size) > maxSize) throw new Refusal(413, '文件超过大小限制', 'FILE_TOO_LARGE');
    const key = randomUUID();
    uploads.set(key, maxSize);
    const name = String(fileName || 'file');
    const accessUrl = `${kit.origin()}/files/${key}/${encodeURIComponent(name)}`;
    return { credential: { uploadUrl: `${kit.origin()}/code-uploads`, method: 'POST', formData: { key, name }, accessUrl, maxSize } };
  }
  kit.on('POST /code-uploads', async ({ form }) => {
    const key = String(form?.get('key') ?? '');
    const file = form?.get('file');
    const maxSize = uploads.get(key);
    if (maxSize === undefined) throw new Refusal(403, '上传凭证无效或已过期', 'INVALID_POLICY');
    if (!(file instanceof Blob)) throw new Refusal(400, '缺少文件', 'NO_FILE');
    if (file.size > maxSize) throw new Refusal(413, '文件超过大小限制', 'FILE_TOO_LARGE');
    uploads.delete(key);
    storeFile(kit, String(form?.get('name')), Buffer.from(await file.arrayBuffer()), file.type, key);
    return {};
  });

  const repositoryOf = async (projectId: string) => {
    const headCommitSha = await repositories.headOf(projectId);
    return { defaultBranch: 'main', ...(headCommitSha && { headCommitSha }) };
  };
  kit.on(`GET ${project}/repository`, async call => ({ repository: await repositoryOf(ofDevice(call).project.id) }));
  kit.on(`POST ${project}/repository-upload-credential`, call => {
    ofDevice(call);
    return permit(call.body?.fileName, call.body?.size, maxBundle);
  });
  kit.on(`POST ${project}/repository/push`, async call => {
    const { id } = ofDevice(call).project;
    const { expectedHeadCommitSha = '', headCommitSha = '', bundleUrl = '' } = call.body ?? {};
    const { content } = readStored(kit, String(bundleUrl));
    await repositories.push(id, { expected: String(expectedHeadCommitSha), head: String(headCommitSha), bundle: content });
    return { repository: await repositoryOf(id), push: { beforeCommitSha: expectedHeadCommitSha, afterCommitSha: headCommitSha } };
  });
  kit.on(`GET ${project}/repository/bundle`, async call => {
    const { id } = ofDevice(call).project;
    if (!(await repositories.headOf(id))) throw new Refusal(404, '云端仓库还没有代码', 'REPOSITORY_EMPTY');
    return new Reply(await repositories.bundle(id), { headers: { 'content-type': 'application/octet-stream' } });
  });

  const releasesOf = (projectId: string) => releases.filter(release => release.projectId === projectId);
  function toRelease({ sitePort, artifactUrl: _artifact, ...release }: StoredRelease): CodeRelease {
    const earlier = releasesOf(release.projectId).filter(({ status }) => status === 'archived');
    const rollbackAvailable = earlier.slice(0, keptForRollback).some(({ id }) => id === release.id);
    return { ...release, rollbackAvailable, deploymentUrl: sitePort ? `http://127.0.0.1:${sitePort}/` : '' };
  }

  /** Serves what a package already holds; nothing is built here. */
  async function deploy(release: StoredRelease, deployment: Partial<CodeDeployment>) {
    const { artifactUrl = '', applicationType = '', sourceSubdir = '', dockerfilePath = '', port = 0, sourceCommitSha = '' } = deployment;
    Object.assign(release, { artifactUrl, applicationType, sourceSubdir, dockerfilePath, port, sourceCommitSha });
    const failure = await show(release).catch((error: Error) => `发布包无法读取：${error.message}`);
    if (failure) Object.assign(release, { status: 'failed', deploymentStatus: 'failed', deploymentError: failure });
    else {
      for (const other of releasesOf(release.projectId)) if (other.status === 'active') other.status = 'archived';
      Object.assign(release, { status: 'active', deploymentStatus: 'ready', deploymentError: undefined, publishedAt: now() });
    }
    records.save();
    return release;
  }
  async function show(release: StoredRelease) {
    const { content } = readStored(kit, release.artifactUrl ?? '');
    const files = siteFiles(content, release.applicationType === 'service');
    if (!files) return '开发服务器不构建应用，只能打开不需要构建的页面';
    const before = releasesOf(release.projectId).find(({ sitePort }) => sitePort)?.sitePort;
    release.sitePort = await sites.open(release.projectId, files, before);
    return '';
  }
  // The sites are there again after a restart.
  for (const release of releases)
    if (release.status === 'active')
      show(release).then(
        () => records.save(),
        () => {}, // its package was deleted
      );

  function addRelease(projectId: string, releaseNotes: string) {
    const release: StoredRelease = {
      id: randomUUID(),
      projectId,
      version: Math.max(0, ...releasesOf(projectId).map(({ version }) => version)) + 1,
      status: 'publishing',
      deploymentStatus: 'building',
      hostingProvider: 'vivor',
      hostingDeploymentId: randomUUID(),
      releaseNotes,
      createdAt: now(),
    };
    releases.unshift(release);
    return release;
  }

  kit.on(`POST ${project}/release-upload-credential`, call => {
    ofDevice(call);
    return permit(call.body?.fileName, call.body?.size, maxArtifact);
  });
  kit.on(`POST ${project}/releases`, async call => {
    const { id } = ofDevice(call).project;
    const deployment = call.body ?? {};
    if (deployment.sourceCommitSha !== (await repositories.headOf(id)))
      throw new Refusal(409, '云端代码已有更新，请先同步应用代码', 'CODE_REPOSITORY_SYNC_REQUIRED');
    const release = addRelease(id, String(deployment.releaseNote ?? ''));
    const answer = { release: toRelease(release), deploymentStarted: true };
    await deploy(release, deployment);
    return answer;
  });
  kit.on(`GET ${project}/releases`, call => {
    const { id } = ofDevice(call).project;
    const withErrors = call.query.get('includeErrors') !== 'false';
    const found = releasesOf(id).slice(0, Number(call.query.get('limit')) || 20);
    return {
      releases: found
        .map(toRelease)
        .map(({ deploymentError, ...release }) => ({ ...release, ...(withErrors && deploymentError && { error: deploymentError }) })),
      publicAccess: { status: 'not_applied' },
    };
  });

  /** A release of the caller's team. */
  function releaseOf(call: Pick<Call, 'token' | 'params'>) {
    const { team } = people.caller(call);
    const found = releases.find(({ id }) => id === call.params.releaseId);
    if (!found || !projects.all(team).some(({ id }) => id === found.projectId)) throw new Refusal(404, '发布版本不存在', 'NOT_FOUND');
    return found;
  }
  kit.serve(codeTable, {
    listCodeReleases(call) {
      const own = new Set(projects.all(people.caller(call).team).map(({ id }) => id));
      return { releases: releases.filter(({ projectId }) => own.has(projectId)).map(toRelease) };
    },
    checkCodeRelease(call) {
      const release = toRelease(releaseOf(call));
      return { release, checked: { status: release.deploymentStatus ?? 'building' } };
    },
    async deployCodeRelease(call) {
      const release = await deploy(releaseOf(call), call.body ?? {});
      return { release: toRelease(release), deploymentStarted: release.status === 'active' };
    },
    async rollbackCodeRelease(call) {
      const earlier = releaseOf(call);
      if (!toRelease(earlier).rollbackAvailable) throw new Refusal(409, '该版本不能回滚', 'ROLLBACK_UNAVAILABLE');
      return { release: toRelease(await deploy(addRelease(earlier.projectId, `回滚到 v${earlier.version}`), earlier)) };
    },
  });

  kit.on(`GET ${project}/template-submissions`, call => {
    const { id } = ofDevice(call).project;
    return { submissions: submissions.filter(({ projectId }) => projectId === id) };
  });
  kit.on(`POST ${project}/template-submissions`, call => {
    const { id: projectId } = ofDevice(call).project;
    const { name, categoryId, description, artifactUrl } = call.body ?? {};
    readStored(kit, String(artifactUrl));
    const submission: Submission = {
      id: randomUUID(),
      projectId,
      name,
      categoryId,
      description,
      artifactUrl,
      status: 'pending',
      createdAt: now(),
    };
    submissions.unshift(submission);
    records.save();
    return { submission };
  });
  kit.on(`GET ${base}/templates/:templateId/download`, call => {
    if (!hub.deviceOf(call.token)) throw new Refusal(401, '设备凭证无效', 'DEVICE_UNAUTHORIZED');
    const approved = submissions.find(({ id, status }) => id === call.params.templateId && status === 'approved');
    if (!approved && call.params.templateId !== 'starter') throw new Refusal(404, '模板不存在或已下架', 'NOT_FOUND');
    const zip = approved ? readStored(kit, approved.artifactUrl).content : Buffer.from(starterTemplate());
    return new Reply(zip, { headers: { 'content-type': 'application/zip' } });
  });

  kit.operator.section('模板审核', () => {
    const forms = submissions
      .filter(({ status }) => status === 'pending')
      .map(
        ({ id, name }) => html`<form method="post" action="/operator/code-template"><input type="hidden" name="id" value="${id}">${name}
            <button name="status" value="approved">通过</button> <button name="status" value="rejected">驳回</button></form>`,
      );
    return html`${forms.length ? forms : '没有等待审核的模板。'}`;
  });
  kit.operator.action('code-template', ({ id, status }) => {
    const found = submissions.find(entry => entry.id === id);
    if (!found) return '投稿不存在';
    found.status = status === 'approved' ? 'approved' : 'rejected';
    records.save();
    return `“${found.name}”${found.status === 'approved' ? '已通过' : '已驳回'}`;
  });
};

/** A small application with its name to fill in. */
const starterTemplate = () => {
  const page = '<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>{{appName}}</title><h1>{{appName}}</h1></html>';
  const files = Object.entries({ ...smallService, 'public/index.html': page });
  return zipSync(Object.fromEntries(files.map(([path, text]) => [path, strToU8(text)])));
};
