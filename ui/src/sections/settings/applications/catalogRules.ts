/*
 * Holds the rules of the application catalog that need neither React nor a request: ordering,
 * placing after a drop, switching visibility, converting records to forms and back, and checking
 * forms. Inputs are not modified; functions that change a list or catalog return a new one. Sort
 * orders run from high to low, in steps of 10, and the list functions here build on that. A record
 * is converted to a form when a dialog opens and back again when it is saved.
 */
import {
  type ApplicationAudience,
  type ApplicationCatalog,
  type ApplicationCategory,
  type ApplicationCategoryFields,
  type CatalogApplication,
  type CatalogApplicationSettings,
  type CatalogCustomApplication,
  isEmptyAudience,
} from '../../../../../common/api/apps';
import { isWebUrl, lacksAppId } from '../webPage';

/**
 * The saves that change the catalog share this name, so it must stay the same for all of them.
 */
export const catalogName = 'application-catalog';

/**
 * `toSorted` returns a copy, so the catalog's own arrays keep their order. Entries with equal
 * values stay in their given sequence.
 */
export const highestFirst = <Entry extends { sortOrder: number }>(entries: Entry[]): Entry[] =>
  entries.toSorted((one, other) => other.sortOrder - one.sortOrder);
/**
 * The leading 0 covers the empty list, for which `Math.max` would return -Infinity: no entries
 * give 10, and entries at 20 and 30 give 40. The result lies above the others, so a new entry
 * comes first.
 */
export const nextSortOrder = (entries: { sortOrder: number }[]): number => Math.max(0, ...entries.map(({ sortOrder }) => sortOrder)) + 10;
/** Assigns descending sort orders that match the order of the list. */
export const renumbered = <Entry extends { sortOrder: number }>(entries: Entry[]): Entry[] =>
  entries.map((entry, index) => ({ ...entry, sortOrder: (entries.length - index) * 10 }));

/**
 * Eight random bytes become 16 hex digits. Padding keeps the length fixed, as 5 turns into "05".
 * The bytes are spread into a plain array first, since `map` on a `Uint8Array` would turn the
 * strings back into numbers.
 */
export const newCategoryKey = (): string =>
  `category-${[...crypto.getRandomValues(new Uint8Array(8))].map(byte => byte.toString(16).padStart(2, '0')).join('')}`;
/**
 * Both conditions must hold; the list offers deletion for such categories only.
 */
export const isOwnCategory = ({ source, isPlatformDefault }: ApplicationCategory): boolean => source === 'enterprise' && !isPlatformDefault;

/**
 * The `id` is included just for the team's own categories; for others the key alone identifies the
 * category.
 */
export function toCategoryFields(category: ApplicationCategory): ApplicationCategoryFields {
  const { id, categoryKey, name, sortOrder, enabled } = category;
  return { ...(isOwnCategory(category) && { id }), categoryKey, name, sortOrder, enabled };
}

/** The target category's applications after a drop; without a target application the dragged one comes last. */
export function placeApplication(
  dragged: CatalogApplication,
  category: ApplicationCategory,
  targetKey?: string,
  after = false,
): CatalogApplication[] {
  // The dragged application is taken out before the target is located, so moving within a category
  // and moving in from another work alike, and it cannot end up in the list twice.
  const others = highestFirst(category.applications).filter(({ appKey }) => appKey !== dragged.appKey);
  const target = others.findIndex(({ appKey }) => appKey === targetKey);
  // With A, B, C and A dropped after C, the others are B, C; the target index 1 plus 1 gives place
  // 2. The result is B, C, A with orders 30, 20, 10. A missing or unknown target gives -1 and so
  // the end of the list.
  const place = target < 0 ? others.length : target + Number(after);
  // The dragged application takes on the target category's key, and the whole list is renumbered,
  // so the neighbours' sort orders may change as well.
  return renumbered(others.toSpliced(place, 0, { ...dragged, categoryKey: category.categoryKey }));
}

/**
 * Replaces only the matching category object; the others are reused as they are, and an unknown
 * key leaves the values unchanged.
 */
export function withCategoryEnabled(catalog: ApplicationCatalog, key: string, enabled: boolean): ApplicationCatalog {
  return {
    ...catalog,
    categories: catalog.categories.map(category => (category.categoryKey === key ? { ...category, enabled } : category)),
  };
}

/** The catalog holds each application twice: in the flat list and in its category. */
export function withApplicationEnabled(catalog: ApplicationCatalog, key: string, enabled: boolean): ApplicationCatalog {
  // Used for both places below. Changing just one of them would leave the flat list and the
  // category disagreeing about the same application.
  const changed = (applications: CatalogApplication[]) =>
    applications.map(application => (application.appKey === key ? { ...application, enabled } : application));
  const categories = catalog.categories.map(category => ({ ...category, applications: changed(category.applications) }));
  return { ...catalog, categories, applications: changed(catalog.applications) };
}

/**
 * `||` also passes over an empty config key, not just a missing one.
 */
