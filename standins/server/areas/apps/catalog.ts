/*
 * Serves a team's application catalog to members, who list and open applications, and to managers,
 * who arrange applications and categories. The parts work on the same records through teamCatalog,
 * and an application belongs to a category by its categoryKey. Opening goes through catalog.enter,
 * which applies the audience, while managers look applications up in the team's full list. After a
 * change the affected application is looked up again, so the answer shows the stored settings
 * merged in.
 */
import { randomUUID } from 'node:crypto';
import {
  type AiApplication,
  type ApplicationAudience,
  type ApplicationCategoryFields,
  applicationsTable,
  type CatalogApplication,
  type CatalogCustomApplication,
  codeAppPrefix,
  isEmptyAudience,
} from '../../../../common/api/apps';
import { codeTable } from '../../../../common/api/code';
import { type Caller, company, type Team } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { pageOf } from '../../paging';
import { isPublic } from '../code/publicAccess';
import { codeReleases } from '../code/releases';
import { isBrowser, withTicket } from './hostedPages';
import { addressIn, everybody, teamCatalog } from './teamCatalog';

export function serveCatalog(kit: ServerKit) {
  serveMembers(kit);
  serveArrangement(kit);
  serveCategories(kit);
}

/** The operations open to every member: listing and opening applications. */
function serveMembers(kit: ServerKit) {
  const people = company(kit);
  const catalog = teamCatalog(kit);
  // A member's counts live in a list with one object that maps appKey to a number. Callers change
  // that object in place, so an increment lasts only if the records are saved afterwards.
  const usageOf = ({ member }: Caller) => kit.records.list<Record<string, number>>(`applicationUsage/${member.id}`, () => [{}])[0];

  kit.serve(applicationsTable, {
    listApplications(call) {
      const caller = people.caller(call);
      // Larger sort orders come first: an application in a category with order 20 precedes one in
      // a category with order 10, and the application's own order decides within equal categories.
      const all = catalog
        .offeredTo(caller)
        .sort((one, other) => other.categorySortOrder - one.categorySortOrder || other.sortOrder - one.sortOrder)
        .map(application => ({ ...forMembers(application), usageCount: usageOf(caller)[application.appKey] ?? 0 }));
      const { items, pagination } = pageOf(all, call);
      // Looked up in the whole list rather than the page, so a requested application is returned
      // even when it falls on another page or is excluded by paging.
      return { applications: items, requestedApplication: all.find(({ appKey }) => appKey === call.filters.appKey), pagination };
    },
    recordApplicationUsage(call) {
      const caller = people.caller(call);
      // Entering comes before counting, so an application the member may not open adds nothing to
      // the usage.
      const { appKey } = catalog.enter(caller, call.params.appKey);
      const usage = usageOf(caller);
      usage[appKey] = (usage[appKey] ?? 0) + 1;
      kit.records.save();
      return { usage: { useCount: usage[appKey] } };
    },
    getAiApplicationConfig(call) {
      people.caller(call);
      return { config: { applicationMarketplaceEnabled: true } };
    },
    resolveCatalogCustomApplicationUrl(call) {
      const application = catalog.enter(people.caller(call), call.params.appKey);
      const { source, hideSiteNav = false, hideRules = [], ssoProvider } = application;
      // Only custom applications are opened by a plain address here; code applications go through
      // createCodeRuntimeSession.
      if (source !== 'custom') throw new Refusal(404, '应用不存在或已停用', 'NOT_FOUND');
      const ssoFallback = ssoProvider ? { message: '开发服务器不提供联合登录，已按普通网页打开', requestId: randomUUID() } : undefined;
      return { url: addressIn(application, call.body?.requestedUrl), hideSiteNav, hideRules, ssoFallback };
    },
  });

  kit.serve(codeTable, {
    createCodeRuntimeSession(call) {
      const caller = people.caller(call);
      // The call carries the bare application id, while the catalog knows code applications under
      // a prefixed appKey.
      const application = catalog.enter(caller, codeAppPrefix + call.params.applicationId);
      if (isBrowser(call) && !isPublic(kit, application.id))
        throw new Refusal(403, '该应用仅限在桌面端打开', 'CUSTOM_APP_DESKTOP_REQUIRED');
      // A function instead of a value, because the hosted page asks for the version when it is
      // rendered. A visit that is already open therefore shows whichever release is active at that
      // moment.
      const release = () => codeReleases(kit).find(({ projectId, status }) => projectId === application.id && status === 'active');
      const url = addressIn(application, call.body?.url);
      const visit = { id: application.id, name: application.name, version: () => `v${release()?.version}` };
      // A release with a site port of its own is opened directly. Otherwise the address gets a
      // ticket, which the hosted page exchanges for a session cookie.
      return { url: release()?.sitePort ? url : withTicket(url, caller, visit) };
    },
  });
}

/** Removes the audience lists, which only administrators may see. */
function forMembers({ visibleDepartmentIds: _departments, visibleUserIds: _users, ...application }: CatalogApplication): AiApplication {
  return application;
}

