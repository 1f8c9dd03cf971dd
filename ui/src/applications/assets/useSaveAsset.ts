import type { Asset, AssetPayload } from '../../../../common/api/assets';
import { assetApi } from '../../api';
import { type Save, useSave } from '../../kit';

/** Creates or updates an asset. Retrying after a lost response doesn't create a second one. */
export function useSaveAsset(stored?: Asset): Save<AssetPayload, Asset> {
  return useSave(
    'assets',
    (payload: AssetPayload, call) =>
      call.store(
        stored,
        key => assetApi.createAsset(payload, key),
        async ({ id, assetType }) => {
          if (assetType === payload.assetType) return assetApi.updateAsset(id, payload);
          // An asset's type can't change, so one that was created before a lost response is deleted and created again.
          await assetApi.deleteAsset(id, call.requestKey.named(`replaced-${id}`));
          return assetApi.createAsset(payload, call.requestKey);
        },
      ),
    { success: stored ? '资产已更新' : '资产已创建', failure: '资产保存失败' },
  );
}
