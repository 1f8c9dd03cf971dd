/*
 * Loads the team's application catalog and supplies the edits that can be made straight from the
 * list: visibility switches, drag reordering and removals. Requests carry whole records, so
 * switches and moves first read the stored catalog again and build their request from that copy.
 * Afterwards the paths part: a switch patches the loaded record, while a move reloads it. The
 * saves all run under `catalogName`, and moves and removals also name it as their lock.
 */
import {
  type ApplicationCatalog,
  type ApplicationCategory,
  type CatalogApplication,
  enterpriseApi,
  type SaasLifecycleAction,
} from '../../../api';
import { type DropPlace, moveKey, useDragReorder, useInstantSwitch, useRecord, useSave } from '../../../kit';
import { closeHostedView } from '../../../shared/applications/hostedViews';
import {
  catalogName,
  highestFirst,
  placeApplication,
  placeOf,
  renumbered,
  settingsKeyOf,
  toCategoryFields,
  withApplicationEnabled,
  withCategoryEnabled,
} from './catalogRules';

const lifecycleTexts = {
  disable: '应用已停用',
  enable: '应用已重新启用',
  uninstall: '应用实例已移除；历史记录仍保留，新实例需重新选择套餐并部署',
};
/**
 * The visibility switch saves through here too, passing a copy of the application with a changed
 * `enabled`.
 */
const savePlace = (application: CatalogApplication) =>
  enterpriseApi.updateCatalogApplication(settingsKeyOf(application), placeOf(application));
const saveCategory = (category: ApplicationCategory) =>
  enterpriseApi.updateApplicationCategory(category.categoryKey, toCategoryFields(category));

/** The drag key under which a category accepts dropped applications. */
export const categoryTarget = ({ categoryKey }: Pick<ApplicationCategory, 'categoryKey'>) => `category/${categoryKey}`;

/**
 * Gives undefined while no catalog is loaded, and also for an undefined key, so callers can chain
 * lookups and test once at the end.
 */
const findCategory = (catalog: ApplicationCatalog | undefined, key?: string) =>
  catalog?.categories.find(({ categoryKey }) => categoryKey === key);
const findApplication = (catalog: ApplicationCatalog | undefined, key: string) =>
  catalog?.applications.find(({ appKey }) => appKey === key);

/** As it is stored now: requests hold whole records, and others may have changed this one after the page was loaded. */
export async function latestCategory(key: string): Promise<ApplicationCategory> {
  const category = findCategory(await enterpriseApi.getApplicationCatalog(), key);
  // Throwing here ends a switch's save before its write is sent.
  if (!category) throw new Error('该分类已被删除');
  return category;
}
/** The same for an application. */
export async function latestApplication(key: string): Promise<CatalogApplication> {
  const application = findApplication(await enterpriseApi.getApplicationCatalog(), key);
  if (!application) throw new Error('该应用已被移除');
  return application;
}

export type Catalog = ReturnType<typeof useCatalog>;
type CatalogRecord = ReturnType<typeof useRecord<ApplicationCatalog>>;

/** The team's application catalog, with the operations that need no dialog. */
export function useCatalog() {
  const record = useRecord(catalogName, 'team', () => enterpriseApi.getApplicationCatalog(), { failureText: '加载应用失败' });
  // False until the catalog has arrived, so the list starts out locked.
  const canEdit = record.value?.canEdit ?? false;
  // Gets a key only once the loaded catalog says that the user may edit.
  const audienceOptions = useRecord(catalogName, canEdit ? 'audience' : undefined, () => enterpriseApi.getApplicationAudienceOptions(), {
    failureText: '加载应用失败',
  });
  const categories = highestFirst(record.value?.categories ?? []);
  // `busy` is taken out of the spread because callers see it merged into `locked`.
  const { busy, ...dragging } = useCatalogDragging(record);
  return { record, audienceOptions, categories, locked: !canEdit || busy, ...dragging, ...useVisibilitySwitches(record), ...useRemovals() };
}

/** The switches update the loaded catalog instead of reloading it; later saves send its `enabled` values along. */
function useVisibilitySwitches(record: CatalogRecord) {
  const categorySwitch = useInstantSwitch(
    catalogName,
    async (key, enabled) => {
      // `enabled` comes last, so it overrides the stored value while the other fields stay as
      // stored. The loaded record is patched only after this write has succeeded, so a failed save
      // leaves it unchanged.
      await saveCategory({ ...(await latestCategory(key)), enabled });
      record.update(catalog => withCategoryEnabled(catalog, key, enabled));
    },
    { failure: '更新分类可见性失败，已恢复原状态', inPlace: true },
  );
  const applicationSwitch = useInstantSwitch(
    catalogName,
    async (key, enabled) => {
      await savePlace({ ...(await latestApplication(key)), enabled });
      record.update(catalog => withApplicationEnabled(catalog, key, enabled));
    },
    { failure: '更新应用可见性失败，已恢复原状态', inPlace: true },
  );
  return { categorySwitch, applicationSwitch };
}

