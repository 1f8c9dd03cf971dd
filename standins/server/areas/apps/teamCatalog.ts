/*
 * Assembles each team's application catalogue from four sources: built-in applications, code
 * projects, custom entries and installed shared applications. Each source yields the common
 * Offered shape, applicationsOf lays the team's settings and category over it, offeredTo drops
 * what is switched off and marks the caller's access, and enter turns the outcome into an
 * application or a refusal. The catalogue is computed on each call from the stored records, so a
 * changed setting shows on the next one.
 */
import {
  type ApplicationAudience,
  type ApplicationAudienceOptions,
  type ApplicationCategory,
  type CatalogApplication,
  type CatalogApplicationSettings,
  type CatalogCustomApplication,
  codeAppPrefix,
  membersWithAccess,
} from '../../../../common/api/apps';
import { type Caller, company, type Team } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { teamRecords } from '../../teamRecords';
import { codeProjects } from '../code/projects';
import { codeReleases } from '../code/releases';
import { hostedAddress, ownAddress } from './hostedPages';
import { builtInApplications, customApplicationSeed, platformCategories } from './seed';
import { sharedApplications, toSaasVersion } from './sharedApplications';

/** An application before the team's settings are applied. */
type Offered = Omit<CatalogApplication, 'categoryName' | 'categorySortOrder' | 'enabled'> & { enabled?: boolean };

/**
 * The audience used wherever an application or its settings name none.
 */
export const everybody: ApplicationAudience = { visibilityMode: 'all', visibleDepartmentIds: [], visibleUserIds: [] };
/**
 * Built from the installation and not the application, for example 'saas:installation-3'. The
 * prefix marks the source and keeps the key apart from ids of other kinds.
 */
export const saasKey = (installationId: string) => `saas:${installationId}`;

