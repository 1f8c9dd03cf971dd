/*
 * Lets a team list, add, rename and delete its asset categories. The list is open to a plain
 * caller, while the changes go through people.manager. Adding and renaming share checkCategory,
 * which trims the name and refuses a duplicate within the same asset type. Assets refer to a
 * category by name, so a rename is copied to them, while a deletion leaves them untouched.
 */
import { type AssetType, assetsTable } from '../../../../common/api/assets';
import { Refusal, type ServerKit } from '../../kit';

import { type AssetStore, type Owner, typeLabels } from './store';

/** The categories of fixed and of virtual assets. */
export function serveCategories(kit: ServerKit, { people, categories, records }: AssetStore) {
  kit.serve(assetsTable, {
    listAssetCategories(call) {
      const { team } = people.caller(call);
      return categories.all(team).filter(category => !call.filters.assetType || category.assetType === call.filters.assetType);
    },
    createAssetCategory(call) {
      const { team } = people.manager(call);
      const { assetType, name } = call.body ?? {};
      if (!typeLabels[assetType]) throw new Refusal(400, '请选择资产类型', 'INVALID_TYPE');
      return categories.add(team, { assetType, name: checkCategory(team, assetType, name) });
    },
    updateAssetCategory(call) {
      const { team } = people.manager(call);
      const category = categories.find(team, call.params.id);
      const name = checkCategory(team, category.assetType, call.body?.name, category.id);
      // Assets hold the category's name, not its id. The loop must run before categories.change,
      // while category.name is still the old name to match.
      for (const asset of records.all(team))
        if (asset.assetType === category.assetType && asset.assetCategory === category.name) asset.assetCategory = name;
      return categories.change(team, category.id, { name });
    },
    deleteAssetCategory(call) {
      categories.remove(people.manager(call).team, call.params.id);
      return {};
    },
  });

  function checkCategory(team: Owner, assetType: AssetType, typed: string | undefined, id?: string): string {
    const name = typed?.trim() ?? '';
    if (!name || name.length > 80) throw new Refusal(400, '请输入 1 到 80 个字符的类别名称', 'INVALID_NAME');
    // Leaving out the entry's own id lets a rename keep its name. The same name may exist once
    // under fixed and once under virtual.
    if (categories.all(team).some(entry => entry.assetType === assetType && entry.name === name && entry.id !== id))
      throw new Refusal(409, '已有同名类别', 'CATEGORY_EXISTS');
    return name;
  }
}
