/*
 * Connects the developer center's API to the steps in sharing, and adds identity verification, a
 * one-request submission for the programming assistant and the operator's review desk. Handlers
 * resolve the caller's team first and pass it on, so the work below is limited to that team's
 * applications. A version usually moves from publishVersion to submit and then waits for the
 * review desk. A submission needs an approved verification, which serveIdentity collects and the
 * review desk decides.
 */
import { type DeveloperSaasApplication, developerTable, type SharedApplicationFilter } from '../../../../common/api/developer';
import { company } from '../../company';
import { type Area, type Call, Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { capabilityGroups, marketplaceCategories } from '../apps/seed';
import { sharedApplications } from '../apps/sharedApplications';
import { codeProjects } from '../code/projects';
import { serveReviewDesk } from './reviewDesk';
import { sharing } from './sharing';
import { analyticsOf } from './usage';

/**
 * These serve both as the status filter of the list and as the keys of statusCounts. Submission
 * and listing are separate states, so an application with a listed version and a newer one in
 * review counts under both.
 */
const filters: Record<SharedApplicationFilter, (application: DeveloperSaasApplication) => boolean> = {
  all: () => true,
  reviewing: ({ marketplaceSubmissionStatus }) => marketplaceSubmissionStatus === 'pending',
  listed: ({ marketplaceListingStatus }) => marketplaceListingStatus === 'listed',
  rejected: ({ marketplaceSubmissionStatus }) => marketplaceSubmissionStatus === 'rejected',
  // Covers both ways of being off the market, since either one leaves a listing record behind.
  delisted: ({ marketplaceListingStatus: status }) => status === 'suspended' || status === 'delisted',
};

/** The developer center, the same submission for the programming assistant, and the platform's review. */
export const developer: Area = kit => {
  const people = company(kit);
  const { applicationsOf, publishVersion, submit } = sharing(kit);
  const teamOf = (call: Pick<Call, 'token'>) => people.manager(call).team;

  kit.serve(developerTable, {
    listDeveloperSaasApplications(call) {
      const { appId, status = 'all', scope, search } = call.filters;
      const all = applicationsOf(teamOf(call));
      const ready = all.filter(({ sharingStatus }) => sharingStatus === 'ready');
      // Ready applications are shared already, and candidates are the remaining ones. Any other
      // scope, or none, gives both together.
      const inScope = scope === 'saas' ? ready : scope === 'candidates' ? all.filter(one => !ready.includes(one)) : all;
      // A status without a filter falls back to all instead of giving an empty list.
      const found = inScope
        .filter(filters[status as SharedApplicationFilter] ?? filters.all)
        .filter(({ id, name }) => (!appId || id === appId) && matches(search, name));
      const { items, pagination } = pageOf(found, call, 10);
      // Counted over the ready applications, not over the found ones, so search, scope and page do
      // not change the numbers. With 3 shared applications and 2 candidates, 'all' is 3 even if
      // the search finds one.
      const counts = Object.entries(filters).map(([filter, holds]) => [filter, ready.filter(holds).length]);
      return { applications: items, pagination, statusCounts: Object.fromEntries(counts) };
    },
    publishSaasApplicationVersion(call) {
      // The version also holds its manifest and notes; the answer is cut down to these three
      // fields.
      const { id, sourceReleaseId, displayVersion } = publishVersion(teamOf(call), call.body ?? {}).version;
      return { version: { id, sourceReleaseId, displayVersion } };
    },
    submitSaasMarketplaceVersion: call => ({ application: submit(teamOf(call), call.params.applicationId, call.body ?? {}) }),
    listDeveloperSaasMarketplaceCategories(call) {
      teamOf(call);
      return { categories: marketplaceCategories };
    },
    listDeveloperCapabilities(call) {
      teamOf(call);
      const { items, pagination } = pageOf(capabilityGroups, call, 12);
      return { groups: items, pagination };
    },
    getDeveloperSaasAnalytics: call => analyticsOf(kit, teamOf(call), call),
  });

  serveIdentity(kit);
  serveAssistant(kit);
  serveReviewDesk(kit);
};

/**
 * The identity number is missing here on purpose: the fields named here are copied into the stored
 * record, and the number must not be.
 */
const neededFields = {
  personal: ['realName', 'idCardFrontUrl', 'idCardBackUrl'],
  enterprise: [
    'enterpriseName',
    'unifiedSocialCreditCode',
    'businessLicenseUrl',
    'legalPersonName',
    'legalPersonIdCardFrontUrl',
    'legalPersonIdCardBackUrl',
  ],
} as const;

/**
 * Keeps a single verification per team, which moves from pending to approved or rejected on the
 * review desk. A pending or rejected one can be replaced by a new form, an approved one cannot.
 */
function serveIdentity(kit: ServerKit) {
  const people = company(kit);
  const { verifications, verificationOf } = sharedApplications(kit);

  kit.serve(developerTable, {
    getDeveloperIdentity: call => ({ verification: verificationOf(people.manager(call).team.id) }),

    /** Identity numbers are checked and not kept. */
    submitDeveloperVerification(call) {
      const { team } = people.manager(call);
      const form = call.body ?? {};
      const earlier = verificationOf(team.id);
      if (earlier?.status === 'approved') throw new Refusal(409, '开发者认证已通过，无需重复提交', 'ALREADY_VERIFIED');
      // Everything other than 'personal' is handled as an enterprise, which decides both the
      // needed fields and which identity number is read.
      const verificationType = form.verificationType === 'personal' ? 'personal' : 'enterprise';
      const fields = neededFields[verificationType].map(name => [name, form[name]?.trim()]);
      const idNumber = verificationType === 'personal' ? form.idNumber : form.legalPersonIdNumber;
      // Values are trimmed first, so a field holding only spaces counts as missing.
      if (!idNumber?.trim() || fields.some(([, value]) => !value)) throw new Refusal(400, '请填写完整的认证资料', 'INCOMPLETE');
      // The earlier record goes only after the new form has passed the checks, so an incomplete
      // form leaves it in place.
      if (earlier) verifications.splice(verifications.indexOf(earlier), 1);
      verifications.push({ ...Object.fromEntries(fields), teamId: team.id, verificationType, status: 'pending' });
      kit.records.save();
      return { verification: verificationOf(team.id) };
    },
  });
}

/** The programming assistant's submission from a bound computer: one request shares, creates the version and submits it. */
function serveAssistant(kit: ServerKit) {
  const { ofDevice } = codeProjects(kit);
  const { applicationsOf, publishVersion, submit } = sharing(kit);

  kit.on('POST /api/desktop-agent/code/projects/:projectId/marketplace', call => {
    const { team, project, role } = ofDevice(call);
    // This may be a shared application or a candidate. It is undefined for a project that was
    // never shared and has no active release.
    const known = applicationsOf(team).find(({ sourceProjectId }) => sourceProjectId === project.id);
    // Answered before the role check, so a collaborator can still query. Without a known
    // application, only the project's icon is offered as a starting value.
    if (call.body?.action === 'query')
      return {
        categories: marketplaceCategories,
        application: known ?? { iconUrl: project.iconUrl },
        mediaRequirements: { introductionImages: { min: 1, max: 6 } },
      };
    if (role === 'collaborator') throw new Refusal(403, '只有应用管理员可以提交应用市场审核', 'FORBIDDEN');
    if (!known?.latestPublishedRelease) throw new Refusal(409, '请先正式发布应用，再提交应用市场审核', 'NOT_PUBLISHED');
    // Without a chosen release, the latest published one is used. The remaining fields of the
    // request are kept as listing materials.
    const { sourceReleaseId = known.latestPublishedRelease.sourceReleaseId, displayVersion, ...given } = call.body ?? {};
    // Sharing is saved before submit makes its checks. If those fail, the version remains, and a
    // second attempt with the same release uses it again.
    const { application, version } = publishVersion(team, { projectId: project.id, sourceReleaseId, displayVersion });
    // Materials of the last submission are preferred to those on the market, so an assistant that
    // sends only a few fields continues from the newest texts and images.
    const saved = known.marketplaceSubmissionApplication ?? known.marketplaceListingApplication;
    const defaults = { categoryKey: 'third-party', description: known.description, iconUrl: known.iconUrl, ...saved };
    // Later entries win: general defaults, then saved materials, then the request. The version id
    // comes last, so the request cannot replace the one just published.
    submit(team, application.id, { ...defaults, ...given, appVersionId: version.id });
    return { status: 'pending' };
  });
}