/** The applications of each team from all their sources, with what the team has set for them. */
export function teamCatalog(kit: ServerKit) {
  const people = company(kit);
  const shared = sharedApplications(kit);
  const { projects } = codeProjects(kit);
  const categories = teamRecords<Omit<ApplicationCategory, 'applications'>>(kit, 'applicationCategories', '分类', {
    start: () =>
      platformCategories.map(entry => ({ ...entry, id: entry.categoryKey, enabled: true, source: 'platform', isPlatformDefault: true })),
  });
  const customApplications = teamRecords<CatalogCustomApplication & { id: string }>(kit, 'customApplications', '应用', {
    seed: () => [{ ...customApplicationSeed, id: 'store-handbook' }],
  });
  // Holds what a team has changed for an application, found by appKey, which is why the keys must
  // stay stable across all sources.
  const settings = teamRecords<Partial<CatalogApplicationSettings> & { id: string; appKey: string }>(kit, 'applicationSettings', '应用');

  function codeApplications(team: Team): Offered[] {
    return projects.all(team).flatMap(({ id, name, description, iconUrl, deletedAt }) => {
      // A project counts as an application while it has an active release and isn't deleted;
      // otherwise the empty array makes flatMap skip it.
      const release = codeReleases(kit).find(({ projectId, status }) => projectId === id && status === 'active');
      if (!release || deletedAt) return [];
      // A release with a port of its own is opened there directly, the others through a hosted
      // path.
      const entryPage = release.sitePort ? `http://127.0.0.1:${release.sitePort}/` : hostedAddress(kit, `/hosted/apps/${id}`);
      return { id, appKey: codeAppPrefix + id, source: 'code', name, description, iconUrl, entryPage, categoryKey: 'own', sortOrder: 10 };
    });
  }

  function saasApplications(team: Team): Offered[] {
    return shared.installationsOf(team.id).map(installation => {
      const { id, status, deploymentStatus, history } = installation;
      const application = shared.applicationOf(installation);
      // The listed materials take precedence over the application's own description and icon;
      // either object has both fields.
      const { description, iconUrl } = application.listing?.materials ?? application;
      const update = shared.updateOf(installation);
      // The spread supplies the id, the name and the upgrade flags. The hosted address is given
      // while the deployment is active, and the error is reported just for a failed one, from the
      // newest history entry.
      return {
        ...shared.toInstallation(installation),
        appKey: saasKey(id),
        source: 'saas',
        description,
        iconUrl: ownAddress(kit, iconUrl),
        entryPage: deploymentStatus === 'active' ? hostedAddress(kit, `/hosted/apps/${id}`) : '',
        categoryKey: 'third-party',
        sortOrder: 0,
        installationStatus: status,
        deploymentStatus,
        deploymentError: deploymentStatus === 'failed' ? history[0]?.errorMessage : undefined,
        upgradeInProgress: installation.upgradingTo !== undefined,
        availableVersion: update && toSaasVersion(update.version),
      };
    });
  }

  function applicationsOf(team: Team): CatalogApplication[] {
    const offered: Offered[] = [
      ...builtInApplications.map((entry): Offered => ({ ...entry, id: entry.appKey, source: 'platform', entryPage: '' })),
      ...codeApplications(team),
      ...customApplications
        .all(team)
        .map((entry): Offered => ({ ...entry, appKey: entry.id, source: 'custom', entryPage: hostedAddress(kit, entry.entryPage) })),
      ...saasApplications(team),
    ];
    return offered.map(application => {
      const stored = settings.all(team).find(({ appKey }) => appKey === application.appKey);
      // The record's own id is taken out so that it can't replace the application's id in the
      // merge below. The display texts are taken out because they go under other names.
      const { id: _id, displayName, displayDescription, displayIconUrl, ...place } = stored ?? {};
      // Later spreads win: general defaults, then the application's own values, then the team's
      // settings. A built-in application with order 200 and a stored order of 5 ends up with 5. A
      // stored property that is present but undefined would win as well.
      const set = { enabled: true, ...everybody, ...application, ...place };
      // Looked up after the merge, so that an application the team has moved gets the name and
      // order of its new category.
      const category = categories.all(team).find(({ categoryKey }) => categoryKey === set.categoryKey);
      return {
        ...set,
        name: displayName ?? set.name,
        description: displayDescription ?? set.description,
        iconUrl: displayIconUrl ?? set.iconUrl,
        categoryName: category?.name ?? '其他',
        categorySortOrder: category?.sortOrder ?? 0,
      };
    });
  }

  function audienceOptions(team: Team): ApplicationAudienceOptions {
    const departments = people.departments.filter(({ teamId }) => teamId === team.id);
    // Restricted to active members, so nobody else can be in an application's audience.
    const members = people.members.filter(({ enterpriseId, status }) => enterpriseId === team.id && status === 'active');
    return {
      departments: departments.map(({ id, name, parentId }) => ({ id, name, parentId })),
      members: members.map(people.toMember).map(({ userId, displayName, avatarUrl, departmentNames }) => {
        // Collected from the member lists of the team's departments, so one person can have
        // several ids or none.
        const departmentIds = departments.filter(({ memberUserIds }) => memberUserIds.includes(userId)).map(({ id }) => id);
        return { userId, displayName, avatarUrl, departmentIds, departmentNames };
      }),
    };
  }

  /** The team's enabled applications, each marked with whether the caller is in its audience. */
  function offeredTo({ team, user }: Caller): CatalogApplication[] {
    // Built once, since the same departments and members serve for every application.
    const options = audienceOptions(team);
    // Disabling a category hides its applications even when they are enabled themselves. A key
    // that matches no category hides nothing.
    const hidden = categories.all(team).flatMap(({ categoryKey, enabled }) => (enabled ? [] : categoryKey));
    return applicationsOf(team)
      .filter(
        ({ enabled, categoryKey, installationStatus }) => enabled && !hidden.includes(categoryKey) && installationStatus !== 'disabled',
      )
      .map(application => {
        // Applications outside the caller's audience are marked, not dropped, which lets enter
        // tell a missing application from a forbidden one.
        const audience = membersWithAccess(options, { ...everybody, ...application });
        return { ...application, memberAccessible: audience.some(({ userId }) => userId === user.id) };
      });
  }

  return {
    categories,
    customApplications,
    settings,
    applicationsOf,
    audienceOptions,
    offeredTo,

    /** The application, if the caller may open it. */
    enter(caller: Caller, appKey: string): CatalogApplication {
      // Goes through offeredTo, so disabled applications and those in a disabled category count as
      // not found, while an existing one outside the caller's audience gives 403.
      const application = offeredTo(caller).find(entry => entry.appKey === appKey);
      if (!application) throw new Refusal(404, '应用不存在或已停用', 'NOT_FOUND');
      if (!application.memberAccessible) throw new Refusal(403, '你不在该应用的使用范围内，请联系团队管理员', 'FORBIDDEN');
      return application;
    },
  };
}

/** The requested address when it belongs to the application, else its entry page. */
export function addressIn({ entryPage }: CatalogApplication, requested = ''): string {
  // An origin is scheme, host and port, so another port on the same host falls back to the entry
  // page. canParse has to come first because new URL throws on an invalid address. When the
  // requested address is valid, the entry page must be an absolute address too.
  return URL.canParse(requested) && new URL(requested).origin === new URL(entryPage).origin ? requested : entryPage;
}
