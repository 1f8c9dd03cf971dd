/*
 * Turns an uploaded package into a site on a local port and records how that went in a list of
 * releases. A client gets a credential, uploads the file and posts its address; addRelease then
 * enters the release, deploy starts a job, advance follows the job, and finish opens the site or
 * notes the failure. A rollback takes the same path with the package of an archived release. The
 * handlers share that one list, change its entries in place and then save the records. Cloud code
 * is uploaded with the same kind of credential, and a release posted by a device must name its
 * newest commit.
 */
import { randomUUID } from 'node:crypto';
import { type CodeDeployment, type CodeRelease, codeTable } from '../../../../common/api/code';
import { company } from '../../company';
import { type Job, jobs } from '../../jobs';
import { type Area, type Call, Refusal, Reply, type ServerKit } from '../../kit';
import { readStored, storeFile } from '../../storage';
import { codeAccess } from '../team/codeAccess';
import { codeProjects } from './projects';
import { servePublicAccess } from './publicAccess';
import { publishedSites, siteFiles } from './publishedSites';
import { codeReleases, type StoredRelease } from './releases';
import { codeRepositories } from './repositories';
import { serveTemplates } from './templates';

const project = '/api/desktop-agent/code/projects/:projectId';
const maxArtifact = 100 * 1024 ** 2;
const maxBundle = 1024 ** 3;
/**
 * Counts archived releases that have a package, not versions: with v5 active and v4 to v1
 * archived, v4, v3 and v2 can be rolled back to and v1 can't.
 */
const keptForRollback = 3;
/** What a release is in from which percentage on. */
const stages = [
  [0, 'queued'],
  [20, 'building'],
  [60, 'deploying'],
  [90, 'ready'],
] as const;

