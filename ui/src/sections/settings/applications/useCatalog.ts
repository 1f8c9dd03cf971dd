import { type ApplicationCategory, type CatalogApplication, enterpriseApi, type SaasLifecycleAction } from '../../../api';
import { moveKey, useDragReorder, useInstantSwitch, useRecord, useSave } from '../../../kit';
import { closeHostedView } from '../../../shared/applications/hostedViews';
import { catalogName, highestFirst, placeApplication, placeOf, renumbered, settingsKeyOf, toCategoryFields } from './catalogRules';

const lifecycleTexts = {
  disable: '应用已停用',
  enable: '应用已重新启用',
  uninstall: '应用实例已移除；历史记录仍保留，新实例需重新选择套餐并部署',
};
const savePlace = (application: CatalogApplication) =>
  enterpriseApi.updateCatalogApplication(settingsKeyOf(application), placeOf(application));
const saveCategory = (category: ApplicationCategory) =>
  enterpriseApi.updateApplicationCategory(category.categoryKey, toCategoryFields(category));

/** A category is a drop target for applications under this key. */
export const categoryTarget = ({ categoryKey }: ApplicationCategory) => `category/${categoryKey}`;

export type Catalog = ReturnType<typeof useCatalog>;

/** The team's catalog with the changes that need no dialog. */
export function useCatalog() {
  const record = useRecord(catalogName, 'team', () => enterpriseApi.getApplicationCatalog(), { failureText: '加载应用失败' });
  const { applications = [], canEdit = false } = record.value ?? {};
  const categories = highestFirst(record.value?.categories ?? []);
  const applicationOf = (key: string) => applications.find(({ appKey }) => appKey === key);
  const categoryOf = (key?: string) => categories.find(({ categoryKey }) => categoryKey === key)!;

  // Read again after every outcome: later saves send `enabled` along, and a save whose answer was lost may have arrived.
  const categorySwitch = useInstantSwitch((key, enabled) => saveCategory({ ...categoryOf(key), enabled }).finally(record.reload), {
    failure: '更新分类可见性失败，已恢复原状态',
  });
  const applicationSwitch = useInstantSwitch((key, enabled) => savePlace({ ...applicationOf(key)!, enabled }).finally(record.reload), {
    failure: '更新应用可见性失败，已恢复原状态',
  });

  async function saveAll(saves: Promise<unknown>[]) {
    await Promise.allSettled(saves);
    await record.reload();
    await Promise.all(saves);
  }
  const moveApplications = useSave([], (placed: CatalogApplication[]) => saveAll(placed.map(savePlace)), {
    lock: catalogName,
    failure: '调整应用位置失败',
  });
  const moveCategories = useSave([], (ordered: ApplicationCategory[]) => saveAll(ordered.map(saveCategory)), {
    lock: catalogName,
    failure: '调整分类顺序失败',
  });

  const applicationDrag = useDragReorder({
    type: 'application/x-qiwu-application',
    halves: target => applicationOf(target) !== undefined,
    onDrop(key, target, place) {
      const category = categories.find(one => categoryTarget(one) === target) ?? categoryOf(applicationOf(target)?.categoryKey);
      void moveApplications.run(placeApplication(applicationOf(key)!, category, target, place === 'after'));
    },
  });
  const categoryDrag = useDragReorder({
    type: 'application/x-qiwu-category',
    onDrop: (key, target) => void moveCategories.run(renumbered(moveKey(categories, categoryOf(key), categoryOf(target), 'there'))),
  });

  const removeCategory = useSave(catalogName, (key: string) => enterpriseApi.deleteApplicationCategory(key), { failure: '删除分类失败' });
  const removeApplication = useSave(
    catalogName,
    async (application: CatalogApplication) => {
      await enterpriseApi.deleteCatalogCustomApplication(application.appKey);
      await closeHostedView(application);
    },
    { failure: '删除应用失败' },
  );
  const lifecycle = useSave(
    catalogName,
    async ({ application, action }: { application: CatalogApplication; action: SaasLifecycleAction }) => {
      await enterpriseApi.updateSaasApplicationLifecycle(application.id, action);
      await closeHostedView(application);
    },
    { success: (_, { action }) => lifecycleTexts[action], failure: '应用状态更新失败' },
  );

  const locked = !canEdit || moveApplications.busy;
  return {
    record,
    categories,
    locked,
    categorySwitch,
    applicationSwitch,
    applicationDrag,
    categoryDrag,
    removeCategory,
    removeApplication,
    lifecycle,
  };
}