/** The settings that administrators make for individual applications. */
function serveArrangement(kit: ServerKit) {
  const people = company(kit);
  const { categories, customApplications, settings, applicationsOf, audienceOptions } = teamCatalog(kit);

  function find(team: Team, key: string) {
    const application = applicationsOf(team).find(({ appKey }) => appKey === key);
    if (!application) throw new Refusal(404, '应用不存在或已被删除', 'NOT_FOUND');
    return application;
  }
  function checkPlace(team: Team, place: Partial<ApplicationAudience> & { categoryKey: string }) {
    if (!categories.all(team).some(({ categoryKey }) => categoryKey === place.categoryKey))
      throw new Refusal(404, '分类不存在或已被删除', 'NOT_FOUND');
    // Audience fields missing from the request are filled from everybody before the test, so only
    // the combined result can be refused as empty.
    if (isEmptyAudience({ ...everybody, ...place })) throw new Refusal(400, '部分成员可见时，请至少选择一个部门或成员', 'EMPTY_AUDIENCE');
  }
  function readCustom(team: Team, fields: CatalogCustomApplication) {
    if (!fields?.name?.trim() || !/^https?:\/\//i.test(fields.entryPage) || !URL.canParse(fields.entryPage))
      throw new Refusal(400, '请填写应用名称、分类和有效的访问地址', 'INVALID_APPLICATION');
    checkPlace(team, fields);
    return fields;
  }

  kit.serve(applicationsTable, {
    getApplicationCatalog(call) {
      const { team } = people.manager(call);
      const applications = applicationsOf(team);
      const within = (key: string) => applications.filter(({ categoryKey }) => categoryKey === key);
      return {
        canEdit: true,
        applications,
        categories: categories.all(team).map(one => ({ ...one, applications: within(one.categoryKey) })),
      };
    },
    getApplicationAudienceOptions: call => audienceOptions(people.manager(call).team),

    updateCatalogApplication(call) {
      const { team } = people.manager(call);
      const { appKey, source } = find(team, call.params.settingsKey);
      const { displayName, displayDescription, displayIconUrl, ...place } = call.body;
      checkPlace(team, place);
      // A custom application keeps its place on its own record. For the other sources the place
      // goes into a settings entry, created at the first change and found again by appKey. Display
      // fields are stored for code applications only; spreading false adds nothing.
      if (source === 'custom') customApplications.change(team, appKey, place);
      else {
        const { id } = settings.all(team).find(entry => entry.appKey === appKey) ?? settings.add(team, { appKey });
        settings.change(team, id, { ...place, appKey, ...(source === 'code' && { displayName, displayDescription, displayIconUrl }) });
      }
      return { application: find(team, appKey) };
    },
    createCatalogCustomApplication(call) {
      const { team } = people.manager(call);
      // The id of a custom application's record serves as its appKey, which is why the new record
      // can be looked up with it.
      return { application: find(team, customApplications.add(team, readCustom(team, call.body)).id) };
    },
    updateCatalogCustomApplication(call) {
      const { team } = people.manager(call);
      return { application: find(team, customApplications.change(team, call.params.appKey, readCustom(team, call.body)).id) };
    },
    deleteCatalogCustomApplication(call) {
      customApplications.remove(people.manager(call).team, call.params.appKey);
      return {};
    },
  });
}

function serveCategories(kit: ServerKit) {
  const people = company(kit);
  const { categories, applicationsOf } = teamCatalog(kit);
  const within = (team: Team, key: string) => applicationsOf(team).filter(({ categoryKey }) => categoryKey === key);
  const known = (team: Team, key: string) => categories.all(team).find(({ categoryKey }) => categoryKey === key);
  const find = (team: Team, key: string) => categories.find(team, known(team, key)?.id ?? '');

  // The categoryKey is deliberately not among the saved fields. Applications refer to their
  // category by that key, so changing it would detach them.
  function save(team: Team, id: string, { name, sortOrder, enabled }: ApplicationCategoryFields) {
    const category = categories.change(team, id, { name, sortOrder, enabled });
    return { category: { ...category, applications: within(team, category.categoryKey) } };
  }
  function read(fields: ApplicationCategoryFields): ApplicationCategoryFields {
    if (!fields?.name?.trim() || !fields.categoryKey) throw new Refusal(400, '请填写分类名称', 'INVALID_NAME');
    // A sort order that is missing or not a number becomes 0, and a numeric string such as '15'
    // becomes 15.
    return { ...fields, name: fields.name.trim(), sortOrder: Number(fields.sortOrder) || 0 };
  }

  kit.serve(applicationsTable, {
    /** The client generates the key, so a repeated request updates the same category. */
    createApplicationCategory(call) {
      const { team } = people.manager(call);
      const fields = read(call.body);
      // The source and the platform flag are set only when a category is added. For a known key,
      // save changes just the name, order and enabled state, so a platform default keeps its flag.
      const { id } = known(team, fields.categoryKey) ?? categories.add(team, { ...fields, source: 'enterprise', isPlatformDefault: false });
      return save(team, id, fields);
    },
    updateApplicationCategory(call) {
      const { team } = people.manager(call);
      return save(team, find(team, call.params.categoryKey).id, read(call.body));
    },
    deleteApplicationCategory(call) {
      const { team } = people.manager(call);
      const { id, categoryKey, isPlatformDefault } = find(team, call.params.categoryKey);
      if (isPlatformDefault) throw new Refusal(400, '平台默认分类不能删除', 'PLATFORM_CATEGORY');
      // Removing a category that is still in use would leave its applications with a key that no
      // category has.
      if (within(team, categoryKey).length > 0) throw new Refusal(409, '请先移走该分类下的应用', 'CATEGORY_IN_USE');
      categories.remove(team, id);
      return {};
    },
  });
}