/** Publishing an application: its cloud code, its releases and their sites, and templates. */
export const codePublishing: Area = kit => {
  const { records } = kit;
  const people = company(kit);
  const { projects, ofCaller, ofDevice } = codeProjects(kit);
  const repositories = codeRepositories(kit);
  const sites = publishedSites(kit);
  const releases = codeReleases(kit);
  const publicAccess = servePublicAccess(kit);
  serveTemplates(kit);
  // Packages and bundles share this function, and with it one table of open credentials and one
  // upload route.
  const permit = serveUploads(kit);
  serveRepositories(kit, repositories, permit);
  const now = () => new Date().toISOString();

  const releasesOf = (projectId: string) => releases.filter(release => release.projectId === projectId);
  // Makes the form that clients see. The port, the package's address and the job stay behind; the
  // site's address and the rollback flag are worked out anew each time, since the flag changes as
  // later releases are archived.
  function toRelease({ sitePort, artifactUrl: _artifact, jobId: _job, ...release }: StoredRelease): CodeRelease {
    // Releases without a package are dropped before the slice, so they take up none of the places.
    const earlier = releasesOf(release.projectId).filter(({ status, artifactUrl }) => status === 'archived' && artifactUrl);
    const rollbackAvailable = earlier.slice(0, keptForRollback).some(({ id }) => id === release.id);
    return { ...release, rollbackAvailable, deploymentUrl: sitePort ? `http://127.0.0.1:${sitePort}/` : '' };
  }

  const desk = jobs(kit);
  desk.kind('code-release', { title: '发布应用', seconds: 4, failure: '构建失败：依赖没有安装成功', onChange: advance });

  /** Starts to build a package; the release goes live, or fails, when that has ended. */
  function deploy(release: StoredRelease, deployment: Partial<CodeDeployment>) {
    // A rollback passes a whole earlier release here. Picking these six fields keeps its id,
    // version and status out of the new one.
    const { artifactUrl = '', applicationType = '', sourceSubdir = '', dockerfilePath = '', port = 0, sourceCommitSha = '' } = deployment;
    Object.assign(release, { artifactUrl, applicationType, sourceSubdir, dockerfilePath, port, sourceCommitSha });
    Object.assign(release, { status: 'publishing', deploymentStatus: 'queued', deploymentError: undefined });
    // A retry replaces the old job's id, so advance no longer finds a release for that job.
    release.jobId = desk.start('code-release').id;
    records.save();
    return release;
  }
  async function advance({ id, status, progress, error }: Job) {
    const release = releases.find(({ jobId }) => jobId === id);
    if (!release) return;
    // Whatever isn't running has ended. On success there is no error, and finish falls back to its
    // empty string.
    if (status !== 'running') return finish(release, error);
    // Takes the last stage whose start has been reached: 65 passes 0, 20 and 60 but not 90, which
    // gives 'deploying'. The first stage starts at 0, so there is a match from 0 upwards.
    release.deploymentStatus = stages.findLast(([from]) => progress >= from)![1];
    records.save();
  }
  /** Serves the pages of a package; its own programs are never run here. */
  async function finish(release: StoredRelease, error = '') {
    // A failure can come from the job, from the sentence that show returns or from an error it
    // throws. If the job failed, show isn't called.
    const failure = error || (await show(release).catch((error: Error) => `发布包无法构建：${error.message}`));
    // The other releases aren't touched here, so the version that was online stays active.
    if (failure) Object.assign(release, { status: 'failed', deploymentStatus: 'failed', deploymentError: failure });
    else {
      // Runs only once the new site is open, and before this release becomes active, so that the
      // project has one active release.
      for (const other of releasesOf(release.projectId)) if (other.status === 'active') other.status = 'archived';
      Object.assign(release, { status: 'active', deploymentStatus: 'ready', deploymentError: undefined, publishedAt: now() });
      publicAccess.reviewAgain(release.projectId);
    }
    records.save();
  }
  // Returns an empty string on success and otherwise the reason. Being async, it turns an error
  // thrown by readStored into a rejection, which both callers handle.
  async function show(release: StoredRelease) {
    const { content } = readStored(kit, release.artifactUrl ?? '');
    const files = await siteFiles(content, release.applicationType === 'service');
    if (!files) return '发布包里没有 index.html，开发服务器无法打开这个应用';
    // Looks for a port that a release of this project already has, so that the address stays the
    // same across versions and restarts.
    const before = releasesOf(release.projectId).find(({ sitePort }) => sitePort)?.sitePort;
    release.sitePort = await sites.open(release.projectId, files, before);
    return '';
  }
  // Reopens the sites of active releases after a restart.
  for (const release of releases)
    if (release.status === 'active')
      show(release).then(
        () => records.save(),
        () => {}, // its package was deleted
      );

  function addRelease(projectId: string, releaseNotes: string) {
    // Nothing is awaited between this check and the unshift below, so two requests at once can't
    // both get past it.
    if (releasesOf(projectId).some(({ status }) => status === 'publishing'))
      throw new Refusal(409, '当前应用正在发布，请等待本次发布完成后再试', 'RELEASE_RUNNING');
    // The 0 covers a project without releases, whose first version is 1. With versions 1 and 2 the
    // next is 3.
    const release: StoredRelease = {
      id: randomUUID(),
      projectId,
      version: Math.max(0, ...releasesOf(projectId).map(({ version }) => version)) + 1,
      status: 'publishing',
      deploymentStatus: 'created',
      hostingProvider: 'vivor',
      hostingDeploymentId: randomUUID(),
      releaseNotes,
      createdAt: now(),
    };
    // Newest first is what the rest relies on: the limit of the list, the choice of versions for a
    // rollback and the search for a port.
    releases.unshift(release);
    return release;
  }

  kit.on(`POST ${project}/release-upload-credential`, call => {
    codeAccess(kit).requirePublishing(ofDevice(call).member);
    return permit(call.body?.fileName, call.body?.size, maxArtifact);
  });
  kit.on(`POST ${project}/releases`, async call => {
    const { member, project } = ofDevice(call);
    codeAccess(kit).requirePublishing(member);
    const { id } = project;
    const deployment = call.body ?? {};
    // Both sides are an empty string when the project has no cloud code and the client says so. A
    // body without the field is refused even then.
    if (deployment.sourceCommitSha !== (await repositories.headOf(id)))
      throw new Refusal(409, '云端代码已有更新，请先同步应用代码', 'CODE_REPOSITORY_SYNC_REQUIRED');
    const release = deploy(addRelease(id, String(deployment.releaseNote ?? '')), deployment);
    return { release: toRelease(release), deploymentStarted: true };
  });
  kit.on(`GET ${project}/releases`, call => {
    const { id } = ofDevice(call).project;
    const withErrors = call.query.get('includeErrors') !== 'false';
    // A limit that is missing, zero or not a number becomes 20.
    const found = releasesOf(id).slice(0, Number(call.query.get('limit')) || 20);
    return {
      releases: found
        .map(toRelease)
        .map(({ deploymentError, ...release }) => ({ ...release, ...(withErrors && deploymentError && { error: deploymentError }) })),
      publicAccess: { status: publicAccess.statusOf(id) },
    };
  });

  /** A release of a project that the caller is a member of and may publish. */
  function releaseOf(call: Pick<Call, 'token' | 'params'>) {
    const { team } = people.caller(call);
    const found = releases.find(({ id }) => id === call.params.releaseId);
    // A release of another team gets the same answer as an unknown id, so the caller doesn't learn
    // that it exists.
    if (!found || !projects.all(team).some(({ id }) => id === found.projectId)) throw new Refusal(404, '发布版本不存在', 'NOT_FOUND');
    codeAccess(kit).requirePublishing(ofCaller({ token: call.token, params: { projectId: found.projectId } }).member);
    return found;
  }
  kit.serve(codeTable, {
    listCodeReleases(call) {
      // The list covers the projects of the caller's whole team; membership and the publishing
      // right are asked for only where a single release is named.
      const own = new Set(projects.all(people.caller(call).team).map(({ id }) => id));
      return { releases: releases.filter(({ projectId }) => own.has(projectId)).map(toRelease) };
    },
    checkCodeRelease(call) {
      const release = toRelease(releaseOf(call));
      // While it waits for approval, a built release isn't live yet.
      const isWaiting = release.status === 'publishing' && release.deploymentStatus === 'ready';
      return { release, checked: { status: isWaiting ? 'deploying' : (release.deploymentStatus ?? 'building') } };
    },
    deployCodeRelease(call) {
      const release = releaseOf(call);
      // A repeated request must not replace the package of a version that has been online.
      const deploymentStarted = release.status === 'failed';
      if (deploymentStarted) deploy(release, call.body ?? {});
      return { release: toRelease(release), deploymentStarted };
    },
    rollbackCodeRelease(call) {
      const earlier = releaseOf(call);
      // Asks toRelease, so the rule here is the one behind the flag that clients were shown.
      if (!toRelease(earlier).rollbackAvailable) throw new Refusal(409, '该版本不能回滚', 'ROLLBACK_UNAVAILABLE');
      // The earlier release serves as the deployment: a new version is built from its old package,
      // and the old entry stays as it was.
      return { release: toRelease(deploy(addRelease(earlier.projectId, `回滚到 v${earlier.version}`), earlier)) };
    },
  });
};