export const settingsKeyOf = ({ catalogConfigKey, appKey }: CatalogApplication): string => catalogConfigKey || appKey;
/**
 * Picks position and visibility only; audience and display fields are left out.
 */
export const placeOf = ({ categoryKey, sortOrder, enabled }: CatalogApplication): CatalogApplicationSettings => ({
  categoryKey,
  sortOrder,
  enabled,
});

/**
 * Fills in what a partial application lacks: public, enabled and with empty texts. The defaults
 * apply to undefined values, not to null.
 */
export function toSettingsForm({
  name = '',
  description = '',
  iconUrl = '',
  visibilityMode = 'all',
  visibleDepartmentIds = [],
  visibleUserIds = [],
  categoryKey = '',
  sortOrder = 0,
  enabled = true,
}: Partial<CatalogApplication>) {
  return { name, description, iconUrl, visibilityMode, visibleDepartmentIds, visibleUserIds, categoryKey, sortOrder, enabled };
}
/**
 * Derived from the function, so a field added there becomes part of the form type by itself.
 */
export type SettingsForm = ReturnType<typeof toSettingsForm>;

/** Display fields are sent only for a code application, and only those that were changed. */
export function toSettings(
  application: CatalogApplication,
  { name, description, iconUrl, ...placeAndAudience }: SettingsForm,
): CatalogApplicationSettings {
  // Compares the trimmed text with the value at opening. If "Desk" was opened, " Desk " yields
  // undefined, and "Desk 2" is sent. A cleared description yields an empty text, which differs
  // from undefined and so counts as a change.
  const changed = (typed: string, opened = '') => (application.source === 'code' && typed.trim() !== opened ? typed.trim() : undefined);
  return {
    ...placeAndAudience,
    displayName: changed(name, application.name),
    displayDescription: changed(description, application.description),
    displayIconUrl: changed(iconUrl, application.iconUrl),
  };
}

/**
 * Gives false when the audience is fine, otherwise a pair whose second part is the message; the
 * form checks accept both in their lists.
 */
export const audienceProblem = (audience: ApplicationAudience) =>
  isEmptyAudience(audience) && (['', '部分成员可见时，请至少选择一个部门或成员'] as const);

export function toCustomForm(application: Partial<CatalogApplication>): CatalogCustomApplication {
  const { entryPage = '', ssoProvider, ssoClientId = '', hideSiteNav, hideRules = [] } = application;
  // The form knows two providers only; any other value is treated as no single sign-on.
  const known = ssoProvider === 'dudarez' || ssoProvider === 'qiwu' ? ssoProvider : '';
  return {
    ...toSettingsForm(application),
    entryPage,
    ssoProvider: known,
    ssoClientId,
    hideSiteNav: !!hideSiteNav,
    hideRules,
  };
}

/**
 * Trimming happens on saving, not while typing, so the fields do not swallow a space the user is
 * about to continue after.
 */
export const toCustomApplication = (form: CatalogCustomApplication): CatalogCustomApplication => ({
  ...form,
  name: form.name.trim(),
  description: form.description.trim(),
  iconUrl: form.iconUrl.trim(),
  entryPage: form.entryPage.trim(),
});

/**
 * Each entry is either false or a problem, in the order of the list. Name, category and address
 * share one message, so one missing value reports all three.
 */
export const customProblems = (form: CatalogCustomApplication) => [
  (!form.name.trim() || !form.categoryKey || !isWebUrl(form.entryPage)) && (['', '请填写应用名称、分类和有效的访问地址'] as const),
  audienceProblem(form),
  lacksAppId(form) && (['', '使用栖梧 OpenAPI 联合登录时，请填写该应用的 App ID'] as const),
];

/**
 * Fields without an entry, such as `sortOrder` and `hideRules`, have no label and yield undefined.
 */
const settingsLabels: Partial<Record<string, string>> = {
  name: '应用名称',
  description: '应用说明',
  iconUrl: '图标',
  entryPage: '访问地址',
  categoryKey: '所属分类',
  enabled: '在 AI 应用中显示',
  visibilityMode: '成员可见范围',
  ssoProvider: '联合登录',
  ssoClientId: '联合登录 App ID',
  hideSiteNav: '隐藏网页自带的导航',
};
const valueTexts: Partial<Record<string, string>> = { all: '团队内公开', restricted: '部分成员可见' };

/** Names and shows what two people have changed in the settings of one application. */
export const settingsTexts = (categories: ApplicationCategory[]) => ({
  // Takes a path and labels it by its first part, so a change deeper inside a field is named after
  // the field itself.
  labelOf: ([name]: string[]) => settingsLabels[name],
  // Looks among the visibility modes first and then among category keys: "restricted" gives its
  // display text, a category key gives the category's name, and anything else, such as `true`,
  // gives undefined.
  textOf: (value: unknown) => valueTexts[String(value)] ?? categories.find(({ categoryKey }) => categoryKey === value)?.name,
});
