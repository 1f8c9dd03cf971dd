/*
 * Takes a team's code project from a published release to a version waiting for review. A project
 * with an active release first appears as a candidate; publishVersion turns it into a shared
 * application with versions, and submit attaches one of these with its listing materials.
 * Applications, verifications and installations come from the shared records that the review desk
 * also changes, so a decision there shows up in the next description. Versions and applications
 * are kept newest first, which describe relies on.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type { DeveloperSaasApplication, ListingMaterials } from '../../../../common/api/developer';
import type { Team } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { ownAddress } from '../apps/hostedPages';
import { marketplaceCategories } from '../apps/seed';
import { type Listing, type SharedApplication, sharedApplications, usualManifest, withManifestHash } from '../apps/sharedApplications';
import { codeProjects } from '../code/projects';
import { codeReleases } from '../code/releases';

/**
 * The id follows from the project alone: store-inspection becomes saas-store-inspection. A
 * candidate therefore keeps its id when it is shared.
 */
const applicationId = (projectId: string) => `saas-${projectId}`;

/** The steps before a marketplace review: sharing a code application, creating versions and submitting one. */
export function sharing(kit: ServerKit) {
  const shared = sharedApplications(kit);
  const { projects } = codeProjects(kit);
  const releases = codeReleases(kit);
  // Lookups in publishVersion and submit start from this list, so another team's application is
  // treated as not existing.
  const sharedBy = (team: Team) => shared.applications.filter(({ teamId }) => teamId === team.id);

  // Takes the first active release, and gives undefined if the project has none. Archived ones are
  // passed over.
  function latestRelease(id: string) {
    const release = releases.find(({ projectId, status }) => projectId === id && status === 'active');
    return release && { sourceReleaseId: release.id, displayVersion: `v${release.version}` };
  }

  function describe(application: SharedApplication): DeveloperSaasApplication {
    const { id, name, description, iconUrl, projectId, versions, listing, submission } = application;
    // Submissions and listings hold only a version id, so the displayed name is looked up in the
    // application's versions. An absent entry stays undefined.
    const display = (entry?: Listing) => entry && shared.versionOf(application, entry.versionId).displayVersion;
    // Copies the materials with the icon and image addresses adapted for the answer; the stored
    // ones stay unchanged.
    const materials = (entry?: Listing) =>
      entry && {
        ...entry.materials,
        iconUrl: ownAddress(kit, entry.materials.iconUrl),
        introductionImages: entry.materials.introductionImages.map(image => ({ ...image, url: ownAddress(kit, image.url) })),
      };
    // The first version is the newest. There has to be at least one, and publishVersion ensures
    // that by adding a version in the same run that creates the application. Removed installations
    // are left out of the count.
    return {
      id,
      name,
      description,
      iconUrl: ownAddress(kit, iconUrl),
      sourceProjectId: projectId,
      sharingStatus: 'ready',
      latestVersion: { id: versions[0].id, sourceReleaseId: versions[0].sourceReleaseId, displayVersion: versions[0].displayVersion },
      latestPublishedRelease: latestRelease(projectId),
      installationCount: shared.installations.filter(({ appId, status }) => appId === id && status !== 'removed').length,
      marketplaceListingStatus: listing?.status,
      marketplaceListingVersionId: listing?.versionId,
      marketplaceListingVersionDisplay: display(listing),
      marketplaceReviewNote: listing?.note,
      marketplaceCategoryKey: listing?.categoryKey,
      marketplaceListingApplication: materials(listing),
      marketplaceSubmissionStatus: submission?.status,
      marketplaceSubmissionVersionId: submission?.versionId,
      marketplaceSubmissionVersionDisplay: display(submission),
      marketplaceSubmissionReviewNote: submission?.note,
      marketplaceSubmissionCategoryKey: submission?.categoryKey,
      marketplaceSubmissionApplication: materials(submission),
    };
  }

  /** Published projects that are not shared yet; the latest release is reported as the version that sharing would create. */
  function candidatesOf(team: Team): DeveloperSaasApplication[] {
    return projects.all(team).flatMap(({ id, name, description, iconUrl, deletedAt }) => {
      const release = latestRelease(id);
      // Without an active release there is nothing to share, and a project that is shared already
      // would otherwise appear twice.
      if (!release || deletedAt || sharedBy(team).some(({ projectId }) => projectId === id)) return [];
      // No version exists yet, so the release id takes its place. A release r3 with number 3 gives
      // the id r3 and the name v3, but submit would not find a version with that id.
      const versions = { latestVersion: { id: release.sourceReleaseId, ...release }, latestPublishedRelease: release };
      return { id: applicationId(id), name, description, iconUrl, sourceProjectId: id, sharingStatus: 'draft', ...versions };
    });
  }

  /** Creates at most one version per release; a repeated request returns the existing one. */
  function publishVersion(team: Team, asked: { projectId: string; sourceReleaseId: string; displayVersion?: string }) {
    let application = sharedBy(team).find(({ projectId }) => projectId === asked.projectId);
    // The project's current texts come first. An application whose project is not in the team's
    // list falls back to its own, and with neither, the name is missing and the request is refused
    // below.
    const { name, description, iconUrl } = projects.all(team).find(({ id }) => id === asked.projectId) ?? application ?? {};
    // Releases of all teams are in one list. Matching the project too, together with the name
    // check, keeps a team from publishing a release that is not its own.
    const release = releases.find(({ id, projectId }) => id === asked.sourceReleaseId && projectId === asked.projectId);
    if (!name || !release?.publishedAt) throw new Refusal(404, '发布版本不存在，请先正式发布应用', 'NOT_PUBLISHED');
    const texts = { name, description: description ?? '', iconUrl: iconUrl ?? '' };
    if (!application) {
      const { projectId } = release;
      // Four random bytes give eight hexadecimal digits, as in QW-0A1B2C3D.
      const shareCode = `QW-${randomBytes(4).toString('hex').toUpperCase()}`;
      application = {
        id: applicationId(projectId),
        teamId: team.id,
        developerName: team.name,
        projectId,
        ...texts,
        shareCode,
        versions: [],
      };
      shared.applications.unshift(application);
    }
    // An existing version is returned unchanged, even if the request asks for another display
    // name.
    let version = application.versions.find(({ sourceReleaseId }) => sourceReleaseId === release.id);
    if (!version) {
      // An empty name counts as none, so release 4 is then shown as v4.
      const displayVersion = asked.displayVersion || `v${release.version}`;
      const { id: sourceReleaseId, releaseNotes } = release;
      version = withManifestHash({ id: randomUUID(), sourceReleaseId, displayVersion, releaseNotes, manifest: usualManifest });
      // The application's texts are renewed only along with a new version; repeating a request
      // does not touch them.
      Object.assign(application, texts).versions.unshift(version);
    }
    kit.records.save();
    return { application, version };
  }

  function submit(team: Team, id: string, fields: Partial<ListingMaterials> & { appVersionId: string; categoryKey: string }) {
    const { appVersionId: versionId, categoryKey } = fields;
    // The version has to belong to this application, so an unknown id and a version of another
    // application give the same 404.
    const application = sharedBy(team).find(entry => entry.id === id && entry.versions.some(version => version.id === versionId));
    if (!application) throw new Refusal(404, '应用或版本不存在', 'NOT_FOUND');
    // Having no verification, a pending one or a rejected one all stop the submission here.
    if (shared.verificationOf(team.id)?.status !== 'approved')
      throw new Refusal(403, '请先完成开发者认证，再提交上架审核', 'DEVELOPER_NOT_VERIFIED');
    const { submission } = application;
    // Sending the pending version again replaces its materials, while a different one has to wait.
    // After a rejection it is the reverse: if v2 was rejected, v2 is refused and v3 is accepted.
    const again = submission?.versionId === versionId;
    if (submission?.status === 'pending' && !again) throw new Refusal(409, '已有版本正在审核中', 'REVIEW_PENDING');
    if (submission?.status === 'rejected' && again) throw new Refusal(409, '该版本审核未通过，请发布新版本后重新提审', 'VERSION_REJECTED');
    if (!marketplaceCategories.some(({ key, status }) => key === categoryKey && status === 'enabled'))
      throw new Refusal(400, '请选择应用分类', 'INVALID_CATEGORY');
    // The materials are checked before the assignment, so a refused form leaves the earlier
    // submission as it was. A new object also drops the note of an earlier rejection, and the
    // current listing stays on the market meanwhile.
    application.submission = { status: 'pending', versionId, categoryKey, materials: readMaterials(fields) };
    kit.records.save();
    return describe(application);
  }

  return { applicationsOf: (team: Team) => [...sharedBy(team).map(describe), ...candidatesOf(team)], publishVersion, submit };
}

/**
 * Picks out the four listing fields, so the version id and anything else in the request stay out
 * of the stored materials. Only fields that are left out get the defaults.
 */
function readMaterials({ description = '', iconUrl = '', introduction = '', introductionImages = [] }: Partial<ListingMaterials>) {
  // A description of spaces alone is refused. The limit counts the text as sent: 120 passes and
  // 121 does not.
  if (!description.trim() || description.length > 120) throw new Refusal(400, '请填写 120 个字符以内的应用描述', 'INVALID_DESCRIPTION');
  // The default empty list fails here too, so images cannot be left out; 1 and 6 are both
  // accepted.
  if (introductionImages.length < 1 || introductionImages.length > 6) throw new Refusal(400, '请添加 1 至 6 张介绍图片', 'INVALID_IMAGES');
  return { description, iconUrl, introduction, introductionImages };
}