/**
 * For a category move both keys are category keys. For an application move `target` is either
 * another application's key or a `categoryTarget` key.
 */
interface Move {
  key: string;
  target: string;
  place: DropPlace;
}

function useCatalogDragging(record: CatalogRecord) {
  const applicationOf = (key: string) => findApplication(record.value, key);

  /** Makes the move in the catalog as it is stored now. Reloads also when some of the saves failed, then reports the first failure. */
  async function saveMove(savesOf: (latest: ApplicationCatalog) => Promise<unknown>[]) {
    try {
      // If a record is gone, `savesOf` throws before any save starts, and the reload below still
      // runs.
      const saves = savesOf(await enterpriseApi.getApplicationCatalog());
      // Waits until each save has ended, whatever its result. `Promise.all` alone would reject at
      // the first failure and let the reload run while other saves are still under way.
      await Promise.allSettled(saves);
      await Promise.all(saves);
    } finally {
      await record.reload();
    }
  }
  const moveApplication = useSave(
    catalogName,
    ({ key, target, place }: Move) =>
      saveMove(latest => {
        const application = findApplication(latest, key);
        // A drop on `category/tools` matches that category directly. A drop on the application
        // `crm` matches none, so the category that `crm` is stored in now is used instead.
        const category =
          latest.categories.find(one => categoryTarget(one) === target) ??
          findCategory(latest, findApplication(latest, target)?.categoryKey);
        if (!application || !category) throw new Error('应用或分类已被移除');
        // One move can change the place of several applications, and each of them is saved by its
        // own request.
        return placeApplication(application, category, target, place === 'after').map(savePlace);
      }),
    { lock: catalogName, failure: '调整应用位置失败', inPlace: true },
  );
  const moveCategory = useSave(
    catalogName,
    ({ key, target }: Move) =>
      saveMove(latest => {
        // Both records must come from the same `latest` as the list below, because they serve as
        // the keys for `moveKey`. The drop place isn't used for categories.
        const [category, other] = [key, target].map(key => findCategory(latest, key));
        if (!category || !other) throw new Error('该分类已被删除');
        return renumbered(moveKey(highestFirst(latest.categories), category, other, 'there')).map(saveCategory);
      }),
    { lock: catalogName, failure: '调整分类顺序失败', inPlace: true },
  );

  const applicationDrag = useDragReorder({
    type: 'application/x-qiwu-application',
    // Only an application as target has a before and an after half; a category takes the drop as a
    // whole.
    halves: target => applicationOf(target) !== undefined,
    // Refuses a drop on the category the application is already in: one in `tools` can't go to
    // `category/tools`, but can still go next to another application there. The dragged key must
    // be in the loaded catalog.
    accepts: (key, target) => target !== categoryTarget(applicationOf(key)!),
    onDrop: (key, target, place) => void moveApplication.run({ key, target, place }),
  });
  const categoryDrag = useDragReorder({
    type: 'application/x-qiwu-category',
    onDrop: (key, target, place) => void moveCategory.run({ key, target, place }),
  });

  return { applicationDrag, categoryDrag, busy: moveApplication.busy };
}

/**
 * None of these saves touches the loaded record itself, and unlike the switches and moves they
 * don't set `inPlace`.
 */
function useRemovals() {
  const removeCategory = useSave(catalogName, (key: string) => enterpriseApi.deleteApplicationCategory(key), {
    lock: catalogName,
    failure: '删除分类失败',
  });
  const removeApplication = useSave(
    catalogName,
    async (application: CatalogApplication) => {
      // The view is closed after the deletion, so a refused deletion leaves it as it was.
      await enterpriseApi.deleteCatalogCustomApplication(application.appKey);
      await closeHostedView(application);
    },
    { lock: catalogName, failure: '删除应用失败' },
  );
  const lifecycle = useSave(
    catalogName,
    async ({ application, action }: { application: CatalogApplication; action: SaasLifecycleAction }) => {
      // Takes the record's `id`, where the removal above takes `appKey`. The close follows for
      // each action, `enable` included, once the update has succeeded.
      await enterpriseApi.updateSaasApplicationLifecycle(application.id, action);
      await closeHostedView(application);
    },
    { lock: catalogName, success: (_, { action }) => lifecycleTexts[action], failure: '应用状态更新失败' },
  );
  return { removeCategory, removeApplication, lifecycle };
}