/** Accepts uploaded packages and bundles. Returns the function that issues their credentials. */
function serveUploads(kit: ServerKit) {
  // The size limit of each credential that hasn't been used, by its key. It is kept in memory, so
  // a restart ends them all.
  const uploads = new Map<string, number>();

  /** Issues an upload credential that is valid for one file. */
  function permit(fileName: unknown, size: unknown, maxSize: number) {
    // This is the size that the client claims. One that is missing counts as NaN and passes; the
    // file itself is measured when it arrives.
    if (Number(size) > maxSize) throw new Refusal(413, '文件超过大小限制', 'FILE_TOO_LARGE');
    const key = randomUUID();
    uploads.set(key, maxSize);
    const name = String(fileName || 'file');
    // The address is known before the upload because the file will be stored under this same key.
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
    // The key goes only after the checks, so a refused upload can be tried again, but before the
    // await, so a second request at the same moment finds it used.
    uploads.delete(key);
    storeFile(kit, String(form?.get('name')), Buffer.from(await file.arrayBuffer()), file.type, key);
    return {};
  });

  return permit;
}

function serveRepositories(kit: ServerKit, repositories: ReturnType<typeof codeRepositories>, permit: ReturnType<typeof serveUploads>) {
  const { ofDevice } = codeProjects(kit);
  const repositoryOf = async (projectId: string) => {
    const headCommitSha = await repositories.headOf(projectId);
    // Without a commit the field is left out instead of being sent empty.
    return { defaultBranch: 'main', ...(headCommitSha && { headCommitSha }) };
  };
  kit.on(`GET ${project}/repository`, async call => ({ repository: await repositoryOf(ofDevice(call).project.id) }));
  kit.on(`POST ${project}/repository-upload-credential`, call => {
    // Called only for its check of the caller; the project itself isn't needed yet.
    ofDevice(call);
    return permit(call.body?.fileName, call.body?.size, maxBundle);
  });
  kit.on(`POST ${project}/repository/push`, async call => {
    const { id } = ofDevice(call).project;
    const { expectedHeadCommitSha = '', headCommitSha = '', bundleUrl = '' } = call.body ?? {};
    const { content } = readStored(kit, String(bundleUrl));
    await repositories.push(id, { expected: String(expectedHeadCommitSha), head: String(headCommitSha), bundle: content });
    // The head is read again after the push, so the answer shows what the repository now holds.
    return { repository: await repositoryOf(id), push: { beforeCommitSha: expectedHeadCommitSha, afterCommitSha: headCommitSha } };
  });
  kit.on(`GET ${project}/repository/bundle`, async call => {
    const { id } = ofDevice(call).project;
    // Must come before the bundle: headOf also creates the repository of a seeded project, and Git
    // can't bundle a branch that has no commit.
    if (!(await repositories.headOf(id))) throw new Refusal(404, '云端仓库还没有代码', 'REPOSITORY_EMPTY');
    return new Reply(await repositories.bundle(id), { headers: { 'content-type': 'application/octet-stream' } });
  });
}
